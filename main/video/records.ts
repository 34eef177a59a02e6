// The table of video records. No row is ever removed: a deleted one keeps its task from coming back.

import { existsSync } from 'node:fs';
import { UNFINISHED_STATES } from '#common/cloud/video';
import { listOf, numberOf } from '#common/loose';
import type { VideoGeneration } from '#common/records/videoGeneration';
import { parseColumn } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { currentDownloadStatus, MAX_ATTEMPTS } from './downloadState';

type Row = Record<string, unknown>;

/**
 * These lists decide both what parseRow reads and what writeGeneration stores, and their names go
 * straight into SQL, so each must be a column of the table and a field of VideoGeneration. The
 * flag is_deleted is left out of them: a task that is reported again after its deletion is written
 * over its old row without the flag being cleared.
 */
const TEXTS = [
  ...['id', 'cloud_task_id', 'task_id', 'provider_protocol', 'model_id', 'model_name', 'sku_key', 'sku_title'],
  ...['mode', 'resolution', 'aspect_ratio', 'quality', 'prompt', 'negative_prompt', 'status', 'error'],
  ...['remote_url', 'storage_url', 'cover_url', 'local_path', 'mime_type', 'download_status', 'download_error'],
  ...['remote_expires_at', 'created_at', 'completed_at', 'downloaded_at', 'deleted_at', 'updated_at'],
  ...['canvas_project_id', 'canvas_node_id'],
];
const NUMBERS = ['duration_seconds', 'progress', 'estimated_credits', 'credits_used', 'file_size', 'download_attempts'];
const LISTS = ['reference_assets', 'reference_image_urls', 'reference_video_urls'];
const COLUMNS = [...TEXTS, ...NUMBERS, ...LISTS];

/** A list, or the JSON text of one; anything else is an empty list. */
export function toList(value: unknown): unknown[] {
  return listOf(typeof value === 'string' ? parseColumn<unknown>(value, []) : value);
}

/**
 * An empty path means that nothing was saved, and is answered without a look at the disk.
 */
export function isSavedAt(localPath: string): boolean {
  return localPath !== '' && existsSync(getAbsolutePath(localPath));
}

/** An empty row gives the record that a new task starts from. */
export function parseRow(row: Row): VideoGeneration {
  // A missing or null text becomes '', so later code and the SQL below compare with '' and not
  // with null.
  const record = Object.fromEntries([
    ...TEXTS.map((column) => [column, String(row[column] ?? '')]),
    ...NUMBERS.map((column) => [column, numberOf(row[column])]),
    ...LISTS.map((column) => [column, toList(row[column])]),
  ]) as VideoGeneration;
  record.is_deleted = Number(row.is_deleted) === 1;
  record.local_exists = isSavedAt(record.local_path);
  // Worked out last, from a record whose other fields are all filled in. The state handed out can
  // therefore differ from the stored one.
  record.download_status = currentDownloadStatus(record);
  return record;
}

/** `clauses` are ours; whatever comes from elsewhere is among the `values`. */
function select(clauses: string, values: Row): VideoGeneration[] {
  // The clauses end the statement, so they may carry ORDER BY and LIMIT as well as conditions.
  return getDatabase()
    .prepare<[Row], Row>(`SELECT * FROM video_generations WHERE ${clauses}`)
    .all(values)
    .map(parseRow);
}

/** Also finds a deleted record. */
export function findGeneration(id: string): VideoGeneration | undefined {
  return select('id = :id OR cloud_task_id = :id LIMIT 1', { id })[0];
}

/**
 * Null stands for an unknown id and for a deleted record alike. A save that is under way relies on
 * this to notice that its record was deleted meanwhile.
 */
export function getGeneration(id: string): VideoGeneration | null {
  const record = findGeneration(id);
  return record && !record.is_deleted ? record : null;
}

/**
 * Inserts the record, or overwrites all listed columns of the row with the same id. The fields
 * is_deleted and local_exists have no placeholder, so they are not stored.
 */
export function writeGeneration(record: VideoGeneration): void {
  const row: Row = { ...record };
  for (const column of LISTS) row[column] = JSON.stringify(row[column]);
  // An array in a template string is joined by commas, which is the form SQL wants: id and mode
  // would give "id,mode" and ":id,:mode".
  getDatabase()
    .prepare(
      `INSERT INTO video_generations (${COLUMNS}) VALUES (${COLUMNS.map((column) => `:${column}`)})
       ON CONFLICT (id) DO UPDATE SET ${COLUMNS.map((column) => `${column} = excluded.${column}`)}`,
    )
    .run(row);
}

export type DownloadChange = Partial<
  Pick<
    VideoGeneration,
    `download_${'status' | 'error' | 'attempts'}` | 'downloaded_at' | 'local_path' | 'file_size' | 'mime_type'
  >
>;

/**
 * Changes just the fields that are given; the others keep their values. The keys of `change`
 * become part of the SQL, so they must be column names, as the type demands. With only a
 * download_status, the assignments read "download_status = :download_status,updated_at =
 * :updated_at".
 */
export function updateDownload(id: string, change: DownloadChange): void {
  const values = { ...change, updated_at: new Date().toISOString() };
  const assignments = Object.keys(values).map((column) => `${column} = :${column}`);
  getDatabase()
    .prepare(`UPDATE video_generations SET ${assignments} WHERE id = :id`)
    .run({ ...values, id });
}

