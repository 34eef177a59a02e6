/*
 * Keeps a list of pictures in the making, fed by progress events. An event passes through follow,
 * which ignores other sources, closes what is cancelled or deleted, and otherwise lets put add or
 * update the entry. Finished pictures leave by a timer, failures stay until close is called, and a
 * watcher removes waiting ones when their order is cancelled.
 */
import { onScopeDispose, shallowRef, watch } from 'vue';
import type { ImageGenProgressEvent } from '#common/records/imageGeneration';
import { translateError } from '#shell/errorMessages';

/** A picture that an agent makes behind a conversation. */
export interface ImageTask {
  genId: string;
  /** Of the turn that ordered it; absent when its beginning was missed. */
  requestId?: string;
  status: 'generating' | 'completed' | 'error';
  prompt: string;
  resultPath: string;
  error: string;
}

const SHOWN_WHEN_DONE_MS = 5000;

/** Follows the pictures until they are done and seen, or their order is cancelled. */
export function useImageTasks(isRequestCanceled: (requestId?: string) => boolean) {
  // Shallow, so a change is noticed only when the whole list is replaced; changing a task in place
  // would not be seen.
  const tasks = shallowRef<ImageTask[]>([]);
  const timers = new Map<string, ReturnType<typeof setTimeout>>();

  function close(genId: string) {
    clearTimeout(timers.get(genId));
    timers.delete(genId);
    tasks.value = tasks.value.filter((task) => task.genId !== genId);
  }

  function put(genId: string, fields: Partial<ImageTask>) {
    const known = tasks.value.find((task) => task.genId === genId);
    const task = {
      genId,
      status: 'generating',
      prompt: '',
      resultPath: '',
      error: '',
      ...known,
      ...fields,
    } as ImageTask;
    // A known task keeps its position in the list; a new one goes to the end.
    tasks.value = known ? tasks.value.map((each) => (each === known ? task : each)) : [...tasks.value, task];
  }

  function follow(event: ImageGenProgressEvent) {
    if (event.source !== 'chat' || !('genId' in event)) return;
    const { genId, requestId } = event;
    if (isRequestCanceled(requestId)) return close(genId);
    const known = tasks.value.find((task) => task.genId === genId);
    // A repeated start changes nothing, so it cannot set a finished task back to generating.
    if (event.type === 'generating' && !known) put(genId, { requestId, prompt: event.prompt });
    if (event.type === 'error') put(genId, { status: 'error', error: translateError(event.error || '生成失败') });
    if (event.type !== 'completed') return;
    if (!event.generation) return close(genId); // the user has deleted it meanwhile
    const { result_path, prompt } = event.generation;
    // The stored prompt is needed only when the start was missed or brought an empty one.
    put(genId, { status: 'completed', resultPath: result_path, prompt: known?.prompt || prompt });
    // A second completion starts the time anew; otherwise the first timer would close the entry
    // early.
    clearTimeout(timers.get(genId));
    timers.set(
      genId,
      setTimeout(() => close(genId), SHOWN_WHEN_DONE_MS),
    );
  }

  // Only waiting pictures are looked at: one that is done or has failed stays when its order is
  // cancelled afterwards.
  watch(
    () => tasks.value.filter(({ status, requestId }) => status === 'generating' && isRequestCanceled(requestId)),
    (canceled) => {
      for (const { genId } of canceled) close(genId);
    },
  );

  // Subscribed before the repeat is asked for, so that none of the repeated events is missed.
  const stopFollowing = api.imageGen.onProgress(follow);
  void api.imageGen.invoke('repeatProgress'); // what was ordered before this page was loaded
  onScopeDispose(() => {
    stopFollowing();
    for (const timer of timers.values()) clearTimeout(timer);
  });

  return { tasks, close };
}
