// Calls functions in workers as if they stood here. The worker's file ends with `serveJobs(jobs)` and exports the type
// of its jobs; the page makes a pool over that type. Bitmaps are handed over, not copied: the sender loses them.
import { messageOf } from '#common/errors';

type Jobs = Record<string, (...input: never[]) => unknown>;
type Reply = { result: unknown } | { failure: string };

export const POOL_SIZE = Math.min(4, globalThis.navigator?.hardwareConcurrency ?? 1);
/** A worker holds on to the memory of its largest picture. */
const IDLE_MS = 20_000;

const bitmapsAmong = (values: unknown[]) => values.filter((value) => value instanceof ImageBitmap);

export function serveJobs(jobs: Jobs) {
  self.onmessage = async ({ data }: MessageEvent<{ name: string; input: never[] }>) => {
    try {
      const result = await jobs[data.name]?.(...data.input);
      self.postMessage({ result } satisfies Reply, { transfer: bitmapsAmong([result]) });
    } catch (error) {
      self.postMessage({ failure: messageOf(error) } satisfies Reply);
    }
  };
}

function ask(worker: Worker, name: string, input: unknown[]) {
  return new Promise<Reply>((resolve, reject) => {
    worker.onmessage = ({ data }) => resolve(data);
    worker.onerror = worker.onmessageerror = () => reject(new Error('图片处理意外中断，请重试'));
    worker.postMessage({ name, input }, bitmapsAmong(input));
  });
}

/** Workers start when they are needed and do one job at a time; further jobs wait in the order of their calls. */
export function createWorkerPool<Served extends Jobs>(start: () => Worker) {
  const idle: Worker[] = [];
  const waiting: (() => void)[] = [];
  let running = 0;
  let retirement: ReturnType<typeof setTimeout> | undefined;

  async function takeTurn() {
    clearTimeout(retirement);
    if (running < POOL_SIZE) running++;
    else await new Promise<void>((resolve) => waiting.push(resolve));
  }

  function passTurn() {
    const next = waiting.shift();
    if (next) next();
    else if (--running === 0) retirement = setTimeout(retire, IDLE_MS);
  }

  function retire() {
    for (const worker of idle.splice(0)) worker.terminate();
  }

  return async function run<Name extends keyof Served & string>(
    name: Name,
    ...input: Parameters<Served[Name]>
  ): Promise<Awaited<ReturnType<Served[Name]>>> {
    await takeTurn();
    let worker = idle.pop();
    let reply: Reply;
    try {
      worker ??= start();
      reply = await ask(worker, name, input);
      idle.push(worker);
    } catch (error) {
      worker?.terminate();
      throw error;
    } finally {
      passTurn();
    }
    if ('failure' in reply) throw new Error(reply.failure);
    return reply.result as Awaited<ReturnType<Served[Name]>>;
  };
}
