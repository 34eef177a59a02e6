/*
 * Fills all six slots of `inApiSlot` with calls that stay open until the test rejects them, then
 * checks who takes over a freed slot.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { inApiSlot } from './slots';

test('waiters get the freed slots in order of arrival, ahead of newcomers and without those that gave up', async () => {
  const started: string[] = [];
  const endings: (() => void)[] = [];
  const call = (name: string, waitMs = 600_000) =>
    inApiSlot(waitMs, () => {
      started.push(name);
      return new Promise((_, fail) => endings.push(() => fail(new Error('ended'))));
    }).catch((error: Error) => error.message);

  const [first] = [...'abcdef'].map((name) => call(name));
  const impatient = call('impatient', 1);
  for (const name of 'gh') void call(name);
  expect(await impatient).toBe('生图并发等待超时（>0.001s），可能存在未释放的并发槽位，请稍后重试');
  endings[0]?.();
  // `i` arrives once `a` has settled; by then `g` holds the slot of `a`, so `i` queues behind `h`.
  await first?.then(() => void call('i'));
  await setImmediate();
  expect(started.join('')).toBe('abcdefg');
  for (const end of endings.slice(1)) end();
  await expect.poll(() => started.join('')).toBe('abcdefghi');
});
