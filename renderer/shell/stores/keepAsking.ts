import { watch } from 'vue';

const EVERY_MS = 10_000;

/**
 * Asks at once and every 10 s while `isDue` holds, on whatever page. A question that is still open is not asked again,
 * and one that fails is asked at the next turn.
 */
export function keepAsking(isDue: () => boolean, ask: () => Promise<unknown>) {
  watch(
    isDue,
    (due, _before, onCleanup) => {
      if (!due) return;
      let isAsking = false;
      const askOnce = async () => {
        if (isAsking) return;
        isAsking = true;
        await ask().catch((error) => console.warn('Asked again in 10 s:', error));
        isAsking = false;
      };
      void askOnce();
      const timer = setInterval(askOnce, EVERY_MS);
      onCleanup(() => clearInterval(timer));
    },
    { immediate: true },
  );
}
