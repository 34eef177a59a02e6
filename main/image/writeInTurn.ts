import { setImmediate } from 'node:timers/promises';
import { oneAtATime } from '#common/queues';
import { writeBehindGate } from '#main/core/gate';

const inTurn = oneAtATime();

/**
 * Changes records and their files, one step after the other. A record with reference pictures takes its time, so other
 * work runs between two steps; none of them runs while files are moved.
 */
export function writeInTurn<T>(write: () => T): Promise<Awaited<T>> {
  return inTurn(() => setImmediate().then(() => writeBehindGate(write))) as Promise<Awaited<T>>;
}
