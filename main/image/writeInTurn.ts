import { setImmediate } from 'node:timers/promises';
import { writeBehindGate } from '#main/core/gate';

let lastWrite: Promise<unknown> = Promise.resolve();

/**
 * Changes records and their files, one step after the other. A record with reference pictures takes its time, so other
 * work runs between two steps; none of them runs while files are moved.
 */
export function writeInTurn<T>(write: () => T): Promise<Awaited<T>> {
  const written = lastWrite.then(() => setImmediate()).then(() => writeBehindGate(write));
  lastWrite = written.catch(() => {});
  return written as Promise<Awaited<T>>;
}
