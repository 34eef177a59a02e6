// Beyond the structure that `validateExportFile` checks, every value of a file may be anything.
import { isRecord } from '#common/loose';
import type { CanvasImportResult, CanvasProject } from '#common/records/canvas';
import { getDatabase } from '#main/core/store/database';
import { insertEdge } from '../edges';
import { insertNode, keepLaidOut } from '../nodes';
import { createProject, listProjects } from '../projects';
import {
  type CanvasExportFile,
  type ExportedNode,
  type ExportedProject,
  freshRuntimeFields,
  validateExportFile,
} from './format';
import { resolveProviderModelIds } from './modelNames';

type Unmatched = CanvasImportResult['unmatched'];

/**
 * A value of another type counts as empty and does not fail the import.
 */
const textOf = (value: unknown) => (typeof value === 'string' ? value : '');
/**
 * Gives 0 for anything but a finite number, even for a numeric string such as "5". The 0 then
 * falls to the defaults further down: `createProject` turns a concurrency of 0 into 1, and
 * `insertNode` a width of 0 into 240.
 */
const numberOf = (value: number) => (Number.isFinite(value) ? value : 0);

function makeUniqueImportTitle(base: string): string {
  // Read again for each project, so titles given earlier in the same import count as taken: two
  // projects "A" become "A (导入)" and "A (导入 2)".
  const taken = new Set(listProjects().map(({ title }) => title));
  for (let number = 1; number < 1000; number++) {
    const title = number === 1 ? `${base} (导入)` : `${base} (导入 ${number})`;
    if (!taken.has(title)) return title;
  }
  // Reached only when all 999 forms above are taken.
  return `${base} (导入 ${Date.now()})`;
}

/** Finds the entry's model again, and adds to `unmatched` what it could not find. */
function matchModel(entry: ExportedProject, kind: 'text' | 'image', unmatched: Unmatched) {
  const providerName = textOf(entry[`${kind}_provider_name`]);
  const modelName = textOf(entry[`${kind}_model_name`]);
  const ids = resolveProviderModelIds(providerName, modelName);
  const project = entry.title;
  // A model is sought only within its provider, so an unknown provider with a named model adds two
  // entries. The project is still created, with empty ids.
  if (providerName && !ids.providerId) unmatched.push({ project, field: `${kind}_provider`, name: providerName });
  if (modelName && !ids.modelId) unmatched.push({ project, field: `${kind}_model`, name: modelName });
  return ids;
}

/**
 * A bad node fails the whole import, unlike a bad edge, and the throw undoes what `importProjects`
 * has written so far.
 */
function importNode(projectId: string, entry: ExportedNode): string {
  if (!isRecord(entry) || typeof entry.type !== 'string') throw new Error('节点缺少 type 字段');
  const { type, position_x, position_y } = entry;
  if (!Number.isFinite(position_x) || !Number.isFinite(position_y)) throw new Error('节点缺少有效的位置');
  const size = { width: numberOf(entry.width), height: numberOf(entry.height) };
  return insertNode(projectId, { type, position_x, position_y, ...size, data: freshRuntimeFields(type, entry.data) });
}

/** An edge without both ends and both handles is skipped. */
function importEdge(projectId: string, entry: ExportedProject['edges'][number], nodeIds: Map<number, string>) {
  if (!isRecord(entry)) return;
  const { source_handle, target_handle } = entry;
  // The keys are numbers, so an index out of range, or one given as "0", finds nothing and the
  // edge is dropped.
  const source_node_id = nodeIds.get(entry.source_node_index);
  const target_node_id = nodeIds.get(entry.target_node_index);
  if (!source_node_id || !target_node_id) return;
  if (typeof source_handle !== 'string' || typeof target_handle !== 'string') return;
  insertEdge(projectId, { source_node_id, source_handle, target_node_id, target_handle });
}

function importProject(entry: ExportedProject, unmatched: Unmatched): CanvasProject {
  const text = matchModel(entry, 'text', unmatched);
  const image = matchModel(entry, 'image', unmatched);
  const project = createProject({
    title: makeUniqueImportTitle(entry.title),
    text_provider_id: text.providerId,
    text_model_id: text.modelId,
    image_provider_id: image.providerId,
    image_model_id: image.modelId,
    concurrency: numberOf(entry.concurrency),
    system_prompt: textOf(entry.system_prompt),
  });
  // Maps each position in the file to the id of the new row. All nodes must exist before the next
  // two steps, because a plan or an edge may point to a node later in the list.
  const nodeIds = new Map(entry.nodes.map((node, index) => [index, importNode(project.id, node)]));
  for (const [index, id] of nodeIds) keepLaidOut(id, entry.nodes[index]?.created_node_indexes, nodeIds);
  for (const edge of entry.edges) importEdge(project.id, edge, nodeIds);
  return project;
}

/** Creates all projects of the file, or fails and creates nothing. */
export function importProjects(file: unknown): CanvasImportResult {
  // Has to pass before the cast below, since `importProject` goes through nodes and edges without
  // checking that they are lists.
  const problem = validateExportFile(file);
  if (problem) throw new Error(problem);
  const unmatched: Unmatched = [];
  const importAll = () => (file as CanvasExportFile).projects.map((entry) => importProject(entry, unmatched));
  // If the third project fails, the first two are undone as well. The transactions that
  // `touchProject` opens nest inside this one.
  const projects = getDatabase().transaction(importAll)();
  return {
    newProjectIds: projects.map(({ id }) => id),
    newProjectTitles: projects.map(({ title }) => title),
    unmatched,
  };
}
