import { type Edge, type Node, useVueFlow } from '@vue-flow/core';
import { computed, provide, shallowRef, watch } from 'vue';
import { getNodeLabel } from '#common/canvasNodeTypes';
import type { CanvasEdge, CanvasNode } from '#common/records/canvas';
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

function toWidgetEdge(edge: CanvasEdge, open: OpenProject): Edge {
  const labelOf = (nodeId: string) => getNodeLabel(open.getNode(nodeId)?.type ?? '');
  return {
    id: edge.id,
    type: 'deletable',
    source: edge.source_node_id,
    sourceHandle: edge.source_handle,
    target: edge.target_node_id,
    targetHandle: edge.target_handle,
    domAttributes: { tabindex: 0 }, // the widget's own "tabIndex" means nothing in an SVG
    ariaLabel: `连线：${labelOf(edge.source_node_id)} 到 ${labelOf(edge.target_node_id)}`,
  };
}

/**
 * Gives the widget the project's nodes and edges. A new list costs it much, however little has changed, so it gets one
 * only when something comes or goes, and one for all that a step brings. What it has already keeps its own record.
 */
export function useShownGraph(open: OpenProject) {
  const flow = useVueFlow();
  const shown = shallowRef({ nodes: open.nodes, edges: open.edges });
  const numbers = computed(() => numberNodes(shown.value.nodes));
  provide(NODE_NUMBERS, numbers);

  const showNodes = () => flow.setNodes(open.nodes.map((node) => flow.findNode(node.id) ?? toWidgetNode(node)));
  const showEdges = () => flow.setEdges(open.edges.map((edge) => flow.findEdge(edge.id) ?? toWidgetEdge(edge, open)));
  showNodes();
  showEdges();

  watch([() => open.nodes, () => open.edges, () => open.isInStep], ([nodes, edges, isInStep]) => {
    if (isInStep) return;
    if (nodes !== shown.value.nodes) showNodes();
    if (edges !== shown.value.edges) showEdges();
    shown.value = { nodes, edges };
  });

  return { numbers };
}
