// What the orchestrator's card tells before a run: what it has, and what is still missing.
import { textOf } from '#common/loose';
import type { NodeData } from '#common/records/canvas';
import { countCreatedNodes, readQuickSettings } from '../../engine/plan/settings';
import { getUpstreamData, getUpstreamImageSources, getUpstreamNodeData } from '../../engine/upstream';
import type { OpenProject } from '../../project/openProject';

/**
 * Usable pictures decide first. The second check tells a connected node that has no picture yet
 * from no connection at all.
 */
export function describeReferences(open: OpenProject, nodeId: string): string {
  const available = getUpstreamImageSources(open, nodeId).length;
  if (available) return `${available} 张可用`;
  return getUpstreamNodeData(open, nodeId, 'image-input') ? '已连接但暂无图片' : '未连接';
}

/** The first reason against a run, or "" */
export function findDisableReason(open: OpenProject, nodeId: string, data: NodeData): string {
  const { project } = open;
  // The order of the checks is the order in which the user meets the reasons: a card that has
  // already created nodes stays blocked by them, whatever else is missing.
  const created = countCreatedNodes(open, data);
  if (created) return `已展开 ${created} 个节点，避免重复创建`;
  if (!project.text_provider_id || !project.text_model_id) return '请先在画布设置中配置文本模型';
  if (!project.image_provider_id || !project.image_model_id) return '请先在画布设置中配置生图模型';
  // An instruction of blanks counts as empty, and a single upstream text is enough in its place.
  const hasDemand = textOf(data.instruction).trim() || getUpstreamData(open, nodeId).demandTexts.length;
  if (!hasDemand) return '请填写需求，或连接上游文本节点';
  // Pictures are demanded only when the settings use references; otherwise the run is free here.
  if (!readQuickSettings(data).usesReferences || getUpstreamImageSources(open, nodeId).length) return '';
  const isConnected = getUpstreamNodeData(open, nodeId, 'image-input');
  return isConnected ? '已连接图片类节点，但没有可用图片' : '此模式需要先连接参考图节点或上游图片结果';
}
