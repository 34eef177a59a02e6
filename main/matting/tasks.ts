// One row for each run. Files and gallery items do not go with it.
import { INTERRUPTED } from '#common/errors';
import type { MattingSegmentInput, MattingSegmentResult, MattingTask } from '#common/records/matting';
import { askedForSince } from '#main/core/lastingTasks';
import { toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';

const KEPT_ERROR = 1000;

export function listTasks(limit?: number | null, offset?: number | null): MattingTask[] {
  return getDatabase()
    .prepare<[number, number], MattingTask>(
      'SELECT * FROM matting_tasks ORDER BY created_at DESC, rowid DESC LIMIT ? OFFSET ?',
    )
    .all(limit ?? 50, offset ?? 0);
}

export function getTask(id: string): MattingTask | null {
  return getDatabase().prepare<[string], MattingTask>('SELECT * FROM matting_tasks WHERE id = ?').get(id) ?? null;
}

export function deleteTask(id: string): boolean {
  return getDatabase().prepare('DELETE FROM matting_tasks WHERE id = ?').run(id).changes > 0;
}

export function recordStart(id: string, input: MattingSegmentInput): void {
  const { source, providerId, localPath, canvasProjectId, canvasNodeId } = input;
  getDatabase()
    .prepare(
      `INSERT INTO matting_tasks (id, source, provider_id, source_image_path, status, canvas_project_id,
         canvas_node_id, created_at)
       VALUES (?, ?, ?, ?, 'processing', ?, ?, ?)`,
    )
    .run(id, source, providerId ?? '', localPath, canvasProjectId ?? '', canvasNodeId ?? '', new Date().toISOString());
}

interface OpenTask extends MattingTask {
  /** By which the cloud knows the task; empty once it has brought the picture or told the end */
  open_task_id: string;
}

/** From now on a later start can bring the result. */
export function recordCloudTask(id: string, cloudTaskId: string, accountId: number): void {
  getDatabase()
    .prepare('UPDATE matting_tasks SET open_task_id = ?, account_id = ? WHERE id = ?')
    .run(cloudTaskId, accountId, id);
}

/** What this account has paid for and has not got */
export function listOpenTasks(accountId: number): OpenTask[] {
  return getDatabase()
    .prepare<[number, string], OpenTask>(
      "SELECT * FROM matting_tasks WHERE open_task_id <> '' AND account_id = ? AND created_at > ?",
    )
    .all(accountId, askedForSince());
}

export function recordEnd(outcome: MattingSegmentResult, staysOpen: boolean): void {
  const { taskId, status, error = '', resultPath = '', resultUrl = '', requestId = '', elapsedMs = 0 } = outcome;
  getDatabase()
    .prepare(
      `UPDATE matting_tasks SET status = ?, error = ?, result_path = ?, result_url = ?, aliyun_request_id = ?,
         elapsed_ms = ?, open_task_id = iif(?, open_task_id, '')
       WHERE id = ?`,
    )
    .run(status, error.slice(0, KEPT_ERROR), resultPath, resultUrl, requestId, elapsedMs, toFlag(staysOpen), taskId);
}

/** At the start: no run outlives the application. The start goes on whatever happens here. */
export function endInterruptedTasks(): void {
  try {
    getDatabase()
      .prepare("UPDATE matting_tasks SET status = 'failed', error = ? WHERE status = 'processing'")
      .run(INTERRUPTED);
  } catch (error) {
    console.error('[Matting] Failed to end interrupted tasks:', error);
  }
}
