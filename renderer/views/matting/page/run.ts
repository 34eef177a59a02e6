import { defineStore } from 'pinia';
import { ref, shallowRef } from 'vue';
import { onLoginEnd } from '#shell/cloud/token';
import { useMattingStore } from '../mattingStore';
import type { PendingImage } from './pendingImages';

/** The run at hand, one picture after the other. It goes on to its end when the page is left, and is found again there. */
export const useMattingRun = defineStore('mattingRun', () => {
  const store = useMattingStore();
  /** What the run took when it began; empty between runs */
  const images = shallowRef<PendingImage[]>([]);
  /** The picture at hand, from 1 */
  const progress = ref(0);
  const isCancelled = ref(false);

  async function start(chosen: PendingImage[]) {
    images.value = chosen;
    isCancelled.value = false;
    for (const [index, image] of chosen.entries()) {
      if (isCancelled.value || images.value !== chosen) break;
      progress.value = index + 1;
      await cutOut(image);
    }
    if (images.value === chosen) images.value = [];
  }

  async function cutOut({ path }: PendingImage) {
    try {
      await store.segment({ localPath: path, ...store.destination, addToGallery: true });
    } catch (error) {
      console.error('[Matting] task failed:', path, error); // its row says so, and the others run on
    }
  }

  function cancel() {
    isCancelled.value = true;
  }

  onLoginEnd(() => {
    images.value = [];
  });

  return { images, progress, isCancelled, start, cancel };
});
