/*
 * Plays slow services through a fake `send` that throws a TimeoutError, and compares the sizes of
 * the requests in successive calls, along with the number of vectors gained.
 */
import { expect, test } from 'vitest';
import { embedFitting } from './fittingTexts';

test.each([
  {
    why: 'a slow service finishes 6 texts in time',
    // 10 is late right after 20 was, so its half of 5 becomes the limit.
    isLate: (count: number) => count > 6,
    calls: [
      [[20, 1, 10, 5, 5, 5, 5], 20],
      [[5, 5, 5, 5], 20],
    ],
  },
  {
    why: 'a slow service finishes 12 texts in time',
    // The first delay counts as chance. After it 10 passes, so the second delay at 20 sets the
    // limit to 10.
    isLate: (count: number) => count > 12,
    calls: [
      [[20, 1, 10, 10], 20],
      [[20, 1, 10, 10], 20],
      [[10, 10], 20],
    ],
  },
  {
    why: 'a service is late now and then',
    // 20 passes between the delays, so no limit is set.
    isLate: (_: number, request: number) => request % 5 === 1,
    calls: [
      [[20, 1, 10, 10], 20],
      [[20], 20],
      [[20, 1, 10, 10], 20],
      [[20], 20],
    ],
  },
  {
    why: 'a service hangs for a while',
    // The harmless text is late too, which ends the call without blaming the size.
    isLate: (_: number, request: number) => request <= 5,
    calls: [
      [[20, 1], 0],
      [[20, 1], 0],
      [[20, 1, 10, 10], 20],
      [[20], 20],
    ],
  },
])('when $why, no request is repeated whole, and later ones are as large as it bears', async (given) => {
  const vectorsOf = (texts: string[]) => texts.map(() => ({ embedding: Float32Array.of(1), tokenCount: 1 }));
  let request = 0;
  for (const expected of given.calls) {
    const sent: number[] = [];
    const outcomes = await embedFitting(Array(20).fill('字'), given.why, async (texts) => {
      sent.push(texts.length);
      if (given.isLate(texts.length, ++request)) throw new DOMException('', 'TimeoutError');
      return vectorsOf(texts);
    });
    expect([sent, outcomes.filter((outcome) => 'embedding' in outcome).length]).toEqual(expected);
    await embedFitting(['字'], given.why, async (texts) => vectorsOf(texts)); // a question between, which is always in time
  }
});
