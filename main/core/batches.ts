import { setImmediate } from 'node:timers/promises';

/** Goes through a long list in pieces and lets other work run between them. */
export async function* inBatches<T>(items: T[], size = 500): AsyncGenerator<T[]> {
  for (let start = 0; start < items.length; start += size) {
    yield items.slice(start, start + size);
    await setImmediate();
  }
}
