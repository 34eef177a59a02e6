// A back end for the tests of these stores: each generation waits until the test ends it.
import { createPinia, setActivePinia } from 'pinia';
import { expect, vi } from 'vitest';
import type { GenerateImagesOptions, ImageGeneration, ImageGenProgressEvent } from '#common/records/imageGeneration';
import { json, openTestPage } from '#shell/testing';

/**
 * One generation in waiting: what was asked, and the two functions with which a test settles its
 * promise.
 */
interface Call {
  options: GenerateImagesOptions;
  resolve(records: ImageGeneration[]): void;
  reject(error: Error): void;
}

export const record = (id: string, more: Partial<ImageGeneration> = {}) =>
  ({ id, status: 'done', result_path: `${id}.png`, ref_images: [], ...more }) as ImageGeneration;

export function startBackEnd() {
  openTestPage(() => json(404, {}));
  // Has to come before a test creates its stores, so that they start without the state of the test
  // before.
  setActivePinia(createPinia());
  const calls: Call[] = [];
  const listeners = new Set<(event: unknown) => void>();
  const operations = {
    generate: (options: GenerateImagesOptions) =>
      new Promise((resolve, reject) => calls.push({ options, resolve, reject })),
    repeatProgress: vi.fn(),
    listAllGenerations: vi.fn(),
    getGeneration: vi.fn(),
    deleteGenerations: vi.fn(),
    saveEditedImage: vi.fn(),
  };
  Object.assign(api, {
    imageGen: {
      // Being async, it turns an operation that throws into a rejected promise. The bare mocks
      // answer undefined until a test gives them something else.
      invoke: async (name: keyof typeof operations, argument: never) => operations[name](argument),
      onProgress(listener: (event: unknown) => void) {
        listeners.add(listener);
        return () => listeners.delete(listener);
      },
    },
  });
  function push(event: Partial<ImageGenProgressEvent>) {
    // The event's own fields come last and win, so a test names just what matters to it.
    for (const listener of listeners) listener({ total: 1, completed: 0, ...event });
  }
  // Polls because a store may reach `generate` some promise steps after the action that a test
  // started.
  const untilCalls = (count: number) => expect.poll(() => calls, { interval: 1 }).toHaveLength(count);
  return { calls, operations, push, untilCalls };
}
