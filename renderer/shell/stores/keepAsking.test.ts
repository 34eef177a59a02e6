/*
 * Drives the asking loop with fake timers and hand-controlled answers, from sign-in through a
 * failure to sign-out.
 */
import { expect, test, vi } from 'vitest';
import { nextTick, ref } from 'vue';
import { keepAsking } from './keepAsking';

test('asks at once and every 10 s while there is reason to, and never twice at a time', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const isSignedIn = ref(false);
  let failFirst = (_reason: Error) => {};
  const ask = vi.fn(() => new Promise<void>(() => {}));
  // The first question stays open until failFirst rejects it. Later ones are never answered, so
  // only a new sign-in can bring a third.
  ask.mockImplementationOnce(() => new Promise((_resolve, reject) => (failFirst = reject)));
  keepAsking(() => isSignedIn.value, ask);
  expect(ask).not.toHaveBeenCalled();

  isSignedIn.value = true;
  await nextTick();
  expect(ask).toHaveBeenCalledTimes(1);
  await vi.advanceTimersByTimeAsync(20_000);
  expect(ask).toHaveBeenCalledTimes(1);

  failFirst(new Error('no connection'));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(ask).toHaveBeenCalledTimes(2);

  isSignedIn.value = false;
  // Without this tick the watcher would find true before and after, and no new round would start.
  await nextTick();
  isSignedIn.value = true; // the next login doesn't wait for the last one's question
  await nextTick();
  expect(ask).toHaveBeenCalledTimes(3);

  isSignedIn.value = false;
  await nextTick();
  await vi.advanceTimersByTimeAsync(20_000);
  expect(ask).toHaveBeenCalledTimes(3);
});
