// Whether a graph can run, and in which order.
import { getNodeLabel, getNodeTypeDef, type HandleDef } from '#common/canvasNodeTypes';
import type { CanvasNode } from '#common/records/canvas';
import type { Graph } from '../project/openProject';
import { getUpstreamData } from './upstream';

function requiredInputs(node: CanvasNode): HandleDef[] {
  return getNodeTypeDef(node.type)?.inputs.filter(({ required }) => required) ?? [];
}

function isConnected(graph: Graph, node: CanvasNode, { handle }: HandleDef): boolean {
  return graph.edges.some((edge) => edge.target_node_id === node.id && edge.target_handle === handle);
}

/** The sentence for required inputs at which nothing arrives now, if there are any. A video need only be connected. */
export function checkRequiredInputs(graph: Graph, node: CanvasNode): string | undefined {
  const { texts, images } = getUpstreamData(graph, node.id);
  const arrives = { text: texts.length > 0, image: images.length > 0, video: true };
  const missing = requiredInputs(node).filter((input) => !isConnected(graph, node, input) || !arrives[input.dataType]);
  return missing.length ? `缺少必需输入：${missing.map(({ handle }) => handle).join('、')}` : undefined;
}

/** A sentence for each required input without an edge */
function validateConnectivity(graph: Graph): string[] {
  return graph.nodes.flatMap((node) =>
    requiredInputs(node)
      .filter((input) => !isConnected(graph, node, input))
      .map(({ handle }) => `${getNodeLabel(node.type)} 节点缺少必需输入：${handle}`),
  );
}

/** For each node the sources of the edges into it, one for each edge */
export function getPredecessors({ nodes, edges }: Graph): Map<string, string[]> {
  const predecessors = new Map(nodes.map(({ id }) => [id, [] as string[]]));
  for (const edge of edges) predecessors.get(edge.target_node_id)?.push(edge.source_node_id);
  return predecessors;
}

/** Every node after all that feed it. Nodes on a cycle, and those behind one, are missing. */
function topologicalSort(graph: Graph): string[] {
  const waitsFor = new Map([...getPredecessors(graph)].map(([id, sources]) => [id, sources.length]));
  const successors = new Map(graph.nodes.map(({ id }) => [id, [] as string[]]));
  for (const edge of graph.edges) successors.get(edge.source_node_id)?.push(edge.target_node_id);

  const order = graph.nodes.map(({ id }) => id).filter((id) => waitsFor.get(id) === 0);
  // The list is its own queue: it grows while it is walked.
  for (const id of order) {
    for (const next of successors.get(id) ?? []) {
      const left = (waitsFor.get(next) ?? 0) - 1;
      waitsFor.set(next, left);
      if (left === 0) order.push(next);
    }
  }
  return order;
}

/** The ids of all nodes in the order of a run. Fails with the reason when the graph cannot run. */
export function planRun(graph: Graph): string[] {
  const errors = validateConnectivity(graph);
  if (errors.length) throw new Error(errors.join('; '));
  if (!graph.nodes.length) throw new Error('没有可执行的节点');
  const order = topologicalSort(graph);
  const ordered = new Set(order);
  const leftOut = graph.nodes.filter(({ id }) => !ordered.has(id));
  if (leftOut.length) throw new Error(`检测到循环依赖：${leftOut.map(({ type }) => getNodeLabel(type)).join('、')}`);
  return order;
}
