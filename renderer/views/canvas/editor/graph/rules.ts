// The editor's rules, which know no widget.
import type { XYPosition } from '@vue-flow/core';
import { getHandleType } from '#common/canvasNodeTypes';
import type { CanvasEdgeInput, CanvasNode, NodePosition } from '#common/records/canvas';
import type { Graph } from '../../project/openProject';

const ALIGN_SNAP_THRESHOLD = 8;
/** How much of a card at least shows beside the next one */
const SHOWN_EDGE = 32;
/** What a new card covers for certain */
const CARD = { width: 240, height: 140 };

/** A reference is no result. */
export function isForbiddenPair(sourceType: string, targetType: string): boolean {
  return sourceType === 'refImage' && targetType === 'imageResult';
}

export function canConnect(graph: Graph, ends: CanvasEdgeInput): boolean {
  const source = graph.getNode(ends.source_node_id);
  const target = graph.getNode(ends.target_node_id);
  if (!source || !target || source === target || isForbiddenPair(source.type, target.type)) return false;
  const dataType = getHandleType(source.type, ends.source_handle, 'output');
  return dataType !== undefined && dataType === getHandleType(target.type, ends.target_handle, 'input');
}

/** The top edge of the nearest other node, when it is near enough to snap to; the older one among equals. */
export function findSnapTop(nodes: readonly NodePosition[], draggedId: string, top: number): number | undefined {
  let nearest: number | undefined;
  for (const { id, position_y } of nodes) {
    const toBeat = nearest === undefined ? ALIGN_SNAP_THRESHOLD : Math.abs(nearest - top);
    if (id !== draggedId && Math.abs(position_y - top) < toBeat) nearest = position_y;
  }
  return nearest;
}

/** Where a new card hides no other one's corner: there, or further right and down */
export function findFreePlace(nodes: readonly NodePosition[], { x, y }: XYPosition): XYPosition {
  const isHidden = ({ position_x, position_y }: NodePosition) =>
    isWithin(position_x - x, CARD.width) && isWithin(position_y - y, CARD.height);
  return nodes.some(isHidden) ? findFreePlace(nodes, { x: x + SHOWN_EDGE, y: y + SHOWN_EDGE }) : { x, y };
}

/** A corner that just looks out counts as hidden too. */
const isWithin = (distance: number, length: number) => distance > -SHOWN_EDGE / 2 && distance < length;

/** Each node's number among those of its type, from 1, by node id */
export function numberNodes(nodes: readonly CanvasNode[]): Map<string, number> {
  const ageOf = ({ created_at, id }: CanvasNode) => `${created_at} ${id}`;
  const counts = new Map<string, number>();
  return new Map(
    nodes
      .toSorted((a, b) => (ageOf(a) < ageOf(b) ? -1 : 1))
      .map(({ id, type }) => {
        const number = (counts.get(type) ?? 0) + 1;
        counts.set(type, number);
        return [id, number];
      }),
  );
}
