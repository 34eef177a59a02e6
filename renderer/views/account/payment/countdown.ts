import { useIntervalFn } from '@vueuse/core';
import { computed, ref } from 'vue';

const pad = (number: number) => String(number).padStart(2, '0');

/** Counts down to a time, as minutes and seconds. */
export function useCountdown(onEnd: () => void) {
  const remainingMs = ref(0);
  const ticking = useIntervalFn(tick, 1000, { immediate: false });
  let target = 0;

  function tick() {
    remainingMs.value = Math.max(0, target - Date.now());
    if (remainingMs.value > 0) return;
    ticking.pause();
    onEnd();
  }

  function stop() {
    ticking.pause();
    remainingMs.value = 0;
  }

  /** What does not read as a time has no end, and stands at 00:00. */
  function start(time: string) {
    stop();
    target = Date.parse(time);
    if (Number.isNaN(target)) return;
    ticking.resume();
    tick();
  }

  const text = computed(() => {
    const seconds = Math.floor(remainingMs.value / 1000);
    return `${pad(Math.floor(seconds / 60))}:${pad(seconds % 60)}`;
  });

  return { text, start, stop };
}
