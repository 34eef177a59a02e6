import { randomUUID } from 'node:crypto';
import type { CanvasEdge, CanvasEdgeInput } from '#common/records/canvas';
import { getDatabase } from '#main/core/store/database';
import { touchProject } from './projects';

/** The order is data: joined texts and references follow it, also where many edges came in one millisecond. */
export function listEdges(projectId: string): CanvasEdge[] {
  return getDatabase()
    .prepare<[string], CanvasEdge>('SELECT * FROM canvas_edges WHERE project_id = ? ORDER BY created_at, rowid')
    .all(projectId);
}

/** The bare row, for those who write many in a transaction of their own */
export function insertEdge(projectId: string, ends: CanvasEdgeInput): CanvasEdge {
  const { source_node_id, source_handle, target_node_id, target_handle } = ends;
  const edge = {
    id: randomUUID(),
    project_id: projectId,
    source_node_id,
    source_handle,
    target_node_id,
    target_handle,
    created_at: new Date().toISOString(),
  };
  getDatabase()
    .prepare(
      `INSERT INTO canvas_edges (id, project_id, source_node_id, source_handle, target_node_id, target_handle, created_at)
       VALUES (@id, @project_id, @source_node_id, @source_handle, @target_node_id, @target_handle, @created_at)`,
    )
    .run(edge);
  return edge;
}

/** Takes any handles, twice the same and loops too: what may be connected is the editor's rule. */
export function createEdge(projectId: string, ends: CanvasEdgeInput): CanvasEdge {
  return touchProject(projectId, () => insertEdge(projectId, ends));
}

export function deleteEdge(id: string): boolean {
  const database = getDatabase();
  const projectId = database
    .prepare<[string], string>('SELECT project_id FROM canvas_edges WHERE id = ?')
    .pluck()
    .get(id);
  if (!projectId) return false;
  touchProject(projectId, () => database.prepare('DELETE FROM canvas_edges WHERE id = ?').run(id));
  return true;
}
