import { useVueFlow } from '@vue-flow/core';
import { useEventListener } from '@vueuse/core';

const MARGIN = 24;

/** How far a stretch must move to lie inside another; its start wins when it is too long. */
function shiftInto(start: number, end: number, min: number, max: number): number {
  return Math.max(min + MARGIN - start, Math.min(0, max - MARGIN - end));
}

/** Pans the canvas so that what the keyboard has reached is seen. */
export function useFocusInView() {
  const flow = useVueFlow();

  useEventListener(flow.vueFlowRef, 'focusin', (event) => {
    const target = event.target as Element;
    const area = flow.vueFlowRef.value?.getBoundingClientRect();
    const isByKey = target.matches(':focus-visible') && !target.matches(':hover'); // a clicked field is "visible" too
    if (!area || !isByKey) return;
    const { left, right, top, bottom } = target.getBoundingClientRect();
    flow.panBy({ x: shiftInto(left, right, area.left, area.right), y: shiftInto(top, bottom, area.top, area.bottom) });
  });
}
