import { ref, watch } from 'vue';
import { clamp } from '#common/numbers';
import type { Animation } from './animation';

/** Which frame the preview shows. While it plays, it follows changes of the list, the delay and the direction. */
export function usePlayback(frameCount: () => number, animation: Animation) {
  const currentFrame = ref(0);
  const previewing = ref(false);

  watch(frameCount, (count) => {
    currentFrame.value = clamp(currentFrame.value, 0, count - 1);
    if (count === 0) previewing.value = false;
  });

  watch([previewing, () => animation.delay, () => animation.reversePlay], ([isOn, delay, isReversed], _, onCleanup) => {
    if (!isOn) return;
    let steps = 0;
    const timer = setInterval(() => {
      const at = steps++ % frameCount();
      currentFrame.value = isReversed ? frameCount() - 1 - at : at;
    }, delay);
    onCleanup(() => clearInterval(timer));
  });

  return { currentFrame, previewing };
}
