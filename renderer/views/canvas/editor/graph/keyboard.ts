import { useVueFlow } from '@vue-flow/core';
import { useEventListener } from '@vueuse/core';

/** Where Delete and Backspace mean something else */
const TAKES_KEYS = 'input, textarea, select, [role="combobox"], [role="dialog"], [role="alertdialog"], .ui-popup';
const MARGIN = 24;

/** How far a stretch must move to lie inside another; its start wins when it is too long. */
function shiftInto(start: number, end: number, min: number, max: number): number {
  return Math.max(min + MARGIN - start, Math.min(0, max - MARGIN - end));
}

/** The widget selects and moves nodes by keyboard. This adds edges, and keeps what has the focus in view. */
export function useGraphKeyboard() {
  const flow = useVueFlow();

  useEventListener(window, 'keydown', (event) => {
    const target = event.target as Element;
    if (event.isComposing || target.closest(TAKES_KEYS)) return;
    if (event.key === 'Delete' || event.key === 'Backspace') flow.removeEdges(flow.getSelectedEdges.value);
    const edge = target.matches('.vue-flow__edge') && flow.findEdge(target.getAttribute('data-id'));
    if (!edge) return;
    if (event.key === 'Enter' || event.key === ' ') flow.addSelectedEdges([edge]);
    if (event.key === 'Escape') flow.removeSelectedEdges([edge]);
  });

  useEventListener(flow.vueFlowRef, 'focusin', (event) => {
    const target = event.target as Element;
    const area = flow.vueFlowRef.value?.getBoundingClientRect();
    const isByKey = target.matches(':focus-visible') && !target.matches(':hover'); // a clicked field is "visible" too
    if (!area || !isByKey) return;
    const { left, right, top, bottom } = target.getBoundingClientRect();
    flow.panBy({ x: shiftInto(left, right, area.left, area.right), y: shiftInto(top, bottom, area.top, area.bottom) });
  });
}
