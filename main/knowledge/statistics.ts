// What the store holds of vectors, and whether they still fit. Each statement reads one index and no chunk.
import type { EmbeddingMismatchReport, VectorCategoryStats } from '#common/records/knowledge';
import { getDatabase } from '#main/core/store/database';
import { type EmbeddingConfig, findEmbeddingConfig } from './embedding';

/**
 * One entry of the report's legacy list. The query below returns its rows in this shape, so they
 * go into the report as they are.
 */
type EmbeddingGroup = NonNullable<EmbeddingMismatchReport['legacy']>[number];

// Left to itself, SQLite takes the narrowest index and then looks into every row.
const EMBEDDED = 'vector_chunks INDEXED BY idx_vector_chunks_embedded WHERE embedding IS NOT NULL';

/**
 * An unknown id gives 0 for both, as COUNT(*) yields a row even where nothing matches.
 */
export function getChunkCountByKnowledgeBaseId(id: string): { total: number; embedded: number } {
  const count = (sql: string) => getDatabase().prepare<[string], number>(sql).pluck().get(id) ?? 0;
  return {
    total: count('SELECT COUNT(*) FROM vector_chunks WHERE knowledge_base_id = ?'),
    embedded: count(`SELECT COUNT(*) FROM ${EMBEDDED} AND knowledge_base_id = ?`),
  };
}

/** Those of the documents that have chunks without a vector */
export function listIncomplete(documentIds: string[]): string[] {
  // The ids travel as one JSON array, so any number of them needs a single parameter. Unknown ids
  // drop out, and the answer follows the rowid, not the order given. A document with chunk_count
  // 10 and 7 vectors is listed; one with chunk_count 0 never is.
  return getDatabase()
    .prepare<[string], string>(
      `SELECT id FROM knowledge_bases AS d WHERE id IN (SELECT value FROM json_each(?))
         AND chunk_count > (SELECT COUNT(*) FROM ${EMBEDDED} AND knowledge_base_id = d.id) ORDER BY rowid`,
    )
    .pluck()
    .all(JSON.stringify(documentIds));
}

/** Whether a document has only vectors that would be made now. */
export function hasCurrentVectors(id: string, { model, source }: EmbeddingConfig): boolean {
  // Looks for a single counterexample and stops there. A document without any vector has none, so
  // it counts as current too; listIncomplete is what tells such documents apart.
  const others = getDatabase().prepare<string[]>(
    `SELECT 1 FROM ${EMBEDDED} AND knowledge_base_id = ? AND (embedding_model <> ? OR embedding_source <> ?) LIMIT 1`,
  );
  return !others.get(id, model, source);
}

/**
 * The left join keeps categories without documents: COUNT(d.id) is 0 for them, where a plain
 * COUNT(*) would say 1. TOTAL gives 0 where SUM would give null. Chunks are counted in subqueries
 * for each document, since joining them would multiply the rows and with them the document counts.
 */
export function getVectorStatsForUI(): VectorCategoryStats[] {
  return getDatabase()
    .prepare<[], VectorCategoryStats>(
      `SELECT c.id AS category_id, c.name AS category_name, COUNT(d.id) AS total_docs,
         COUNT(*) FILTER (WHERE d.status = 'pending') AS pending_docs,
         COUNT(*) FILTER (WHERE d.status = 'ready') AS ready_docs,
         COUNT(*) FILTER (WHERE d.status = 'unvectorizable') AS unvectorizable_docs,
         COUNT(*) FILTER (WHERE d.status = 'error') AS error_docs,
         TOTAL(d.chunk_count) AS total_chunks,
         TOTAL((SELECT COUNT(*) FROM ${EMBEDDED} AND knowledge_base_id = d.id)) AS embedded_chunks,
         TOTAL((SELECT SUM(token_count) FROM vector_chunks WHERE knowledge_base_id = d.id)) AS total_tokens
       FROM kb_categories c LEFT JOIN knowledge_bases d ON d.category_id = c.id
       GROUP BY c.id ORDER BY c.created_at DESC, c.rowid DESC`,
    )
    .all();
}

/**
 * The outer query adds up the documents' groups: 30 and 12 chunks of the same model, dimension and
 * source become one row of 42. The largest group comes first.
 */
function getGlobalEmbeddingMeta(): EmbeddingGroup[] {
  // By document first: that is the order of the index, which leaves few rows to sort.
  return getDatabase()
    .prepare<[], EmbeddingGroup>(
      `SELECT model, dim, source, SUM(chunks) AS chunk_count FROM (
         SELECT embedding_model AS model, embedding_dim AS dim, embedding_source AS source, COUNT(*) AS chunks
         FROM ${EMBEDDED} GROUP BY knowledge_base_id, model, dim, source)
       GROUP BY model, dim, source ORDER BY chunk_count DESC`,
    )
    .all();
}

export function checkEmbeddingModelMismatch(): EmbeddingMismatchReport {
  const legacy = getGlobalEmbeddingMeta();
  const totalChunks = legacy.reduce((sum, group) => sum + group.chunk_count, 0);
  const [stored] = legacy;
  // Asked before the configuration, so that an empty store is reported as empty even where no
  // model is set up.
  if (!stored) return { mismatch: false, reason: 'empty', totalChunks };
  const config = findEmbeddingConfig();
  if (!config) return { mismatch: false, reason: 'config_error', legacy, totalChunks };
  const current = { model: config.model, source: config.source };
  // Groups also differ by dimension, so one model with two dimensions lands here, even if it is
  // the current one. From here on there is exactly one group.
  if (legacy.length > 1) return { mismatch: true, reason: 'multiple_models', current, legacy, totalChunks };
  if (stored.model !== current.model || stored.source !== current.source) {
    return { mismatch: true, reason: 'model_changed', current, legacy, totalChunks };
  }
  return { mismatch: false, reason: 'consistent', current, totalChunks };
}
