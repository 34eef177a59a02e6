// Finds the handler of a path, and compares paths with patterns.
import type { Handler, Routes } from './call';

/** Whether a path fits a pattern in which `*` stands for any text. */
export function fitsPath(path: string, pattern: string): boolean {
  const parts = pattern.split('*').map((part) => part.replace(/[\\^$.|?+()[\]{}]/g, '\\$&'));
  return new RegExp(`^${parts.join('.*')}$`).test(path);
}

interface PatternRoute {
  method: string;
  pattern: RegExp;
  handler: Handler;
}

export class Router {
  #plain = new Map<string, Handler>();
  #patterns: PatternRoute[] = [];

  constructor(areas: Routes[]) {
    // For a repeated key without braces the last area wins, whereas among patterns `find` takes
    // the first that fits.
    for (const [key, handler] of areas.flatMap((routes) => Object.entries(routes))) {
      const [method = '', path = ''] = key.split(' ');
      if (path.includes('{')) {
        // Each name in braces takes one non-empty segment: `/orders/{no}` fits `/orders/7`, but
        // not `/orders/7/items`.
        const pattern = new RegExp(`^${path.replace(/\{[^}]+\}/g, '([^/]+)')}$`);
        this.#patterns.push({ method, pattern, handler });
      } else {
        this.#plain.set(key, handler);
      }
    }
  }

  find(method: string, path: string): { handler: Handler; params: string[] } | undefined {
    // Exact paths go first, so a pattern can't shadow them, whatever the order of the areas.
    const plain = this.#plain.get(`${method} ${path}`);
    if (plain) return { handler: plain, params: [] };
    for (const route of this.#patterns) {
      const match = route.method === method ? route.pattern.exec(path) : null;
      // Decoding waits until after the match, so `a%2Fb` stays one segment and arrives as `a/b`.
      if (match) return { handler: route.handler, params: match.slice(1).map(decodeSegment) };
    }
    return undefined;
  }

  /** Whether any request goes to this path. */
  knows(path: string): boolean {
    return ['GET', 'POST', 'DELETE', 'PATCH'].some((method) => this.find(method, path));
  }
}

function decodeSegment(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    // Malformed escapes such as `%zz` make the decoder throw; the handler then gets the raw
    // segment.
    return segment;
  }
}
