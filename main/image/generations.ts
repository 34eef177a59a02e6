// The records of generated pictures. A row holds its reference pictures whole: every change writes them again, and
// lists choose their rows from an index before they read any.
import { INTERRUPTED } from '#common/errors';
import type { ImageGeneration, ImageGenerationPage, ListedGeneration } from '#common/records/imageGeneration';
import { parseColumn } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';

/**
 * A row as SQLite returns it: the references are still JSON text, which `toGeneration` parses.
 */
type StoredGeneration = ListedGeneration & { ref_images: string };
/**
 * Without the fields a new record does not bring: `insertGeneration` sets `created_at`, and the
 * others start with the defaults of their columns.
 */
type NewGeneration = Omit<ImageGeneration, 'created_at' | 'revised_prompt' | 'result_url' | 'error' | 'raw_request'>;

/**
 * The columns that may change after the insert. `updateGeneration` puts these names into its SQL,
 * so each must be the exact name of a column.
 */
const CHANGING = ['status', 'result_path', 'result_url', 'revised_prompt', 'error', 'raw_request'] as const;
/**
 * Every column a list needs; `ref_images` is left out because it can be large.
 */
const LISTED = `id, session_id, prompt, model_provider_id, model_id, size, quality, created_at, ${CHANGING.join(', ')}`;
/**
 * `rowid` decides between records of the same millisecond, so that pages neither repeat nor skip
 * one.
 */
const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC';

function toGeneration(row: StoredGeneration): ImageGeneration {
  return { ...row, ref_images: parseColumn(row.ref_images, []) };
}

export function insertGeneration(record: NewGeneration): void {
  const database = getDatabase();
  // One time serves both writes, so the session's `updated_at` equals the `created_at` of its
  // newest record.
  const row = { ...record, ref_images: JSON.stringify(record.ref_images), created_at: new Date().toISOString() };
  // Both writes succeed or neither does.
  database.transaction(() => {
    database
      .prepare(
        `INSERT INTO image_generations
           (id, session_id, prompt, ref_images, model_provider_id, model_id, size, quality, result_path, status, created_at)
         VALUES (@id, @session_id, @prompt, @ref_images, @model_provider_id, @model_id, @size, @quality, @result_path,
           @status, @created_at)`,
      )
      .run(row);
    database.prepare('UPDATE image_sessions SET updated_at = ? WHERE id = ?').run(row.created_at, row.session_id);
  })();
}

/** Writes the given fields and no others; a record that is gone stays so. */
export function updateGeneration(id: string, changes: Partial<Pick<ImageGeneration, (typeof CHANGING)[number]>>): void {
  const assignments = CHANGING.filter((name) => changes[name] !== undefined).map((name) => `${name} = @${name}`);
  getDatabase()
    .prepare(`UPDATE image_generations SET ${assignments.join(', ')} WHERE id = @id`)
    .run({ ...changes, id });
}

export function getGeneration(id: string): ImageGeneration | null {
  const row = getDatabase().prepare<[string], StoredGeneration>('SELECT * FROM image_generations WHERE id = ?').get(id);
  return row ? toGeneration(row) : null;
}

/**
 * For callers that can do without the references. A record that is gone gives `undefined` here,
 * but `null` from `getGeneration`.
 */
export function getListedGeneration(id: string): ListedGeneration | undefined {
  return getDatabase()
    .prepare<[string], ListedGeneration>(`SELECT ${LISTED} FROM image_generations WHERE id = ?`)
    .get(id);
}

/** Oldest first. */
export function listGenerations(sessionId: string): ImageGeneration[] {
  return readWhole('SELECT rowid FROM image_generations WHERE session_id = ?', sessionId);
}

/** The newest of all sessions, oldest first. */
export function listRecentGenerations(limit?: number): ImageGeneration[] {
  // The inner query picks the newest rows and the outer one turns them round: with a limit of 3,
  // days 1 to 5 come out as 3, 4, 5.
  return readWhole(`SELECT rowid FROM image_generations ${NEWEST_FIRST} LIMIT ?`, limit ?? 100);
}

/**
 * `rowNumbers` becomes part of the SQL and must be fixed text with exactly one `?`; values go in
 * through `parameter`. The inner query reads row numbers only, so whole rows are loaded just for
 * those chosen.
 */
function readWhole(rowNumbers: string, parameter: string | number): ImageGeneration[] {
  return getDatabase()
    .prepare<[string | number], StoredGeneration>(
      `SELECT * FROM image_generations WHERE rowid IN (${rowNumbers}) ORDER BY created_at, rowid`,
    )
    .all(parameter)
    .map(toGeneration);
}

/** One page of the finished pictures, newest first. Pages count from 1; the dates are ISO times in UTC. */
export function listAllGenerations(
  page: number,
  pageSize: number,
  search?: string,
  startDate?: string,
  endDate?: string,
): ImageGenerationPage {
  // An absent or empty filter is falsy and drops out, so its name never reaches the SQL. Dates are
  // compared as text, which matches their order in time only while they share the ISO form of
  // `created_at`.
  const conditions = [
    "status = 'done'",
    search && "prompt LIKE '%' || @search || '%'",
    startDate && 'created_at >= @startDate',
    endDate && 'created_at <= @endDate',
  ];
  const matching = `FROM image_generations WHERE ${conditions.filter(Boolean).join(' AND ')}`;
  // Page 3 with 2 to a page skips 4 rows. Both statements get the same values and use those they
  // name.
  const values = { search, startDate, endDate, pageSize, skipped: (page - 1) * pageSize };
  const database = getDatabase();
  const total = database.prepare<[object], number>(`SELECT count(*) ${matching}`).pluck().get(values) ?? 0;
  // The order stands twice: inside, it decides which rows make the page; outside, it sorts them,
  // since IN keeps no order.
  const items = database
    .prepare<[object], ListedGeneration>(
      `SELECT ${LISTED} FROM image_generations
       WHERE rowid IN (SELECT rowid ${matching} ${NEWEST_FIRST} LIMIT @pageSize OFFSET @skipped) ${NEWEST_FIRST}`,
    )
    .all(values);
  return { items, total };
}

export function listFailedIds(): string[] {
  return getDatabase().prepare<[], string>("SELECT id FROM image_generations WHERE status = 'error'").pluck().all();
}

export function countFailedGenerations(): number {
  const count = getDatabase().prepare<[], number>("SELECT count(*) FROM image_generations WHERE status = 'error'");
  return count.pluck().get() ?? 0;
}

/** Answers the `result_path` of each record that went. */
export function deleteGenerationRows(ids: string[]): string[] {
  // The ids travel as one JSON array, so a single statement and a single parameter serve any
  // number of them. Unknown or repeated ids do no harm, and a record without a file answers an
  // empty path.
  return getDatabase()
    .prepare<[string], string>(
      'DELETE FROM image_generations WHERE id IN (SELECT value FROM json_each(?)) RETURNING result_path',
    )
    .pluck()
    .all(JSON.stringify(ids));
}

/** At the start: no run outlives the application. The start goes on whatever happens here. */
export function cleanupStaleGenerations(): void {
  try {
    // Has to happen before a new run starts, because it marks every open record as interrupted,
    // whoever made it. Finished and failed records keep their status and error.
    const { changes } = getDatabase()
      .prepare("UPDATE image_generations SET status = 'error', error = ? WHERE status IN ('pending', 'generating')")
      .run(INTERRUPTED);
    if (changes) console.log(`[ImageGen] Cleaned up ${changes} stale pending/generating records on startup`);
  } catch (error) {
    console.error('[ImageGen] Failed to cleanup stale generations:', error);
  }
}
