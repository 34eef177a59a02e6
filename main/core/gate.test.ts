/*
 * Checks the order in which requests, writes, background work and moves of files get their turn.
 * Each test collects events in a list and holds work open with a promise or with turns of the
 * event loop, so that a wrong order shows in the list.
 */
import { setImmediate } from 'node:timers/promises';
import { expect, test } from 'vitest';
import { passGate, pauseBackgroundWork, registerBackgroundWork, whileOthersWait, writeBehindGate } from './gate';

test('while files are moved, requests wait, background work rests and a second move waits its turn', async () => {
  const events: string[] = [];
  registerBackgroundWork({ pause: async () => events.push('pause'), resume: () => events.push('resume') });
  let finishMoving = () => {};
  const filesMoved = new Promise<void>((resolve) => {
    finishMoving = resolve;
  });

  // Asked for by a page like everything else, with the next request close behind it.
  const first = passGate(() =>
    whileOthersWait(async () => {
      events.push('first begins');
      await filesMoved;
      events.push('first ends');
      // Fails on purpose: background work must resume and the second move must begin all the same.
      throw new Error('disk full');
    }),
  );
  const request = passGate(() => events.push('request'));
  const second = whileOthersWait(async () => events.push('second'));
  finishMoving();

  await expect(first).rejects.toThrow('disk full');
  await Promise.all([request, second]);
  // The request may run before or after the second move, so it is left out here and only compared
  // with the end of the first.
  expect(events.filter((event) => event !== 'request')).toEqual([
    'pause',
    'first begins',
    'first ends',
    'resume',
    'pause',
    'second',
    'resume',
  ]);
  expect(events.indexOf('request')).toBeGreaterThan(events.indexOf('first ends'));
});

test('a move waits for a write under way and holds the next; after the quit none runs, even when a move ends', async () => {
  const events: string[] = [];
  const slowly = async (event: string) => {
    await setImmediate();
    events.push(event);
  };
  let held: Promise<unknown> | undefined;

  // Needs two turns of the event loop, so it is still unfinished when the move is asked for.
  void writeBehindGate(() => setImmediate().then(() => slowly('under way')));
  await whileOthersWait(async () => {
    // Kept and awaited only after the move: the write waits for the move to end, and awaiting it
    // in here would block both.
    held = writeBehindGate(() => events.push('held'));
    await slowly('moved');
  });
  await held;
  await whileOthersWait(async () => {
    void writeBehindGate(() => events.push('too late'));
    await pauseBackgroundWork();
  });
  // Gives the last write a further turn in which it would show up, had it been let through.
  await slowly('ended');

  expect(events).toEqual(['under way', 'moved', 'held', 'ended']);
});
