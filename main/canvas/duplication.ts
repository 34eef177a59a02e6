// Copies what the user set up in a project, and nothing that its runs made. The copy shares no file with its original.
import { type ByNodeType, getDefaultNodeData, getNodeTypeDef, settingsOf, withoutKeys } from '#common/canvasNodeTypes';
import { entryOf } from '#common/loose';
import type { CanvasEdge, CanvasNode, CanvasProject, ClonedCharacter, NodeData } from '#common/records/canvas';
import { writeBehindGate } from '#main/core/gate';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { cloneCharacters } from './characters';
import { deleteProject } from './deletion';
import { insertEdge, listEdges } from './edges';
import { copyIntoNode, saveNodeImage } from './nodeFiles';
import { insertNode, keepLaidOut, listNodes, updateNode } from './nodes';
import { createProject, getProject } from './projects';

/** Settings that are more than "the source's value, or else the default" */
const SPECIAL: ByNodeType<(data: NodeData, characters: ClonedCharacter[]) => NodeData> = {
  // cleanNodeData drops empty values, which would bring the default prompt back. This restores a
  // prompt that the user emptied on purpose; only an undefined one leaves the default.
  aiText: ({ system_prompt }) => (system_prompt === undefined ? {} : { system_prompt }),
  // `??` keeps a count of 0, which the filter in cleanNodeData has dropped.
  quickOrchestrator: (data) => ({ instruction: data.instruction || '', detail_count: data.detail_count ?? 3 }),
  // Rows are rebuilt from id and text, so whatever else a run stored in a row stays behind.
  promptSlice: ({ rows }) => ({ rows: (rows || []).map(({ id, text }) => ({ id, text: text || '' })) }),
  // Points the node at the cloned character and that clone's own picture. Where the character is
  // not among the clones, nothing is added here.
  characterRef({ character_id, character_name = '' }, characters) {
    const cloned = characters.find(({ old_id }) => old_id === character_id);
    return cloned ? { character_id: cloned.new_id, character_name, image_path: cloned.ref_image_path } : {};
  },
};

/**
 * Later spreads win: defaults first, then the source's non-empty settings, then the special ones.
 * A type without a definition has no defaults to start from, so its data is kept except for status
 * and error.
 */
function cleanNodeData({ type, data }: CanvasNode, characters: ClonedCharacter[]): NodeData {
  if (!getNodeTypeDef(type)) return withoutKeys(data, ['status', 'error']);
  const chosen = Object.fromEntries(Object.entries(settingsOf(data)).filter(([, value]) => value));
  return { ...getDefaultNodeData(type), ...chosen, ...entryOf(SPECIAL, type)?.(data, characters) };
}

/** Answers the copies' ids by those of their originals. */
function copyNodes(nodes: CanvasNode[], projectId: string, characters: ClonedCharacter[]): Map<unknown, string> {
  const copies = new Map<unknown, string>();
  for (const node of nodes) {
    copies.set(node.id, insertNode(projectId, { ...node, data: cleanNodeData(node, characters) }));
  }
  // A second pass, because a plan may name nodes that come later in the list; the map must hold
  // every copy before ids are translated.
  for (const { id, data } of nodes) keepLaidOut(copies.get(id) ?? '', data.created_node_ids, copies);
  return copies;
}

/**
 * Goes through the edges in listed order, so the new rows keep it. An edge with an end that was
 * not copied is left out.
 */
function copyEdges(edges: CanvasEdge[], projectId: string, copies: Map<unknown, string>): void {
  for (const edge of edges) {
    const source_node_id = copies.get(edge.source_node_id);
    const target_node_id = copies.get(edge.target_node_id);
    if (source_node_id && target_node_id) insertEdge(projectId, { ...edge, source_node_id, target_node_id });
  }
}

/**
 * Inline image data takes precedence over a path. Either way the copy ends up with a file of its
 * own and empty `image_data`.
 */
async function copyReferenceImage({ image_data, image_path: source }: NodeData, projectId: string, copy: string) {
  if (!image_data && !source) return;
  try {
    const image_path = image_data
      ? (await saveNodeImage(projectId, copy, image_data)).image_path
      : await copyIntoNode(projectId, copy, getAbsolutePath(source ?? ''));
    updateNode(copy, { data: { image_data: '', image_path } });
  } catch (error) {
    console.warn('[Canvas] A reference picture was not copied:', error); // its node stays empty
  }
}

async function copyContents(sourceId: string, projectId: string): Promise<void> {
  // Nodes and edges are read together before the first await, so an edit made while pictures are
  // copied cannot leave the two lists out of step.
  const nodes = listNodes(sourceId);
  const edges = listEdges(sourceId);
  const characters = await cloneCharacters(sourceId, projectId);
  // All nodes and edges go in together or not at all. The characters must exist by now, since the
  // nodes take their new ids.
  const copyRows = getDatabase().transaction(() => {
    const copies = copyNodes(nodes, projectId, characters);
    copyEdges(edges, projectId, copies);
    return copies;
  });
  const copies = copyRows();
  // Comes after the rows, because copyReferenceImage updates a node that must already be there.
  for (const { id, type, data } of nodes) {
    if (type === 'refImage') await copyReferenceImage(data, projectId, copies.get(id) ?? '');
  }
}

async function copyProject(sourceId: string): Promise<CanvasProject> {
  const source = getProject(sourceId);
  if (!source) throw new Error('Project not found');
  const copy = createProject({ ...source, title: `${source.title}-副本` });
  try {
    // If this fails, the half-filled copy is deleted again, so the user does not find it in the
    // list.
    await copyContents(sourceId, copy.id);
  } catch (error) {
    await deleteProject(copy.id).catch(() => {}); // the first cause is the one to tell
    throw error;
  }
  return copy;
}

/** Goes on when the page that asked for it has gone, and a quit waits for it. */
export function duplicateProject(sourceId: string): Promise<CanvasProject> {
  return writeBehindGate(() => copyProject(sourceId));
}
