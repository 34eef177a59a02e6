// What an orchestrator node is set to, whatever its data holds.

import { textOf } from '#common/loose';
import { clampNumber } from '#common/numbers';
import { DEFAULT_TIER_ID, isValidSizeValue } from '#common/pictures/imageSize';
import type { NodeData } from '#common/records/canvas';
import type { Graph } from '../../project/openProject';

/** In the order of the card's list */
export const MODE_LABELS = { storyboard: '图文分镜', batch_image: '批量生图方案', product_workflow: '商品图工作流' };

export const COUNTS = {
  count: { min: 1, max: 20, fallback: 4 },
  main_count: { min: 1, max: 12, fallback: 4 },
  detail_count: { min: 0, max: 12, fallback: 3 },
};

export function normalizeQuickMode(mode: unknown): keyof typeof MODE_LABELS {
  return mode === 'storyboard' || mode === 'batch_image' ? mode : 'product_workflow';
}

export function readCount(value: unknown, { min, max, fallback }: typeof COUNTS.count): number {
  return clampNumber(value, min, max, fallback);
}

function pickQuickSize(value: unknown, fallback: string): string {
  const size = textOf(value).trim();
  return size && isValidSizeValue(size) ? size : fallback;
}

export function readQuickSettings(data: NodeData) {
  const mode = normalizeQuickMode(data.mode);
  const isProduct = mode === 'product_workflow';
  return {
    mode,
    count: readCount(data.count, COUNTS.count),
    mainCount: readCount(data.main_count, COUNTS.main_count),
    detailCount: readCount(data.detail_count, COUNTS.detail_count),
    /** By the type of a picture's group */
    sizes: {
      general: pickQuickSize(data.size, '1:1'),
      main: pickQuickSize(data.main_size, '1:1'),
      detail: pickQuickSize(data.detail_size, '4:5'),
    },
    tierId: textOf(data.tier_id) || DEFAULT_TIER_ID,
    quality: data.quality === 'standard' || data.quality === 'hd' ? data.quality : 'auto',
    /** Then they are needed too; otherwise connected pictures are ignored. */
    usesReferences: isProduct || data.require_reference === true,
    /** Each detail picture gets the one before it as a reference. */
    chainsDetails: isProduct && data.detail_consistency_enabled === true,
  };
}

export type QuickSettings = ReturnType<typeof readQuickSettings>;

/** How many of the nodes that the last plan laid out are still there */
export function countCreatedNodes(graph: Graph, { created_node_ids }: NodeData): number {
  return Array.isArray(created_node_ids) ? created_node_ids.filter((id) => graph.getNode(id)).length : 0;
}
