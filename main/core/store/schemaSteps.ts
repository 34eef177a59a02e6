// Brings a file of any earlier version up to date. No version is stored: each step looks whether it has work to do.
import type { Database } from 'better-sqlite3';
import { INTERRUPTED } from '#common/errors';

/**
 * One change to the file, run at every opening, on new files as on old ones. It must therefore do
 * nothing when its work is already done.
 */
type Step = (database: Database) => void;

/**
 * SQLite adds a `NOT NULL` column to a table only with a default that is not null, and the rows
 * already there read as that default. These definitions also serve within the `CREATE TABLE` texts
 * below.
 */
const TEXT = "TEXT NOT NULL DEFAULT ''";
const LIST = "TEXT NOT NULL DEFAULT '[]'";
/**
 * Serves flags as well as numbers: 0 is also the "no" of `toFlag`.
 */
const COUNT = 'INTEGER NOT NULL DEFAULT 0';

/** Adds columns at the end of a table: each that is missing, since an earlier start may have broken off between two. */
function addColumns(table: string, columns: Record<string, string>): Step {
  // `STEPS` is built when the module loads and no database is at hand, so the work waits in this
  // function. The columns are looked up only when the step runs, after all earlier steps.
  return (database) => {
    const present = (database.pragma(`table_info(${table})`) as { name: string }[]).map(({ name }) => name);
    for (const [name, definition] of Object.entries(columns)) {
      // Names cannot be bound as parameters, so table, name and definition become part of the SQL
      // and must be constants of the code. With `vision_provider_id` present and `vision_model_id`
      // missing, only the second is added. A table that does not exist shows no columns, and then
      // this statement fails and the opening with it.
      if (!present.includes(name)) database.exec(`ALTER TABLE ${table} ADD COLUMN ${name} ${definition}`);
    }
  };
}

/**
 * The SQL must bear repetition by itself, through `IF NOT EXISTS` or a condition that no longer
 * matches after the first time. It may hold several statements; no transaction joins them, so the
 * earlier ones stay if a later one fails.
 */
function run(sql: string): Step {
  return (database) => {
    database.exec(sql);
  };
}

/**
 * Only the id decides: a category that is there keeps its name, description and place even if the
 * values here differ, and one that was deleted comes back at the next opening.
 */
function addGalleryCategory(id: string, name: string, description: string, sortOrder: number): Step {
  return (database) => {
    database
      .prepare(
        `INSERT INTO gallery_categories (id, name, description, is_system, sort_order, created_at)
         SELECT @id, @name, @description, 1, @sortOrder, @now
         WHERE NOT EXISTS (SELECT 1 FROM gallery_categories WHERE id = @id)`,
      )
      .run({ id, name, description, sortOrder, now: new Date().toISOString() });
  };
}

/**
 * Copies the chunks of a file that had no full-text index. The index table must exist by now; no
 * step makes it. The copy is a single statement, so a start that breaks off leaves the index empty
 * and the next one copies again.
 */
function fillEmptyFullText(database: Database): void {
  // A single row is enough to skip the copy, which would otherwise enter every chunk a second time
  // at each start.
  if (database.prepare('SELECT 1 FROM vector_chunks_fts LIMIT 1').get()) return;
  database.exec(`INSERT INTO vector_chunks_fts (chunk_id, knowledge_base_id, content)
                 SELECT id, knowledge_base_id, content FROM vector_chunks`);
}

/**
 * The order counts: a step may use only columns that `schema.sql` or an earlier step provides. The
 * index over `is_deleted` follows the step that adds this column, and the last update follows
 * those for `account_id` and `open_task_id`. In that update `AND` binds before `OR`: a row of
 * account 3 that is processing gets its id, a failed one only if its error is the text of
 * `INTERRUPTED`, and one with account 0, the default, gets none. That text stands between single
 * quotes, so it must contain none.
 */
