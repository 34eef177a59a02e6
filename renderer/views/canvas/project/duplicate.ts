// Copies what the user set up in a project, and nothing that its runs made. The copy shares no file with its original.
import { type ByNodeType, getDefaultNodeData, getNodeTypeDef, settingsOf, withoutKeys } from '#common/canvasNodeTypes';
import { entryOf, listOf } from '#common/loose';
import type { CanvasNode, ClonedCharacter, NodeData } from '#common/records/canvas';
import { readCanvasImage, STORED_FILES } from './canvasImages';

/** Settings that are more than "the source's value, or else the default" */
const SPECIAL: ByNodeType<(data: NodeData, characters: ClonedCharacter[]) => NodeData> = {
  aiText: ({ system_prompt }) => (system_prompt === undefined ? {} : { system_prompt }),
  quickOrchestrator: (data) => ({ instruction: data.instruction || '', detail_count: data.detail_count ?? 3 }),
  promptSlice: ({ rows }) => ({ rows: (rows || []).map(({ id, text }) => ({ id, text: text || '' })) }),
  characterRef({ character_id, character_name = '' }, characters) {
    const cloned = characters.find(({ old_id }) => old_id === character_id);
    return cloned ? { character_id: cloned.new_id, character_name, image_path: cloned.ref_image_path } : {};
  },
};

function cleanNodeData({ type, data }: CanvasNode, characters: ClonedCharacter[]): NodeData {
  if (!getNodeTypeDef(type)) return withoutKeys(data, ['status', 'error']);
  const chosen = Object.fromEntries(Object.entries(settingsOf(data)).filter(([, value]) => value));
  return { ...getDefaultNodeData(type), ...chosen, ...entryOf(SPECIAL, type)?.(data, characters) };
}

async function copyReferenceImage({ image_data, image_path }: NodeData, copy: CanvasNode) {
  const image = image_data || image_path;
  if (!image) return;
  try {
    const dataUrl = await readCanvasImage(image, STORED_FILES);
    const saved = await api.canvas.invoke('saveNodeImage', copy.project_id, copy.id, dataUrl);
    await api.canvas.invoke('updateNode', copy.id, { data: { image_data: '', image_path: saved.image_path } });
  } catch (error) {
    console.warn('[Canvas] A reference picture was not copied:', error); // its node stays empty
  }
}

/** One after the other, so that the copies have the order of their originals. */
export async function copyContents(sourceId: string, copyId: string): Promise<void> {
  const nodes = await api.canvas.invoke('listNodes', sourceId);
  const edges = await api.canvas.invoke('listEdges', sourceId);
  const characters = await api.canvas.invoke('cloneCharacters', sourceId, copyId);

  const copies = new Map<unknown, CanvasNode>();
  for (const node of nodes) {
    const { type, position_x, position_y, width, height } = node;
    const data = cleanNodeData(node, characters);
    const copy = await api.canvas.invoke('createNode', copyId, { type, position_x, position_y, width, height, data });
    copies.set(node.id, copy);
    if (type === 'refImage') await copyReferenceImage(node.data, copy);
  }

  // A plan that was laid out stays so: a run would lay it out again over its cards, and pay for each picture twice.
  for (const { id, data } of nodes) {
    const copy = copies.get(id);
    const created_node_ids = listOf(data.created_node_ids).flatMap((created) => copies.get(created)?.id ?? []);
    if (!copy || !created_node_ids.length) continue;
    await api.canvas.invoke('updateNode', copy.id, { data: { ...copy.data, created_node_ids } });
  }

  for (const { source_handle, target_handle, ...edge } of edges) {
    const source_node_id = copies.get(edge.source_node_id)?.id;
    const target_node_id = copies.get(edge.target_node_id)?.id;
    if (!source_node_id || !target_node_id) continue;
    await api.canvas.invoke('createEdge', copyId, { source_node_id, source_handle, target_node_id, target_handle });
  }
}
