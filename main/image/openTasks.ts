// The pictures that their services make as tasks, and that have not come yet: what a later start needs to bring them.
import type { ListedGeneration } from '#common/records/imageGeneration';
import { askedForSince } from '#main/core/lastingTasks';
import { getDatabase } from '#main/core/store/database';

export interface OpenTask {
  /** The picture's `genId` */
  generation_id: string;
  /** The service's own id for its work on that picture */
  task_id: string;
  /** Whoever has paid for it in the cloud; 0 for the user's own services */
  account_id: number;
  canvas_project_id: string;
  canvas_node_id: string;
  /** In which an agent has promised it */
  conversation_id: string;
}

/** With what the picture's record tells of its order */
export type OrderedTask = OpenTask &
  Pick<
    ListedGeneration,
    'session_id' | 'prompt' | 'model_provider_id' | 'model_id' | 'size' | 'quality' | 'created_at'
  >;

export function insertTask(task: OpenTask): void {
  getDatabase()
    .prepare(
      `INSERT INTO image_tasks
         (generation_id, task_id, account_id, canvas_project_id, canvas_node_id, conversation_id)
       VALUES (@generation_id, @task_id, @account_id, @canvas_project_id, @canvas_node_id, @conversation_id)`,
    )
    .run(task);
}

export function deleteTask(genId: string): void {
  getDatabase().prepare('DELETE FROM image_tasks WHERE generation_id = ?').run(genId);
}

export function listTasksOf(accountId: number): OrderedTask[] {
  return getDatabase()
    .prepare<[number, string], OrderedTask>(
      `SELECT image_tasks.*, session_id, prompt, model_provider_id, model_id, size, quality, created_at
       FROM image_tasks JOIN image_generations ON id = generation_id WHERE account_id = ? AND created_at > ?`,
    )
    .all(accountId, askedForSince());
}
