/*
 * Runs the picture tasks against a stubbed api and fake timers. Each test calls follow, which
 * subscribes and thereby sets push, and then sends events by hand and compares the list that is
 * shown.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { effectScope, nextTick, shallowReactive } from 'vue';
import type { ImageGenProgressEvent } from '#common/records/imageGeneration';
import { useImageTasks } from './imageTasks';

let push: (event: Partial<ImageGenProgressEvent>) => void;
let scope: ReturnType<typeof effectScope>;
/**
 * Reactive, so that adding an id wakes the watcher in the code under test; a plain set would leave
 * the waiting picture in the list.
 */
const canceled = shallowReactive(new Set<string>());
const stopFollowing = vi.fn();

function follow() {
  scope = effectScope();
  const { tasks, close } = scope.run(() => useImageTasks((id = '') => canceled.has(id))) as ReturnType<
    typeof useImageTasks
  >;
  return { shown: () => tasks.value.map(({ genId, status, prompt, error }) => [genId, status, prompt, error]), close };
}

beforeEach(() => {
  vi.useFakeTimers();
  canceled.clear();
  const onProgress = (listener: (event: ImageGenProgressEvent) => void) => {
    // Events count as coming from the chat unless a test names another source.
    push = (event) => listener({ source: 'chat', ...event } as ImageGenProgressEvent);
    return stopFollowing;
  };
  vi.stubGlobal('api', { imageGen: { onProgress, invoke: async () => {} } });
});
afterEach(() => {
  // Stopped while the timers are still fake, so that the clean-up clears the same kind of timer
  // that was set.
  scope.stop();
  vi.useRealTimers();
});

test('a picture is followed until it has been seen, a failure until it is closed', () => {
  const { shown, close } = follow();
  push({ type: 'generating', genId: 'a', prompt: '茶壶' });
  // A repeated start must not add a second entry.
  push({ type: 'generating', genId: 'a', prompt: '茶壶' });
  push({ type: 'generating', genId: 'x', source: 'image-gen' });
  // This failure comes without a start and without a reason: it still gets an entry, with the
  // default message.
  push({ type: 'error', genId: 'b', error: '' });
  expect(shown()).toEqual([
    ['a', 'generating', '茶壶', ''],
    ['b', 'error', '', '生成失败'],
  ]);
  const generation = { result_path: 'images/a.png', prompt: '别的' } as never;
  push({ type: 'completed', genId: 'a', generation });
  // The prompt from the start wins over the one stored with the finished picture.
  expect(shown()[0]).toEqual(['a', 'completed', '茶壶', '']);
  // The finished picture leaves after its five seconds, while the failure stays until it is
  // closed.
  vi.advanceTimersByTime(5000);
  expect(shown()).toHaveLength(1);
  close('b');
  expect(shown()).toEqual([]);
});

test('a cancelled order takes its waiting pictures along, and they do not come back', async () => {
  const { shown } = follow();
  push({ type: 'generating', genId: 'a', requestId: '1', prompt: '' });
  push({ type: 'generating', genId: 'b', requestId: '2', prompt: '' });
  canceled.add('1');
  // The watcher runs before the next tick is over.
  await nextTick();
  expect(shown().map(([id]) => id)).toEqual(['b']);
  // A late result of a cancelled order must not bring its entry back.
  push({ type: 'completed', genId: 'a', requestId: '1', generation: { result_path: 'a.png', prompt: '' } as never });
  expect(shown()).toHaveLength(1);
});
