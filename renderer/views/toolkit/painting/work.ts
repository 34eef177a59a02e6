import { createWorkerPool, POOL_SIZE } from '#shell/pictures/workerPool';
import type { ToolkitJobs } from './toolkit.worker';

export const inWorker = createWorkerPool<ToolkitJobs>(
  () => new Worker(new URL('./toolkit.worker.ts', import.meta.url), { type: 'module' }),
);

/**
 * Answers in the order of the items. No more are under way than there are workers, so a preview or a save never waits
 * behind a whole folder. After a failure no further one is begun.
 */
export async function mapSeveral<Item, Result>(
  items: readonly Item[],
  work: (item: Item, index: number) => Promise<Result>,
) {
  const results: Result[] = [];
  const queue = items.entries();
  let hasFailed = false;
  async function takeTurns() {
    try {
      for (const [index, item] of queue) if (!hasFailed) results[index] = await work(item, index);
    } catch (error) {
      hasFailed = true;
      throw error;
    }
  }
  await Promise.all(Array.from({ length: POOL_SIZE }, takeTurns));
  return results;
}