const STEPS: Step[] = [
  addColumns('model_providers', { custom_params: LIST }),
  addColumns('model_providers', { request_override_patch: "TEXT NOT NULL DEFAULT '{}'" }),
  addColumns('bots', { kb_only: COUNT }),
  addColumns('kb_categories', { watch_paths: LIST }),
  addColumns('bots', { prompt_skill_dirs: LIST }),
  addColumns('bots', { tool_approval: "TEXT NOT NULL DEFAULT 'destructive'" }),
  addColumns('bots', { enable_image_gen: COUNT }),
  addColumns('messages', { tool_call_id: TEXT }),
  addColumns('canvas_projects', {
    text_provider_id: TEXT,
    text_model_id: TEXT,
    image_provider_id: TEXT,
    image_model_id: TEXT,
  }),
  addColumns('canvas_projects', { concurrency: 'INTEGER NOT NULL DEFAULT 1' }),
  addColumns('canvas_projects', { system_prompt: TEXT }),
  addColumns('canvas_projects', { layout_direction: "TEXT NOT NULL DEFAULT 'LR'" }),
  addColumns('canvas_projects', { vision_provider_id: TEXT, vision_model_id: TEXT }),
  addColumns('vector_chunks', { embedding_model: TEXT }),
  addColumns('vector_chunks', { embedding_dim: COUNT }),
  addColumns('vector_chunks', { embedding_source: TEXT }),
  addColumns('skills', { is_builtin: COUNT }),
  addColumns('image_generations', { raw_request: TEXT }),
  addColumns('video_generations', { is_deleted: COUNT }),
  addColumns('video_generations', { deleted_at: TEXT }),
  addColumns('video_generations', { canvas_project_id: TEXT }),
  addColumns('video_generations', { canvas_node_id: TEXT }),
  run(`CREATE INDEX IF NOT EXISTS idx_video_generations_deleted ON video_generations(is_deleted, created_at DESC);
       CREATE INDEX IF NOT EXISTS idx_video_generations_canvas ON video_generations(canvas_project_id, canvas_node_id)`),
  run(`CREATE TABLE IF NOT EXISTS canvas_characters (
         id TEXT PRIMARY KEY, project_id ${TEXT}, name ${TEXT}, description ${TEXT}, ref_image_path ${TEXT},
         created_at TEXT NOT NULL DEFAULT (datetime('now')));
       CREATE INDEX IF NOT EXISTS idx_canvas_characters_project ON canvas_characters(project_id)`),
  addColumns('conversations', { active_model_provider_id: TEXT }),
  addColumns('conversations', { active_model_id: TEXT }),
  addColumns('conversations', { active_image_provider_id: TEXT }),
  addColumns('conversations', { active_image_model_id: TEXT }),
  fillEmptyFullText,
  addGalleryCategory('__sys_creation__', '创作', 'AI 生图 / 批量生图 / 画布产图自动归档', -1000),
  addGalleryCategory('__sys_matting__', '我的抠图', 'AI 抠图 / 画布抠图节点自动归档（透明 PNG）', -999),
  addColumns('creative_templates', { requires_ref_image: COUNT }),
  addColumns('creative_templates', { cloud_template_id: COUNT }),
  addColumns('creative_templates', { submission_status: TEXT }),
  addColumns('creative_templates', { submission_reject_reason: TEXT }),
  addColumns('creative_templates', { submission_reviewed_at: TEXT }),
  addColumns('creative_templates', { submission_published_at: TEXT }),
  addColumns('creative_templates', { submission_synced_at: TEXT }),
  addColumns('conversations', { title_by_user: COUNT }),
  // Ascending, so that rows of the same time follow in the order of their insertion without a sort.
  run(`CREATE INDEX IF NOT EXISTS idx_messages_conversation_created ON messages(conversation_id, created_at);
       CREATE INDEX IF NOT EXISTS idx_gallery_items_category_created ON gallery_items(category_id, created_at);
       CREATE INDEX IF NOT EXISTS idx_gallery_items_created ON gallery_items(created_at)`),
  run('CREATE INDEX IF NOT EXISTS idx_image_generations_listed ON image_generations(status, created_at)'),
  // Every start looks for these, and reads no row for it.
  run(`CREATE INDEX IF NOT EXISTS idx_image_generations_inline
         ON image_generations(id) WHERE substr(result_url, 1, 5) = 'data:'`),
  // The file as the last run found it; null while no run has looked.
  addColumns('knowledge_bases', { file_mtime: 'REAL', file_size: 'INTEGER' }),
  // Statistics read these alone: the chunks' rows are as long as their vectors.
  run(`CREATE INDEX IF NOT EXISTS idx_vector_chunks_tokens ON vector_chunks(knowledge_base_id, token_count);
       CREATE INDEX IF NOT EXISTS idx_vector_chunks_embedded
         ON vector_chunks(knowledge_base_id, embedding_model, embedding_dim, embedding_source) WHERE embedding IS NOT NULL;
       CREATE INDEX IF NOT EXISTS idx_knowledge_bases_category_created ON knowledge_bases(category_id, created_at)`),
  addColumns('messages', { call_thoughts: TEXT }),
  addColumns('messages', { unfinished: TEXT }),
  run(`CREATE TABLE IF NOT EXISTS image_tasks (
         generation_id TEXT PRIMARY KEY REFERENCES image_generations(id) ON DELETE CASCADE, task_id ${TEXT},
         account_id ${COUNT}, canvas_project_id ${TEXT}, canvas_node_id ${TEXT}, conversation_id ${TEXT})`),
  addColumns('matting_tasks', { account_id: COUNT }),
  addColumns('matting_tasks', { open_task_id: 'TEXT' }),
  // Null where a version without this column wrote the row. What it left open had the cloud's id in another one.
  run(`UPDATE matting_tasks SET open_task_id = aliyun_request_id
       WHERE open_task_id IS NULL AND account_id > 0
         AND (status = 'processing' OR status = 'failed' AND error = '${INTERRUPTED}')`),
];

/**
 * `getDatabase` calls this after `schema.sql` and before the seeders. No transaction spans the
 * steps: if one throws, the earlier ones remain done, the opening fails, and the next call starts
 * again from the first step.
 */
export function runMigrations(database: Database): void {
  for (const step of STEPS) step(database);
}
