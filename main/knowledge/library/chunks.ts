// The chunks of documents. Each has one row in the full-text table too, which no foreign key keeps in step.
import { randomUUID } from 'node:crypto';
import { setImmediate } from 'node:timers/promises';
import { oneAtATime } from '#common/queues';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import { forgetVectors } from '../search/vectorMemory';
import { embeddingToBuffer } from '../search/vectors';

const REMOVED_AT_ONCE = 150;
const READ_AT_ONCE = 5000;
const LISTED = '(SELECT value FROM json_each(?))';

export interface ChunkInput {
  /** Of one that is stored already, and gets no more than its vector */
  id?: string;
  index: number;
  content: string;
  tokenCount: number;
  /** Without one the chunk is found by its words only. */
  vector?: { embedding: Float32Array; model: string; source: string };
}

/** Stores all of them or none. */
export function insertChunks(documentId: string, chunks: ChunkInput[]): void {
  const database = getDatabase();
  const addChunk = database.prepare(
    `INSERT INTO vector_chunks (id, knowledge_base_id, chunk_index, content, token_count,
       embedding, embedding_model, embedding_dim, embedding_source) VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const addText = database.prepare(
    'INSERT INTO vector_chunks_fts (chunk_id, knowledge_base_id, content) VALUES (?, ?, ?)',
  );
  const addVector = database.prepare(
    `UPDATE vector_chunks SET token_count = ?, embedding = ?, embedding_model = ?, embedding_dim = ?,
       embedding_source = ? WHERE id = ?`,
  );
  database.transaction(() => {
    for (const { id: storedId, index, content, tokenCount, vector } of chunks) {
      const vectorColumns = vector
        ? [embeddingToBuffer(vector.embedding), vector.model, vector.embedding.length, vector.source]
        : [null, '', 0, ''];
      if (storedId) {
        if (vector) addVector.run(tokenCount, ...vectorColumns, storedId);
        continue;
      }
      const id = randomUUID();
      addChunk.run(id, documentId, index, content, tokenCount, ...vectorColumns);
      addText.run(id, documentId, content);
    }
  })();
  forgetVectors([documentId]);
}

/** Those without a vector, or all */
export function listChunks(documentId: string, { withVector = false } = {}): ChunkInput[] {
  return getDatabase()
    .prepare<[string, number], ChunkInput>(
      `SELECT id, chunk_index AS "index", content, token_count AS tokenCount FROM vector_chunks
       WHERE knowledge_base_id = ? AND (embedding IS NULL OR ?) ORDER BY chunk_index`,
    )
    .all(documentId, toFlag(withVector));
}

/** The text stays, and waits for new vectors. */
export function removeVectors(documentId: string): void {
  getDatabase()
    .prepare(
      `UPDATE vector_chunks SET embedding = NULL, embedding_model = '', embedding_dim = 0, embedding_source = ''
       WHERE knowledge_base_id = ? AND embedding IS NOT NULL`,
    )
    .run(documentId);
  forgetVectors([documentId]);
}

/**
 * A removal ends by taking every chunk that its documents have. A run waits for its own before it stores new chunks, and
 * so no earlier one is left that would take these.
 */
const inLine = oneAtATime();

/** Removes the chunks of documents that are not "ready", a piece at a time while others are served. */
export function removeChunks(documentIds: string[], findRows = () => findTextRows(documentIds)): Promise<void> {
  return inLine(async () => {
    const owners = await writeBehindGate(() => withChunks(documentIds));
    if (!owners.length) return; // looking for full-text rows reads their whole table
    const found = await findRows();
    const textRows = owners.flatMap((id) => found.get(id) ?? []);
    for await (const batch of inBatches(textRows, REMOVED_AT_ONCE)) await writeBehindGate(() => removeRows(batch));
    while (await writeBehindGate(() => removeChunksWithoutText(owners))) await setImmediate();
    forgetVectors(owners);
  });
}

/** For a run, which removes what its documents had one after the other: the full-text table is read once for all. */
export function createRemover(documentIds: string[]): (documentId: string) => Promise<void> {
  let found: ReturnType<typeof findTextRows> | undefined;
  return (id) => removeChunks([id], () => (found ??= findTextRows(documentIds)));
}

function withChunks(documentIds: string[]): string[] {
  return getDatabase()
    .prepare<[string], string>(
      'SELECT value FROM json_each(?) WHERE EXISTS (SELECT 1 FROM vector_chunks WHERE knowledge_base_id = value)',
    )
    .pluck()
    .all(JSON.stringify(documentIds));
}

type TextRow = [rowId: number, chunkId: string];

/** By document, which the full-text table has no index for. */
async function findTextRows(documentIds: string[]): Promise<Map<string, TextRow[]>> {
  const found = new Map(documentIds.map((id): [string, TextRow[]] => [id, []]));
  const listed = JSON.stringify(documentIds);
  const last = await writeBehindGate(getLastTextRow);
  for (let before = 0; before < last; before += READ_AT_ONCE) {
    const rows = await writeBehindGate(() => readTextRows(listed, before));
    for (const [rowId, chunkId, documentId] of rows) found.get(documentId)?.push([rowId, chunkId]);
    await setImmediate();
  }
  return found;
}

function getLastTextRow(): number {
  return getDatabase().prepare<[], number>('SELECT max(rowid) FROM vector_chunks_fts').pluck().get() ?? 0;
}

function readTextRows(listed: string, before: number) {
  return getDatabase()
    .prepare<[number, number, string], [...TextRow, documentId: string]>(
      // Every number is bound as a fraction, with which the whole table would be read.
      `SELECT rowid, chunk_id, knowledge_base_id FROM vector_chunks_fts
       WHERE rowid > CAST(? AS INTEGER) AND rowid <= CAST(? AS INTEGER) AND knowledge_base_id IN ${LISTED}`,
    )
    .raw()
    .all(before, before + READ_AT_ONCE, listed);
}

/** A move of the data may bring another store between two steps, and what is "ready" in it must stay whole. */
const NOT_READY = "NOT EXISTS (SELECT 1 FROM knowledge_bases d WHERE d.id = knowledge_base_id AND status = 'ready')";

/**
 * Both rows of a chunk go together, so that a crash leaves no text without its chunk. A row id may have passed to another
 * text since it was found, which only the chunk's id tells.
 */
function removeRows(rows: TextRow[]) {
  const database = getDatabase();
  const removeText = database.prepare(
    `DELETE FROM vector_chunks_fts WHERE rowid = ? AND chunk_id = ? AND ${NOT_READY}`,
  );
  const removeChunk = database.prepare('DELETE FROM vector_chunks WHERE id = ?');
  database.transaction(() => {
    for (const [rowId, chunkId] of rows) if (removeText.run(rowId, chunkId).changes) removeChunk.run(chunkId);
  })();
}

function removeChunksWithoutText(documentIds: string[]): number {
  return getDatabase()
    .prepare(
      `DELETE FROM vector_chunks WHERE rowid IN
         (SELECT rowid FROM vector_chunks WHERE knowledge_base_id IN ${LISTED} AND ${NOT_READY} LIMIT ?)`,
    )
    .run(JSON.stringify(documentIds), REMOVED_AT_ONCE).changes;
}
