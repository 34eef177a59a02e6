// The documents of the knowledge base: one row for each file that is to be searchable.
import { randomUUID } from 'node:crypto';
import type { DocumentStatus, KnowledgeBase, KnowledgeBaseInput } from '#common/records/knowledge';
import { toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import type { NotedFile } from '#main/core/store/storedPaths';

const RECORD = 'id, category_id, name, file_path, file_type, chunk_count, status, created_at';
const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC';
const LISTED = 'id IN (SELECT value FROM json_each(?))';

/** A document with its file as the last run found it; null while no run has looked. */
export type WatchedDocument = KnowledgeBase & (NotedFile | { file_mtime: null; file_size: null });

/** Those of one category, or of all. */
export function listKnowledgeBases(categoryId?: string): KnowledgeBase[] {
  const ids = categoryId ? [categoryId] : [];
  return getDatabase()
    .prepare<string[], KnowledgeBase>(
      `SELECT ${RECORD} FROM knowledge_bases ${categoryId ? 'WHERE category_id = ?' : ''} ${NEWEST_FIRST}`,
    )
    .all(...ids);
}

export function listKnowledgeBasesPaged(categoryId: string, page: number, pageSize: number) {
  const database = getDatabase();
  const items = database
    .prepare<[string, number, number], KnowledgeBase>(
      `SELECT ${RECORD} FROM knowledge_bases WHERE category_id = ? ${NEWEST_FIRST} LIMIT ? OFFSET ?`,
    )
    .all(categoryId, pageSize, (page - 1) * pageSize);
  const count = database.prepare<[string], number>('SELECT COUNT(*) FROM knowledge_bases WHERE category_id = ?');
  return { items, total: count.pluck().get(categoryId) ?? 0 };
}

export function listWatchedDocuments(categoryId: string): WatchedDocument[] {
  return getDatabase()
    .prepare<[string], WatchedDocument>(`SELECT * FROM knowledge_bases WHERE category_id = ? AND file_path <> ''`)
    .all(categoryId);
}

/** What a search in these categories may look at. */
export function listReadyDocuments(categoryIds: string[]): Pick<KnowledgeBase, 'id' | 'name'>[] {
  return getDatabase()
    .prepare<[string], KnowledgeBase>(
      `SELECT id, name FROM knowledge_bases WHERE status = 'ready' AND category_id IN (SELECT value FROM json_each(?))`,
    )
    .all(JSON.stringify(categoryIds));
}

/** One category, or all. An id that a caller left undefined names none: what is listed may be deleted next. */
export type Scope = { categoryId?: string };

/** In the order in which they were added. */
export function listDocumentIds(where: Scope & { statuses?: DocumentStatus[] }): string[] {
  return getDatabase()
    .prepare<object, string>(
      `SELECT id FROM knowledge_bases WHERE (@ofAll OR category_id = @categoryId)
         AND (@statuses IS NULL OR status IN (SELECT value FROM json_each(@statuses))) ORDER BY rowid`,
    )
    .pluck()
    .all({
      ofAll: toFlag(!('categoryId' in where)),
      categoryId: where.categoryId,
      statuses: JSON.stringify(where.statuses),
    });
}

export function getKnowledgeBase(id: string): KnowledgeBase | null {
  const read = getDatabase().prepare<[string], KnowledgeBase>(`SELECT ${RECORD} FROM knowledge_bases WHERE id = ?`);
  return read.get(id) ?? null;
}

export function getWatchedDocument(id: string): WatchedDocument | undefined {
  return getDatabase().prepare<[string], WatchedDocument>('SELECT * FROM knowledge_bases WHERE id = ?').get(id);
}

export function createKnowledgeBase(data: KnowledgeBaseInput): KnowledgeBase {
  const [id = ''] = insertDocuments([data]);
  return getKnowledgeBase(id) as KnowledgeBase;
}

export function insertDocuments(documents: KnowledgeBaseInput[]): string[] {
  const database = getDatabase();
  const insert = database.prepare(
    'INSERT INTO knowledge_bases (id, category_id, name, file_path, file_type, created_at) VALUES (?, ?, ?, ?, ?, ?)',
  );
  const now = new Date().toISOString();
  return database.transaction(() =>
    documents.map(({ category_id, name, file_path, file_type }) => {
      const id = randomUUID();
      insert.run(id, category_id, name, file_path, file_type, now);
      return id;
    }),
  )();
}

export function markPending(ids: string[]): void {
  getDatabase()
    .prepare(`UPDATE knowledge_bases SET status = 'pending', chunk_count = 0 WHERE ${LISTED}`)
    .run(JSON.stringify(ids));
}

export function markProcessing(id: string): void {
  getDatabase().prepare("UPDATE knowledge_bases SET status = 'processing' WHERE id = ?").run(id);
}

/** Ends a run. A document that was reset or deleted meanwhile is left as it is. */
export function markProcessed(id: string, status: DocumentStatus, chunkCount?: number): void {
  getDatabase()
    .prepare(
      `UPDATE knowledge_bases SET status = ?, chunk_count = COALESCE(?, chunk_count)
       WHERE id = ? AND status <> 'pending'`,
    )
    .run(status, chunkCount, id);
}

export function noteFile(id: string, { mtimeMs, size }: { mtimeMs: number; size: number }): void {
  getDatabase().prepare('UPDATE knowledge_bases SET file_mtime = ?, file_size = ? WHERE id = ?').run(mtimeMs, size, id);
}

/** Answers how many went. One that still has chunks stays: the cascade would leave their full-text rows behind. */
export function deleteDocumentRows(ids: string[]): number {
  return getDatabase()
    .prepare(
      `DELETE FROM knowledge_bases WHERE ${LISTED}
         AND NOT EXISTS (SELECT 1 FROM vector_chunks WHERE knowledge_base_id = knowledge_bases.id)`,
    )
    .run(JSON.stringify(ids)).changes;
}
