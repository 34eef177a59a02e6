import { NodeIdInjection, useVueFlow } from '@vue-flow/core';
import { inject, watch } from 'vue';

/**
 * For a card whose handles come, go or move. The widget measures them by itself only when the card's size changes;
 * otherwise their lines would hang in the air.
 */
export function remeasureHandlesOn(changed: () => unknown): void {
  const flow = useVueFlow();
  const nodeId = inject(NodeIdInjection, '');
  watch(changed, () => flow.updateNodeInternals([nodeId]), { flush: 'post' });
}
