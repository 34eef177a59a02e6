/*
 * Checks which failures a run waits for and for how long, without any real pause. The timer is
 * replaced by one that only records the length asked for, and both tests read the shared list of
 * pauses, which is emptied before each.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import { EmbeddingRefusal } from '../fittingTexts';
import { createPatience } from './patience';

const pausesMs: number[] = [];
// The mock is hoisted above the imports, which works because its function touches the list only
// once a pause is made.
vi.mock('node:timers/promises', () => ({ setTimeout: async (ms: number) => void pausesMs.push(ms) }));
beforeEach(() => {
  pausesMs.length = 0;
});

const refusal = (status: number, pauseMs?: number) => new EmbeddingRefusal(status, '', pauseMs);
const lost = new TypeError('fetch failed', { cause: Object.assign(new Error(), { code: 'UND_ERR_CONNECT_TIMEOUT' }) });

// Five pauses mean six requests before the failure gets through. A wish for 60,000 ms is still
// granted, one for 60,001 is not.
test.each([
  { why: 'a busy service', failure: refusal(429), waits: [2000, 5000, 10_000, 20_000, 30_000] },
  { why: 'one that says how long', failure: refusal(503, 60_000), waits: Array(5).fill(60_000) },
  { why: 'one that asks for more than a minute', failure: refusal(429, 60_001), waits: [] },
  { why: 'a lost connection', failure: lost, waits: [1000, 5000, 10_000, 20_000] },
  { why: 'a late answer', failure: new DOMException('', 'TimeoutError'), waits: [] },
  { why: 'a refusal', failure: refusal(400), waits: [] },
])('$why is waited for $waits ms', async ({ failure, waits }) => {
  const patience = createPatience(new AbortController().signal)(() => {});
  await expect(patience(() => Promise.reject(failure))).rejects.toBe(failure);
  expect(pausesMs).toEqual(waits);
});

test('after waiting in vain every request is sent once, until one succeeds', async () => {
  const patience = createPatience(new AbortController().signal)(() => {});
  const waitsOf = async (...answers: (Error | string)[]) => {
    pausesMs.length = 0;
    const [last] = answers.slice(-1);
    const request = async () => {
      const answer = answers.length > 1 ? answers.shift() : last;
      if (answer instanceof Error) throw answer;
      return answer;
    };
    expect(await patience(request).catch((error) => error)).toBe(last);
    return pausesMs.length;
  };
  // The four pauses use up the patience, so the 429 fails at once, and the success after it
  // restores the full lists.
  expect([await waitsOf(lost), await waitsOf(refusal(429)), await waitsOf('vectors')]).toEqual([4, 0, 0]);
  // A loss and a 503 each take the first pause of their own list, hence 2.
  expect([await waitsOf(lost, refusal(503), 'vectors'), await waitsOf(lost)]).toEqual([2, 4]);
});
