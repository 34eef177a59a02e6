import { computed, ref, shallowRef, watch } from 'vue';
import type { Picture, PictureList } from '../frame/pictureList';
import { inWorker, mapSeveral } from '../painting/work';
import { type Compression, compressionRecipe } from './compression';

/** The sizes that the pictures will have. They hold as long as the settings do. */
export function useEstimates(list: PictureList, settings: Compression) {
  const sizes = shallowRef(new Map<Picture, number>());
  /** In percent, while an estimate runs */
  const progress = ref<number>();
  let running: AbortController | undefined;

  watch(settings, () => {
    running?.abort();
    sizes.value = new Map();
  });

  async function estimateAll() {
    running = new AbortController();
    const { signal } = running;
    const { pictures } = list;
    const measured = new Map<Picture, number>();
    progress.value = 0;
    try {
      await mapSeveral(pictures, async (picture) => {
        if (signal.aborted) return;
        const { scene, encoding } = compressionRecipe(picture, settings);
        measured.set(picture, await inWorker('measure', scene, encoding));
        if (!signal.aborted) progress.value = (measured.size / pictures.length) * 100;
      });
      if (!signal.aborted) sizes.value = measured;
    } catch (error) {
      running.abort(); // those still under way must not report any more
      console.error('Estimating failed:', error);
    } finally {
      progress.value = undefined;
    }
  }

  const totalBefore = computed(() => list.pictures.reduce((sum, { fileSize }) => sum + fileSize, 0));
  /** None while any listed picture lacks its estimate */
  const totalAfter = computed(
    () => list.pictures.reduce((sum, picture) => sum + (sizes.value.get(picture) ?? Number.NaN), 0) || undefined,
  );

  return { sizes, progress, totalBefore, totalAfter, estimateAll };
}
