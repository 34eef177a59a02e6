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

/** Works through the items in their order, with at most `count` of them under way. */
export async function severalAtATime<T>(items: T[], count: number, work: (item: T) => Promise<unknown>): Promise<void> {
  const waiting = items.values(); // one position for all lanes
  async function lane() {
    for (const item of waiting) await work(item);
  }
  await Promise.all(Array.from({ length: clamp(count, 1, items.length) }, lane));
}
