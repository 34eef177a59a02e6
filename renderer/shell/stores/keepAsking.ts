import { promiseTimeout } from '@vueuse/core';
import { watch } from 'vue';

const PAUSE_MS = 10_000;

/** Asks at once, and again 10 s after each answer or failure while `isDue` holds, on whatever page. */
export function keepAsking(isDue: () => boolean, ask: () => Promise<unknown>) {
  watch(
    isDue,
    async (due, _before, onCleanup) => {
      let isWanted = due;
      onCleanup(() => {
        isWanted = false;
      });
      while (isWanted) {
        await ask().catch((error) => console.warn('Asked again in 10 s:', error));
        await promiseTimeout(PAUSE_MS);
      }
    },
    { immediate: true },
  );
}
