// Rules of the control interface: what answers in place of the normal behaviour, and how an answer is disturbed.
import { holdsText } from './body';
import { fitsPath } from './paths';

/** After so many events or bytes, after the head, or before anything was sent. */
export type CutPoint = 0 | 'head' | { events: number } | { bytes: number };

export interface Disturbance {
  delay_ms?: number;
  /** Ends the delay, and the stall. */
  released?: AbortSignal;
  close_after?: CutPoint;
  gap_ms?: number;
  stall_after?: { events: number };
}

export interface RuleAnswer extends Disturbance {
  status?: number;
  /** JSON. */
  body?: unknown;
  /** Anything else, such as the HTML error page of a proxy. */
  text?: string;
  /** Answers as usual. */
  pass?: boolean;
}

interface Rule {
  match: { method?: string; path: string; contains?: string };
  /** So many matching requests are left alone first. */
  skip: number;
  times: number;
  answer: RuleAnswer;
}

export class Rules {
  #rules: Rule[] = [];
  #released = new AbortController();

  add(rule: Rule): void {
    this.#rules.unshift(rule);
  }

  /** Answers that a rule still delays go out, and stalled ones go on. */
  clear(): void {
    this.#rules = [];
    this.#released.abort();
    this.#released = new AbortController();
  }

  /** What the newest matching rule says; `body` is asked for only when a rule looks into it. */
  take(method: string, path: string, body: () => unknown): RuleAnswer | undefined {
    for (const rule of this.#rules) {
      const { match } = rule;
      if (rule.times <= 0 || (match.method && match.method !== method) || !fitsPath(path, match.path)) continue;
      if (match.contains !== undefined && !holdsText(body(), match.contains)) continue;
      if (rule.skip > 0) {
        rule.skip--;
        continue;
      }
      rule.times--;
      return { ...rule.answer, released: this.#released.signal };
    }
    return undefined;
  }
}
