import { type Node, useVueFlow } from '@vue-flow/core';
import { computed, provide, shallowRef, watch } from 'vue';
import { getNodeLabel } from '#common/canvasNodeTypes';
import type { CanvasNode } from '#common/records/canvas';
import { NODE_NUMBERS } from '../../cards/frame/cardContext';
import type { OpenProject } from '../../project/openProject';
import { numberNodes } from './rules';

function toWidgetNode({ id, type, position_x, position_y }: CanvasNode): Node {
  return {
    id,
    type: 'card',
    position: { x: position_x, y: position_y },
    data: { type },
    ariaLabel: getNodeLabel(type),
  };
}

/**
 * The nodes and edges that are on screen: all that a step brings comes at once. A new list of nodes costs the widget
 * much, however little has changed, so it gets one only when a node comes or goes. What it has keeps its own record.
 */
export function useShownGraph(open: OpenProject) {
  const flow = useVueFlow();
  const shown = shallowRef({ nodes: open.nodes, edges: open.edges });
  const numbers = computed(() => numberNodes(shown.value.nodes));
  provide(NODE_NUMBERS, numbers);

  const showNodes = () => flow.setNodes(open.nodes.map((node) => flow.findNode(node.id) ?? toWidgetNode(node)));
  showNodes();

  watch([() => open.nodes, () => open.edges, () => open.isInStep], ([nodes, edges, isInStep]) => {
    if (isInStep) return;
    if (nodes !== shown.value.nodes) showNodes();
    shown.value = { nodes, edges };
  });

  return { numbers, edges: computed(() => shown.value.edges) };
}
