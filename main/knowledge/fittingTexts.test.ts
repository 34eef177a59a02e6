import { expect, test } from 'vitest';
import { embedFitting } from './fittingTexts';

test.each([
  {
    why: 'a slow service finishes fewer texts in time',
    finishes: 6,
    first: [20, 1, 10, 5, 5, 5, 5],
    next: [5, 5, 5, 5],
  },
  { why: 'a service hangs', finishes: 0, first: [20, 1], next: [20, 1] },
])('when $why, no request is repeated whole', async ({ why, finishes, first, next }) => {
  for (const sizes of [first, next]) {
    const sent: number[] = [];
    const outcomes = await embedFitting(Array(20).fill('字'), why, async (texts) => {
      sent.push(texts.length);
      if (texts.length > finishes) throw new DOMException('', 'TimeoutError');
      return texts.map(() => ({ embedding: Float32Array.of(1), tokenCount: 1 }));
    });
    expect([sent, outcomes.filter((outcome) => 'embedding' in outcome).length]).toEqual([sizes, finishes ? 20 : 0]);
  }
});