/**
 * Takes the record's own id, not that of the cloud. The row stays, so selectDeletedIds can still
 * tell that the task was deleted.
 */
export function markDeleted(id: string): void {
  getDatabase()
    .prepare(
      `UPDATE video_generations SET is_deleted = 1, deleted_at = :now, download_status = 'skipped', updated_at = :now
       WHERE id = :id`,
    )
    .run({ id, now: new Date().toISOString() });
}

/** An empty text of the filter fits every record. */
export function selectPage(
  filter: { search: string; status: string; downloadStatus: string },
  limit: number,
  offset: number,
) {
  // Shared by the page and the count, so that `total` speaks of the same records as `items`. A
  // filter value of '' is in the list ('', status) whatever the status is; 'failed' is in it only
  // where the column says 'failed'.
  const matching = `is_deleted = 0
    AND (:search = '' OR prompt LIKE :pattern OR model_name LIKE :pattern OR sku_title LIKE :pattern)
    AND :status IN ('', status) AND :downloadStatus IN ('', download_status)`;
  // nullif turns an empty completed_at into NULL, so an unfinished task is placed by its creation
  // time. The rowid settles ties, without which a record could show up on two pages or on none.
  const order = "coalesce(nullif(completed_at, ''), created_at) DESC, created_at DESC, rowid DESC";
  const values = { ...filter, pattern: `%${filter.search}%`, limit, offset };
  const count = getDatabase().prepare<[Row], number>(`SELECT count(*) FROM video_generations WHERE ${matching}`);
  return {
    items: select(`${matching} ORDER BY ${order} LIMIT :limit OFFSET :offset`, values),
    total: count.pluck().get(values) ?? 0,
  };
}

/**
 * Gives the ids back as they were asked, whether each was the record's own or the cloud's. The ids
 * travel as one JSON parameter, so their number does not change the statement. The plus sign
 * before is_deleted keeps SQLite from choosing an index on that column, leaving the search to go
 * by the ids.
 */
export function selectDeletedIds(ids: string[]): string[] {
  return getDatabase()
    .prepare<[string], string>(
      `SELECT asked.value FROM json_each(?) AS asked WHERE EXISTS (
         SELECT 1 FROM video_generations AS record
         WHERE (record.id = asked.value OR record.cloud_task_id = asked.value) AND +record.is_deleted = 1)`,
    )
    .pluck()
    .all(JSON.stringify(ids));
}

export function selectUnfinishedIds(): string[] {
  return getDatabase()
    .prepare<[string], string>(
      'SELECT id FROM video_generations WHERE status IN (SELECT value FROM json_each(?)) AND is_deleted = 0',
    )
    .pluck()
    .all(JSON.stringify(UNFINISHED_STATES));
}

/** Finished videos that the cloud still has, though none of their saves has succeeded yet. */
export function selectFailedSaveIds(): string[] {
  // ISO times in UTC sort as text in the order of time. A record without a known expiry has '',
  // which is less than any time, and so is not selected.
  return getDatabase()
    .prepare<[string], string>(
      `SELECT id FROM video_generations
       WHERE status = 'completed' AND is_deleted = 0 AND download_status = 'failed' AND remote_expires_at > ?`,
    )
    .pluck()
    .all(new Date().toISOString());
}

/** By the stored state, and without a look at the files. */
export function selectInState(state: 'downloading' | 'downloaded') {
  return getDatabase()
    .prepare<[string], Pick<VideoGeneration, 'id' | 'local_path' | 'remote_expires_at'>>(
      'SELECT id, local_path, remote_expires_at FROM video_generations WHERE download_status = ? AND is_deleted = 0',
    )
    .all(state);
}

/** Marks the finished videos that were never saved and that the cloud no longer has. */
export function expireUnsaved(reason: string): void {
  // The test against '' is needed because an empty expiry would count as past in the comparison
  // after it. Leaving out those already 'expired' keeps updated_at from moving at each call, and a
  // running download is left to end by itself.
  getDatabase()
    .prepare(
      `UPDATE video_generations SET download_status = 'expired', download_error = :reason, updated_at = :now
       WHERE status = 'completed' AND is_deleted = 0 AND local_path = ''
         AND remote_expires_at <> '' AND remote_expires_at <= :now
         AND download_status NOT IN ('downloaded', 'downloading', 'expired')`,
    )
    .run({ reason, now: new Date().toISOString() });
}

/** The newest first, and those that were tried already last, in the order of their ids in `tried`. */
export function selectWaitingForSave(limit: number, tried: string[]): VideoGeneration[] {
  // The key in json_each is the place in `tried`, and an id that is not there gets -1 and so sorts
  // first. With tried = ['x', 'y'] and a limit of 2, an untried 'z' gets -1, x gets 0 and y gets
  // 1, so z and x are taken. Moving an id to the end of `tried` thus puts it behind the others.
  return select(
    `status = 'completed' AND is_deleted = 0 AND (remote_url <> '' OR storage_url <> '')
     AND download_status IN ('pending', 'failed') AND download_attempts < ${MAX_ATTEMPTS}
     AND (remote_expires_at = '' OR remote_expires_at > :now)
     ORDER BY coalesce((SELECT key FROM json_each(:tried) WHERE value = video_generations.id), -1),
       completed_at DESC, rowid DESC LIMIT :limit`,
    { limit, now: new Date().toISOString(), tried: JSON.stringify(tried) },
  );
}
