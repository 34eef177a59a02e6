/*
 * Stores canvas projects as rows of `canvas_projects` and lists them by their last change. One
 * list of columns drives both the insert and the update, and both read the row back for their
 * answer. Writes to what belongs to a project run through `touchProject`, which keeps the order of
 * the list in step with them.
 */
import { randomUUID } from 'node:crypto';
import type { CanvasProject, CanvasProjectInput } from '#common/records/canvas';
import { getDatabase } from '#main/core/store/database';

/**
 * These names go straight into the SQL as columns and as parameters, so each must be a column of
 * the table and none may come from input.
 */
const FIELDS = [
  'title',
  'text_provider_id',
  'text_model_id',
  'image_provider_id',
  'image_model_id',
  'vision_provider_id',
  'vision_model_id',
  'concurrency',
  'system_prompt',
  'layout_direction',
] as const;

/**
 * Anything but 'TB' gives 'LR', including an empty or missing value.
 */
function normalizeLayoutDirection(value: unknown) {
  return value === 'TB' ? 'TB' : 'LR';
}

export function listProjects(): CanvasProject[] {
  return getDatabase()
    .prepare<[], CanvasProject>('SELECT * FROM canvas_projects ORDER BY updated_at DESC, rowid DESC')
    .all();
}

export function getProject(id: string): CanvasProject | null {
  return getDatabase().prepare<[string], CanvasProject>('SELECT * FROM canvas_projects WHERE id = ?').get(id) ?? null;
}

/**
 * Empty values take the defaults: the later keys of the `run` object override the general '' for
 * title, concurrency and direction, so a concurrency of 0 is stored as 1.
 */
export function createProject(data: CanvasProjectInput = {}): CanvasProject {
  const id = randomUUID();
  getDatabase()
    .prepare(
      `INSERT INTO canvas_projects (id, created_at, updated_at, ${FIELDS.join(', ')})
       VALUES (@id, @now, @now, ${FIELDS.map((field) => `@${field}`).join(', ')})`,
    )
    .run({
      ...Object.fromEntries(FIELDS.map((field) => [field, data[field] || ''])),
      id,
      now: new Date().toISOString(),
      title: data.title || 'New Canvas',
      concurrency: data.concurrency || 1,
      layout_direction: normalizeLayoutDirection(data.layout_direction),
    });
  return getProject(id) as CanvasProject;
}

/** Sets the fields that `data` holds, empty ones too. */
export function updateProject(id: string, data: CanvasProjectInput): CanvasProject | null {
  // A field that is absent is bound as null, and `coalesce` then keeps the column, while '' and 0
  // are written. The direction must stay null when absent, or normalizing would reset it to 'LR'.
  getDatabase()
    .prepare(
      `UPDATE canvas_projects SET updated_at = @now, ${FIELDS.map((field) => `${field} = coalesce(@${field}, ${field})`).join(', ')}
       WHERE id = @id`,
    )
    .run({
      ...Object.fromEntries(FIELDS.map((field) => [field, data[field]])),
      id,
      now: new Date().toISOString(),
      layout_direction: data.layout_direction === undefined ? null : normalizeLayoutDirection(data.layout_direction),
    });
  // Null for an unknown id, as the update then matched no row.
  return getProject(id);
}

/** Runs a write and moves its project to the top of the list, in one commit. */
export function touchProject<Result>(projectId: string, write: () => Result): Result {
  // `write` must be synchronous, as the commit does not wait for a promise. If it throws, neither
  // its changes nor the new time remain.
  const database = getDatabase();
  return database.transaction(() => {
    const result = write();
    database.prepare('UPDATE canvas_projects SET updated_at = ? WHERE id = ?').run(new Date().toISOString(), projectId);
    return result;
  })();
}

/** Its nodes, edges and characters go with it. */
export function deleteProjectRows(id: string): boolean {
  const database = getDatabase();
  return database.transaction(() => {
    database.prepare('DELETE FROM canvas_characters WHERE project_id = ?').run(id);
    // Tells whether the project existed. Only rows are removed here, not the project's folder.
    return database.prepare('DELETE FROM canvas_projects WHERE id = ?').run(id).changes > 0;
  })();
}
