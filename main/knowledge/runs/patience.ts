// What a run bears with: a service that is busy, restarting or out of reach for a while. Nobody else waits for one.
import { setTimeout as wait } from 'node:timers/promises';
import { isUnanswered } from '#main/core/http';
import { EmbeddingRefusal } from '../fittingTexts';

const LOST_PAUSES_MS = [1000, 5000, 10_000, 20_000];
const BUSY_PAUSES_MS = [2000, 5000, 10_000, 20_000, 30_000];
const LONGEST_PAUSE_MS = 60_000;
const BUSY_STATUSES = [429, 502, 503, 504];

export type Patience = ReturnType<typeof createPatience>;

/** For the requests of one run: each goes through `patience(onPause)`. `end` ends a pause at once, and the request fails. */
export function createPatience(end: AbortSignal) {
  /** After repeating in vain every request goes out once, until one succeeds. */
  let isExhausted = false;

  return (onPause: () => void) =>
    async <T>(request: () => Promise<T>): Promise<T> => {
      const [lost, busy] = isExhausted ? [[], []] : [[...LOST_PAUSES_MS], [...BUSY_PAUSES_MS]];
      for (;;) {
        try {
          const answer = await request();
          isExhausted = false;
          return answer;
        } catch (error) {
          const isBusy = error instanceof EmbeddingRefusal && BUSY_STATUSES.includes(error.status);
          if (!isBusy && !isUnanswered(error)) throw error;
          const pauseMs = (isBusy ? busy : lost).shift();
          isExhausted ||= pauseMs === undefined;
          const askedMs = isBusy ? error.pauseMs : undefined;
          if (pauseMs === undefined || (askedMs ?? 0) > LONGEST_PAUSE_MS) throw error;
          onPause();
          await wait(askedMs ?? pauseMs, undefined, { signal: end }).catch(() => {
            throw error;
          });
        }
      }
    };
}
