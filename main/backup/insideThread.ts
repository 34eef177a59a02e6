// What only a thread that `inThreads` has started can call: to share the work, and to read and write files.
import { closeSync, fdatasyncSync, openSync, readSync, writeSync } from 'node:fs';
import { workerData as given } from 'node:worker_threads';
import { CHUNK_SIZE } from './chunks';
import { BEGUN, ENDED, TAKEN } from './threads';

/** This thread's share of the numbers below this one. Whoever is free takes the next. */
export function* takeTurns(length: number): Generator<number> {
  for (;;) {
    const index = Atomics.add(given.counters, TAKEN, 1);
    if (index >= length) return;
    yield index;
  }
}

/** To be called at the beginning of each file. */
export function countFile(): void {
  failWhenEnded();
  Atomics.add(given.counters, BEGUN, 1);
}

/** Called with each piece of a large file. */
function failWhenEnded(): void {
  if (Atomics.load(given.counters, ENDED)) throw new Error('Nobody waits for this thread any more');
}

/** A disk that saves something for the store first writes what waits already. So much holds nobody up. */
const WAITING_FOR_DISK = 1 << 24;

export type WriteAt = (bytes: Uint8Array, position: number) => void;

/** Writes to an open file. */
export function steadyWriter(file: number): WriteAt {
  let waiting = 0;
  return (bytes, position) => {
    failWhenEnded();
    for (let done = 0; done < bytes.length; ) {
      done += writeSync(file, bytes, done, bytes.length - done, position + done);
    }
    waiting += bytes.length;
    if (waiting < WAITING_FOR_DISK) return;
    fdatasyncSync(file);
    waiting = 0;
  };
}

const piece = Buffer.allocUnsafeSlow(CHUNK_SIZE);

/** At most `length` bytes of a file; fewer when it ends before. Each piece lies in the place of the one before. */
export function* readChunksSync(path: string, length: number): Generator<Buffer> {
  const file = openSync(path, 'r');
  try {
    for (let done = 0; done < length; ) {
      failWhenEnded();
      const bytesRead = readSync(file, piece, 0, Math.min(CHUNK_SIZE, length - done), done);
      if (!bytesRead) return;
      done += bytesRead;
      yield piece.subarray(0, bytesRead);
    }
  } finally {
    closeSync(file);
  }
}
