// The file in which projects travel: settings, nodes and edges, but no ids, files or results.

import { type ByNodeType, getDefaultNodeData, withoutKeys } from '#common/canvasNodeTypes';
import { entryOf, isRecord, listOf, membersOf, textOf } from '#common/loose';
import type { CanvasNode, NodeData } from '#common/records/canvas';

export const CANVAS_EXPORT_SCHEMA_VERSION = 1;

export interface ExportedNode
  extends Pick<CanvasNode, 'type' | 'position_x' | 'position_y' | 'width' | 'height' | 'data'> {
  /** The nodes that a plan was laid out as, by their places in the project's `nodes`; older versions ignore them. */
  created_node_indexes?: number[];
}

export interface ExportedProject {
  title: string;
  system_prompt: string;
  concurrency: number;
  /** Services have other ids in every installation, so they and their models go by name. */
  text_provider_name: string;
  text_model_name: string;
  image_provider_name: string;
  image_model_name: string;
  nodes: ExportedNode[];
  /** The indexes count in `nodes`. */
  edges: { source_node_index: number; target_node_index: number; source_handle: string; target_handle: string }[];
}

export interface CanvasExportFile {
  schemaVersion: number;
  exportedAt: string;
  exportedFrom: string;
  projects: ExportedProject[];
}

const RUNTIME_DATA_FIELDS = [
  ...['image_path', 'image_data', 'result_path', 'result_url'],
  ...['result', 'outputContent', 'plan_json'],
  ...['status', 'error', 'ref_image_count', 'locked', 'generation_id', 'created_node_ids', 'created_edge_ids'],
  ...['nodeId', 'projectId'],
];

/** Whatever a node's type: with these, a shared file could name any file of this computer and have it sent to a model. */
const FOREIGN_FIELDS = [...RUNTIME_DATA_FIELDS, 'matting_task_id', 'video_path', 'video_url', 'cover_url', 'frames'];

/** What an imported node starts with as a new one does */
const FRESH_KEYS: ByNodeType<(keyof NodeData)[]> = {
  aiText: ['result', 'status'],
  quickOrchestrator: ['outputContent', 'plan_json', 'created_node_ids', 'created_edge_ids', 'status', 'error'],
  text2img: ['status', 'generation_id', 'result_path'],
  img2img: ['status', 'generation_id', 'result_path'],
  imageResult: ['generation_id', 'result_path', 'result_url'],
  refImage: ['image_data', 'image_path'],
  reverse: ['result', 'status', 'error'],
  imageRecognition: ['result', 'status', 'error'],
  videoReverse: ['result', 'status', 'error'],
  aiVideo: ['status', 'progress', 'error', 'cloud_task_id', 'video_url', 'cover_url', 'result_path'],
  videoInput: ['video_path'],
  videoFrames: ['frames', 'status', 'error'],
  storyboard: ['shots', 'status', 'error'],
  createCharacter: ['result_path', 'character_id', 'status', 'error'],
  characterRef: ['character_id', 'character_name', 'image_path'],
};

export function stripRuntimeFields(data: NodeData): NodeData {
  return withoutKeys(data, RUNTIME_DATA_FIELDS);
}

/** A setting of another kind than a new node's would keep the card from showing, and so from being deleted. */
function usableSettings(data: unknown, defaults: NodeData): NodeData {
  const given = membersOf(data);
  const odd = Object.entries(defaults).flatMap(([key, usual]) => (typeof given[key] === typeof usual ? [] : key));
  const settings = withoutKeys(given, [...FOREIGN_FIELDS, ...odd]);
  if (!defaults.rows) return settings;
  const rows = listOf(given.rows).filter(isRecord);
  return { ...settings, rows: rows.map(({ id, text }) => ({ id: textOf(id), text: textOf(text) })) };
}

/** The data of an imported node: its settings, idle, and without results, tasks or files of where it came from. */
export function freshRuntimeFields(type: string, data: unknown): NodeData {
  if (type === 'videoResult') return {};
  const defaults = getDefaultNodeData(type);
  const fresh = (entryOf(FRESH_KEYS, type) ?? []).map((key) => [key, defaults[key]]);
  return { ...usableSettings(data, defaults), ...Object.fromEntries(fresh) };
}

/** What is wrong with the file's structure, if anything */
export function validateExportFile(file: unknown): string | undefined {
  if (!isRecord(file)) return '文件格式错误';
  if (file.schemaVersion !== CANVAS_EXPORT_SCHEMA_VERSION) {
    return `不支持的版本: ${JSON.stringify(file.schemaVersion) ?? '未知'} (当前支持 v${CANVAS_EXPORT_SCHEMA_VERSION})`;
  }
  if (!Array.isArray(file.projects)) return '缺少 projects 数组';
  for (const project of file.projects) {
    if (typeof project?.title !== 'string') return '项目缺少 title 字段';
    if (!Array.isArray(project.nodes)) return '项目缺少 nodes 数组';
    if (!Array.isArray(project.edges)) return '项目缺少 edges 数组';
  }
  return undefined;
}
