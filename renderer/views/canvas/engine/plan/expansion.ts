// Lays a plan out beside its node: for each picture a text, and an image node that is connected to it.
import { resolveSizeToPixelsDetailed, type SizeTarget } from '#common/pictures/imageSize';
import type { NodeData } from '#common/records/canvas';
import { type Job, requireModel } from '../executor';
import { getUpstreamImageSources } from '../upstream';
import type { QuickGroup, QuickPlan } from './plans';
import type { QuickSettings } from './settings';

const TEXT_COLUMN = 360;
const IMAGE_COLUMN = TEXT_COLUMN + 330;
const ROW_GAP = 40;
const GROUP_GAP = 120;
/** Of a finished image card: without its picture, which spans the card up to a greatest height */
const CARD_HEIGHT = 300;
const PICTURE_WIDTH = 254;
const PICTURE_MAX_HEIGHT = 480;

/** Leaves room for the picture that will be made, or the finished cards would cover each other. */
function rowHeightOf(size: string, target: SizeTarget): number {
  const { w, h } = resolveSizeToPixelsDetailed(size, target) ?? { w: 1, h: 1 };
  return Math.round(CARD_HEIGHT + Math.min((PICTURE_WIDTH * h) / w, PICTURE_MAX_HEIGHT) + ROW_GAP);
}

/** Answers the ids of what it created, in order. When it fails, it has left no node behind. */
export function expandQuickPlanToCanvas({ node, open }: Job, plan: QuickPlan, settings: QuickSettings) {
  const model = requireModel(open.project, 'image');
  const references = getUpstreamImageSources(open, node.id);
  const { position_x: left, position_y: top } = node;
  const nodeIds: string[] = [];
  const edgeIds: string[] = [];

  async function addNode(type: string, x: number, y: number, data: NodeData) {
    const { id } = await open.addNode({ type, position_x: left + x, position_y: top + y, data });
    nodeIds.push(id);
    return id;
  }

  async function connect(
    source_node_id: string,
    target_node_id: string,
    target_handle: string,
    source_handle = 'output',
  ) {
    edgeIds.push((await open.addEdge({ source_node_id, source_handle, target_node_id, target_handle })).id);
  }

  /** Answers its height. */
  async function addGroup({ type, styleAnchor, items }: QuickGroup, groupTop: number) {
    const rowHeight = rowHeightOf(settings.sizes[type], { modelId: model.modelId, tierId: settings.tierId });
    const imageData: NodeData = {
      model_provider_id: model.providerId,
      model_id: model.modelId,
      size: settings.sizes[type],
      tier_id: settings.tierId,
      quality: settings.quality,
      style_anchor: styleAnchor,
      quick_group_type: type,
      status: 'idle',
      generation_id: '',
      result_path: '',
    };
    let previousImage: string | undefined;
    for (const [row, item] of items.entries()) {
      const y = groupTop + row * rowHeight;
      const text = await addNode('textInput', TEXT_COLUMN, y, { text: item.prompt, label: item.title });
      const image = await addNode('text2img', IMAGE_COLUMN, y, imageData);
      await connect(text, image, 'text-input');
      for (const { nodeId, handle } of item.useReferenceImages ? references : []) {
        await connect(nodeId, image, 'image-input', handle);
      }
      if (previousImage) await connect(previousImage, image, 'image-input');
      if (settings.chainsDetails && type === 'detail') previousImage = image;
    }
    return items.length * rowHeight;
  }

  return open.inOneStep(async () => {
    try {
      let groupTop = 0;
      for (const group of plan.groups) {
        groupTop += (await addGroup(group, groupTop)) + GROUP_GAP;
      }
      return { nodeIds, edgeIds };
    } catch (error) {
      for (const id of nodeIds.toReversed()) await open.removeNode(id).catch(() => {}); // the first cause is the one to tell
      throw error;
    }
  });
}
