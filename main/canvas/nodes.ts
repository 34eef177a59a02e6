import { randomUUID } from 'node:crypto';
import { getIdleResults } from '#common/canvasNodeTypes';
import { listOf, parseRecord } from '#common/loose';
import type { CanvasNode, CanvasNodeInput, CanvasNodeUpdate, NodeData, NodePosition } from '#common/records/canvas';
import { getDatabase } from '#main/core/store/database';
import { releaseFiles } from './neededFiles';
import { touchProject } from './projects';

type StoredNode = Omit<CanvasNode, 'data'> & { data: string };

function toNode(row: StoredNode): CanvasNode {
  return { ...row, data: parseRecord(row.data) ?? {} }; // damaged data must not close the whole canvas
}

export function listNodes(projectId: string): CanvasNode[] {
  return getDatabase()
    .prepare<[string], StoredNode>('SELECT * FROM canvas_nodes WHERE project_id = ? ORDER BY created_at, rowid')
    .all(projectId)
    .map(toNode);
}

export function getNode(id: string): CanvasNode | null {
  const row = getDatabase().prepare<[string], StoredNode>('SELECT * FROM canvas_nodes WHERE id = ?').get(id);
  return row ? toNode(row) : null;
}

/** The bare row, for those who write many in a transaction of their own. Answers its id. */
export function insertNode(projectId: string, node: CanvasNodeInput): string {
  const id = randomUUID();
  getDatabase()
    .prepare(
      `INSERT INTO canvas_nodes (id, project_id, type, position_x, position_y, width, height, data, created_at)
       VALUES (@id, @projectId, @type, @x, @y, @width, @height, @data, @now)`,
    )
    .run({
      id,
      projectId,
      type: node.type,
      x: node.position_x,
      y: node.position_y,
      width: node.width || 240,
      height: node.height || 0,
      data: JSON.stringify(node.data ?? {}),
      now: new Date().toISOString(),
    });
  return id;
}

export function createNode(projectId: string, node: CanvasNodeInput): CanvasNode {
  return getNode(touchProject(projectId, () => insertNode(projectId, node))) as CanvasNode;
}

/** `data` replaces what the node held, whole. */
export function updateNode(id: string, changes: CanvasNodeUpdate): CanvasNode | null {
  const node = getNode(id);
  const { position_x, position_y, width, height, data } = changes;
  const values = [position_x, position_y, width, height, data && JSON.stringify(data)];
  if (!node || values.every((value) => value === undefined)) return node;
  const update = getDatabase().prepare(
    `UPDATE canvas_nodes SET position_x = coalesce(?, position_x), position_y = coalesce(?, position_y),
       width = coalesce(?, width), height = coalesce(?, height), data = coalesce(?, data)
     WHERE id = ?`,
  );
  touchProject(node.project_id, () => update.run(...values, id));
  if (data) releaseFiles(node.project_id, node.data, data);
  return getNode(id);
}

/**
 * The copy of a plan that was laid out stays so: a run would lay it out again over its cards, and pay for each picture
 * twice. `created` names the cards of the original, and `copies` tells the copy of each.
 */
export function keepLaidOut(id: string, created: unknown, copies: Map<unknown, string>): void {
  const created_node_ids = listOf(created).flatMap((original) => copies.get(original) ?? []);
  if (created_node_ids.length) updateNode(id, { data: { ...getNode(id)?.data, created_node_ids } });
}

/** So that the card follows its video although the page that ordered it has gone. Answers whether there is a card. */
export function noteVideoTask(id: string, cloud_task_id: string): boolean {
  const node = getNode(id);
  if (!node) return false;
  const ordered: NodeData = { ...getIdleResults(node.type), status: 'running', progress: 1, cloud_task_id };
  updateNode(id, { data: { ...node.data, ...ordered } });
  return true;
}

/** What the card had given up is being fetched after all: the page that opens it waits for that. */
export function awaitOrderAgain(id: string, orderId: string): void {
  const { data } = getNode(id) ?? {};
  if (data?.order_id !== orderId || data.status !== 'error') return;
  updateNode(id, { data: { ...data, status: 'running', error: '' } });
}

/** Moving is no change of the project: it keeps its place in the list. */
export function updateNodePositions(updates: NodePosition[]): void {
  const database = getDatabase();
  const move = database.prepare('UPDATE canvas_nodes SET position_x = ?, position_y = ? WHERE id = ?');
  database.transaction(() => {
    for (const { id, position_x, position_y } of updates) move.run(position_x, position_y, id);
  })();
}

export function saveProjectState(projectId: string, nodes: (NodePosition & { data: NodeData })[]): void {
  const save = getDatabase().prepare(
    'UPDATE canvas_nodes SET position_x = ?, position_y = ?, data = ? WHERE id = ? AND project_id = ?',
  );
  const before = listNodes(projectId);
  touchProject(projectId, () => {
    for (const node of nodes) save.run(node.position_x, node.position_y, JSON.stringify(node.data), node.id, projectId);
  });
  for (const { id, data } of before) releaseFiles(projectId, data, getNode(id)?.data);
}

/** The edges that start or end at it go with it. */
export function deleteNodeRow({ id, project_id }: CanvasNode): void {
  touchProject(project_id, () => getDatabase().prepare('DELETE FROM canvas_nodes WHERE id = ?').run(id));
}
