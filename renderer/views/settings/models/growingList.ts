import { computed, ref } from 'vue';

const CHUNK = 100;

/** The beginning of a long list, which grows as the user scrolls on: a page that draws thousands of things stalls. */
export function useGrowingList<T>(all: () => T[]) {
  const length = ref(CHUNK);
  const shown = computed(() => all().slice(0, length.value));

  function growOnScroll({ currentTarget }: Event) {
    const { scrollTop, scrollHeight, clientHeight } = currentTarget as Element;
    const isNearEnd = scrollHeight - scrollTop < clientHeight * 2;
    if (isNearEnd && length.value < all().length) length.value += CHUNK;
  }

  return { shown, growOnScroll };
}
