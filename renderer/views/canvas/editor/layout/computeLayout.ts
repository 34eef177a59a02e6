import { Graph as LayoutGraph, layout } from '@dagrejs/dagre';
import type { CanvasProject, NodePosition } from '#common/records/canvas';
import type { Graph } from '../../project/openProject';

export type Direction = CanvasProject['layout_direction'];

const DEFAULT_NODE_W = 240;
const DEFAULT_NODE_H = 140;
const MARGIN = 40;
/** Between the nodes of one layer, and between layers */
const GAPS = { LR: { nodesep: 60, ranksep: 120 }, TB: { nodesep: 40, ranksep: 80 } };
/**
 * In layers. The library puts a layer for labels between any two, with a node for each edge, which is half of its
 * work. Our edges have no labels, and at half the length they get no such layer.
 */
const EDGE_LENGTH = 0.5;

/** The corners of all nodes, in layers along the flow of data. `measure` tells the size of a card that was drawn. */
export function computeLayout(
  { nodes, edges }: Graph,
  rankdir: Direction,
  measure: (id: string) => { width: number; height: number } | undefined,
): NodePosition[] {
  const graph = new LayoutGraph();
  const { nodesep, ranksep } = GAPS[rankdir];
  graph.setGraph({ rankdir, nodesep, ranksep: ranksep / EDGE_LENGTH, marginx: MARGIN, marginy: MARGIN });
  for (const { id, width, height } of nodes) {
    const measured = measure(id);
    graph.setNode(id, {
      width: measured?.width || width || DEFAULT_NODE_W,
      height: measured?.height || height || DEFAULT_NODE_H,
    });
  }
  for (const edge of edges) graph.setEdge(edge.source_node_id, edge.target_node_id, { minlen: EDGE_LENGTH });
  layout(graph, {
    customOrder(layered, order) {
      // The library routes the edges too, which we don't use, and fails on a short one that has no bend.
      for (const edge of layered.edges()) layered.edge(edge).points ??= [{ x: Infinity, y: Infinity }];
      order(layered);
    },
  });

  return nodes.map(({ id, position_x, position_y }) => {
    const { x, y, width, height } = graph.node(id);
    if (!Number.isFinite(x + y)) return { id, position_x, position_y };
    return { id, position_x: Math.round(x - width / 2), position_y: Math.round(y - height / 2) };
  });
}
