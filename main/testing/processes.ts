import { readFileSync } from 'node:fs';
import { setImmediate } from 'node:timers/promises';

export function isAlive(pid: number): boolean {
  try {
    process.kill(pid, 0);
    return !readFileSync(`/proc/${pid}/stat`, 'utf8').includes(') Z '); // nobody may have collected it yet
  } catch {
    return false;
  }
}

/** Has what programs have written until now read by those who listen: the first turn of the event loop may be half over. */
export async function readOutputs(): Promise<void> {
  for (const _turn of [1, 2]) await setImmediate();
}
