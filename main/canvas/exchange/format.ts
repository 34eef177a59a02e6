// The file in which projects travel: settings, nodes and edges, but no ids, files or results.

import { getDefaultNodeData, getIdleResults, settingsOf } from '#common/canvasNodeTypes';
import { isRecord, listOf, membersOf, textOf } from '#common/loose';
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

/** A setting of another kind than a new node's would keep the card from showing, and so from being deleted. */
function usableSettings(type: string, data: unknown): NodeData {
  const defaults: Record<string, unknown> = { ...getDefaultNodeData(type) };
  const isUsable = (key: string, value: unknown) => !(key in defaults) || typeof value === typeof defaults[key];
  const given = Object.entries(settingsOf(membersOf(data)));
  const settings: NodeData = Object.fromEntries(given.filter(([key, value]) => isUsable(key, value)));
  if (!defaults.rows) return settings;
  const rows = listOf(settings.rows).filter(isRecord);
  return { ...settings, rows: rows.map(({ id, text }) => ({ id: textOf(id), text: textOf(text) })) };
}

/**
 * The data of an imported node: its settings, idle, and without results, tasks or files of where it came from. With
 * those, a shared file could name any file of this computer and have it sent to a model.
 */
export function freshRuntimeFields(type: string, data: unknown): NodeData {
  return { ...usableSettings(type, data), ...getIdleResults(type) };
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
