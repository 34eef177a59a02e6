/*
 * Turns stored projects into the plain object that an export file holds. Ids mean nothing in
 * another installation, so services and models are written by name, and nodes are referred to by
 * their place in the project's node list. It only reads; writing the file is up to the caller.
 */
import { settingsOf } from '#common/canvasNodeTypes';
import { listOf } from '#common/loose';
import type { CanvasProject } from '#common/records/canvas';
import { listEdges } from '../edges';
import { listNodes } from '../nodes';
import { getProject } from '../projects';
import { CANVAS_EXPORT_SCHEMA_VERSION, type CanvasExportFile, type ExportedProject } from './format';
import { resolveProviderModelNames } from './modelNames';

function toEntry(project: CanvasProject): ExportedProject {
  const text = resolveProviderModelNames(project.text_provider_id, project.text_model_id);
  const image = resolveProviderModelNames(project.image_provider_id, project.image_model_id);
  const nodes = listNodes(project.id);
  // Edges and plans both look up their nodes here, so the places must come from the same list that
  // is written as `nodes`.
  const indexes = new Map<unknown, number>(nodes.map(({ id }, index) => [id, index]));
  return {
    title: project.title,
    system_prompt: project.system_prompt,
    concurrency: project.concurrency || 1,
    text_provider_name: text.providerName,
    text_model_name: text.modelName,
    image_provider_name: image.providerName,
    image_model_name: image.modelName,
    nodes: nodes.map(({ type, position_x, position_y, width, height, data }) => {
      // Ids of deleted nodes vanish, as an empty list flattens to nothing. `??` keeps place 0.
      const created = listOf(data.created_node_ids).flatMap((id) => indexes.get(id) ?? []);
      // With no created nodes the last spread is of 0, which adds no key.
      return {
        ...{ type, position_x, position_y, width, height, data: settingsOf(data) },
        ...(created.length && { created_node_indexes: created }),
      };
    }),
    edges: listEdges(project.id).flatMap(({ source_node_id, target_node_id, source_handle, target_handle }) => {
      const source_node_index = indexes.get(source_node_id);
      const target_node_index = indexes.get(target_node_id);
      // Compared with undefined, because 0 is a valid place.
      if (source_node_index === undefined || target_node_index === undefined) return [];
      return { source_node_index, target_node_index, source_handle, target_handle };
    }),
  };
}

/** Ids that name no project are skipped. */
export function exportProjects(ids: string[], appVersion: string): CanvasExportFile {
  return {
    schemaVersion: CANVAS_EXPORT_SCHEMA_VERSION,
    exportedAt: new Date().toISOString(),
    exportedFrom: `trellisk ${appVersion}`,
    projects: ids.flatMap((id) => getProject(id) ?? []).map(toEntry),
  };
}
