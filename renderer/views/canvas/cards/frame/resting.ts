import { type InjectionKey, onMounted, onUpdated, provide, type Ref } from 'vue';

/** For what changes its size without the card's own update */
export const WAKE: InjectionKey<() => void> = Symbol('wake');

/**
 * Marks an element with `data-resting` once it has been laid out as it is now. The browser may then skip it while it
 * is out of view and keep its size, which the widget needs of every card, also of one that was never on screen.
 */
export function useResting(element: Readonly<Ref<HTMLElement | null>>) {
  let frame = 0;
  function wake() {
    element.value?.removeAttribute('data-resting');
    cancelAnimationFrame(frame);
    frame = requestAnimationFrame(() => {
      frame = requestAnimationFrame(() => element.value?.setAttribute('data-resting', ''));
    });
  }
  provide(WAKE, wake);
  onMounted(wake);
  onUpdated(wake);
}
