import { severalAtATime } from '#common/queues';
import { createWorkerPool, POOL_SIZE } from '#shell/pictures/workerPool';
import type { ToolkitJobs } from './toolkit.worker';

export const inWorker = createWorkerPool<ToolkitJobs>(
  () => new Worker(new URL('./toolkit.worker.ts', import.meta.url), { type: 'module' }),
);

/** No more are under way than there are workers, so a preview or a save never waits behind a whole folder. */
export function mapSeveral<Item, Result>(items: readonly Item[], work: (item: Item, index: number) => Promise<Result>) {
  return severalAtATime(items, POOL_SIZE, work);
}
