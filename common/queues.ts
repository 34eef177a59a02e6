import { clamp } from './numbers';

/** Makes a line: each work given to it begins when the one before has ended, however that ended. */
export function oneAtATime() {
  let last: Promise<unknown> = Promise.resolve();
  return <T>(work: () => T | Promise<T>): Promise<T> => {
    const done = last.then(work);
    last = done.catch(() => {});
    return done;
  };
}

/**
 * Works through the items in their order, with at most `count` of them under way, and answers in that order. After a
 * failure no further one is begun.
 */
export async function severalAtATime<Item, Result>(
  items: readonly Item[],
  count: number,
  work: (item: Item, index: number) => Promise<Result>,
): Promise<Result[]> {
  const results: Result[] = [];
  const waiting = items.entries(); // one position for all lanes
  let hasFailed = false;
  async function lane() {
    try {
      for (const [index, item] of waiting) if (!hasFailed) results[index] = await work(item, index);
    } catch (error) {
      hasFailed = true;
      throw error;
    }
  }
  await Promise.all(Array.from({ length: clamp(count, 1, items.length) }, lane));
  return results;
}
