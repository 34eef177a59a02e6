// What can take an output, and where things go. These rules know no widget.
import { type DataType, getNodeTypeDef, NODE_TYPE_DEFS, type NodeTypeDef } from '#common/canvasNodeTypes';
import { textOf } from '#common/loose';
import type { CanvasNode, NodePosition } from '#common/records/canvas';
import type { Graph } from '../../project/openProject';
import { isForbiddenPair, numberNodes } from '../graph/rules';

export interface Output {
  node: CanvasNode;
  handle: string;
  dataType: DataType;
}

/** A type of node that can be created for the output */
export interface Candidate {
  type: string;
  label: string;
  color: string;
  targetHandle: string;
}

/** A node on the canvas that can take it */
export interface ExistingEntry extends Candidate {
  nodeId: string;
  index: number;
  preview: string;
  /** The edge by which it takes it already */
  edgeId?: string;
}

interface Point {
  x: number;
  y: number;
}

interface Size {
  width: number;
  height: number;
}

function candidateFor({ node, dataType }: Output, def: NodeTypeDef | undefined): Candidate | undefined {
  const fitting = def?.inputs.filter((input) => input.dataType === dataType) ?? [];
  const input = fitting.find(({ required }) => required) ?? fitting[0];
  if (!def || !input || isForbiddenPair(node.type, def.type)) return undefined;
  return { type: def.type, label: def.label, color: def.color, targetHandle: input.handle };
}

export function listCandidates(output: Output): Candidate[] {
  return NODE_TYPE_DEFS.flatMap((def) => candidateFor(output, def) ?? []);
}

/** A video between two frames has no input for other pictures: the first one given is its start, the next its end. */
function inputOf(graph: Graph, { id, type, data }: CanvasNode, usual: string): string {
  if (type !== 'aiVideo' || data.mode !== 'first_last_frame' || usual !== 'image-input') return usual;
  const hasFirst = graph.edges.some((edge) => edge.target_node_id === id && edge.target_handle === 'first-frame-input');
  return hasFirst ? 'last-frame-input' : 'first-frame-input';
}

export function listExisting(graph: Graph, output: Output): ExistingEntry[] {
  const numbers = numberNodes(graph.nodes);
  const leaving = graph.edges.filter(
    (edge) => edge.source_node_id === output.node.id && edge.source_handle === output.handle,
  );
  return graph.nodes.flatMap((node) => {
    const candidate = node.id !== output.node.id && candidateFor(output, getNodeTypeDef(node.type));
    if (!candidate) return [];
    return {
      ...candidate,
      targetHandle: inputOf(graph, node, candidate.targetHandle),
      nodeId: node.id,
      index: numbers.get(node.id) ?? 1,
      preview: node.type === 'aiText' ? textOf(node.data.result || node.data.text).slice(0, 40) : '',
      edgeId: leaving.findLast((edge) => edge.target_node_id === node.id)?.id,
    };
  });
}

/** To the right of the source, and further down for as long as another node has its corner there */
export function findFreeSlot(nodes: readonly NodePosition[], source: CanvasNode): Omit<NodePosition, 'id'> {
  const x = source.position_x + (source.width || 240) + 80;
  let y = source.position_y;
  const isThere = (node: NodePosition) => Math.abs(node.position_x - x) < 50 && Math.abs(node.position_y - y) < 50;
  for (let moves = 0; moves < 20 && nodes.some(isThere); moves++) y += 120;
  return { position_x: x, position_y: y };
}

/** The menu's corner: beside the click, on its other side where there is no room, and always inside the window */
export function placeMenu(anchor: Point, menu: Size, window: Size): Point {
  const fitsRight = anchor.x + 12 + menu.width + 8 <= window.width;
  const x = fitsRight ? anchor.x + 12 : anchor.x - menu.width - 12;
  const y = Math.min(anchor.y - 12, window.height - menu.height - 8);
  return { x: Math.max(8, x), y: Math.max(8, y) };
}
