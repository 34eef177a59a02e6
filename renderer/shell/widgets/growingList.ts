import { useIntersectionObserver } from '@vueuse/core';
import { computed, ref, useTemplateRef } from 'vue';

const CHUNK = 40;

/**
 * The beginning of a long list, which grows as the user scrolls on: a page that draws a thousand things at once
 * stalls. An element with `ref="end"` and `:key="shown.length"` stands behind the last one while there are more.
 */
export function useGrowingList<T>(all: () => T[]) {
  const length = ref(CHUNK);
  const shown = computed(() => all().slice(0, length.value));
  const hasMore = computed(() => shown.value.length < all().length);

  useIntersectionObserver(useTemplateRef<HTMLElement>('end'), ([entry]) => {
    if (entry?.isIntersecting) length.value += CHUNK;
  });
  return { shown, hasMore };
}
