import { useTimeoutFn } from '@vueuse/core';
import { ref, shallowRef } from 'vue';
import { fileNameOf } from '#common/paths';
import { NO_PATH } from '../filePaths';

export const MAX_QUEUE = 60;
const MESSAGE_MS = 4000;

export interface PendingImage {
  name: string;
  path: string;
}

/** The pictures that wait for a run, each path once, and the line that says which were left out. */
export function usePendingImages(initial: PendingImage[] = []) {
  const pendingFiles = shallowRef(initial);
  const overflowMessage = ref('');
  const { start: clearMessageLater } = useTimeoutFn(() => (overflowMessage.value = ''), MESSAGE_MS, {
    immediate: false,
  });

  /** An empty path stands for a file whose path is not known. */
  function addPending(paths: string[]) {
    const known = paths.filter(Boolean);
    const pending = new Set(pendingFiles.value.map(({ path }) => path));
    const fresh = [...new Set(known)].filter((path) => !pending.has(path));
    const added = fresh.slice(0, MAX_QUEUE - pending.size).map((path) => ({ name: fileNameOf(path), path }));
    pendingFiles.value = [...pendingFiles.value, ...added];

    if (added.length < fresh.length) tell(`单次最多 ${MAX_QUEUE} 张，已忽略 ${fresh.length - added.length} 张。`);
    else if (known.length < paths.length) tell(NO_PATH);
    else if (fresh.length < known.length) tell(`已忽略 ${known.length - fresh.length} 张重复图片。`);
    else tell('');
  }

  function tell(message: string) {
    overflowMessage.value = message;
    clearMessageLater();
  }

  /** Takes out these very entries: a path that was removed and added anew is another one. */
  function removePending(images: PendingImage[]) {
    pendingFiles.value = pendingFiles.value.filter((image) => !images.includes(image));
  }

  return { pendingFiles, overflowMessage, addPending, removePending };
}
