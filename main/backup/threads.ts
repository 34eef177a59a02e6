// Work on thousands of files, in threads of their own. Synchronous calls serve there: they take a tenth of the time of
// those that wait in line for the process's four threads for files, and leave these to everybody else.
import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { Worker } from 'node:worker_threads';
import { workerFile } from '#main/core/installation/application';

/** A processor stays free for the windows. */
const MOST_THREADS = Math.max(1, Math.min(4, availableParallelism() - 1));
const LOOK_INTERVAL_MS = 50;
const TOLD_AT_ONCE = 100;
/** Hardly anything outlives its file, and left to itself each thread would let much of it gather. */
const ROOM_FOR_GARBAGE_MB = 4;
/** The places of the counters through which the threads and whoever started them hear of each other */
export const [TAKEN, BEGUN, ENDED] = [0, 1, 2];

interface Work {
  /** Each thread finds it in its `workerData`. */
  data: object;
  /** At most so many */
  threads: number;
  signal: AbortSignal;
  /**
   * Hears of each file that the threads have begun, by its number. Where thousands pass between two looks it hears of the
   * last alone, since every event costs everybody time.
   */
  onFile(index: number): void;
}

/**
 * Answers what each thread has posted. After a failure or a cancel none goes on or holds a file open. They end by
 * themselves: `terminate` brings the whole application down when it meets a thread that is setting up zlib.
 */
export async function inThreads<Answer>(name: string, work: Work): Promise<Answer[]> {
  const { data, signal, onFile } = work;
  signal.throwIfAborted();
  const counters = new Int32Array(new SharedArrayBuffer(3 * Int32Array.BYTES_PER_ELEMENT));
  let told = 0;
  function look() {
    const begun = Atomics.load(counters, BEGUN);
    for (told = Math.max(told, begun - TOLD_AT_ONCE); told < begun; told++) onFile(told);
  }

  const options = {
    workerData: { ...data, counters },
    resourceLimits: { maxYoungGenerationSizeMb: ROOM_FOR_GARBAGE_MB },
  };
  const length = Math.min(work.threads, MOST_THREADS);
  const threads = Array.from({ length }, () => new Worker(workerFile(name), options));
  const exits = threads.map((thread) => new Promise((resolve) => thread.once('exit', resolve)));
  const endAll = () => Atomics.store(counters, ENDED, 1);
  const looking = setInterval(look, LOOK_INTERVAL_MS);
  signal.addEventListener('abort', endAll);
  try {
    const answers: Answer[] = [];
    for (const thread of threads) thread.on('message', (answer) => answers.push(answer));
    await Promise.all(threads.map((thread) => once(thread, 'exit')));
    look();
    return answers;
  } finally {
    clearInterval(looking);
    signal.removeEventListener('abort', endAll);
    endAll();
    await Promise.all(exits);
    signal.throwIfAborted(); // a cancel counts, however the threads have ended
  }
}

/** The same bytes for every thread, without a copy to each: that of a long list would hold up whoever sends it. */
export function share(bytes: Uint8Array): Uint8Array {
  const copy = new Uint8Array(new SharedArrayBuffer(bytes.length));
  copy.set(bytes);
  return copy;
}
