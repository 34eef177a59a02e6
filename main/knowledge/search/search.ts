// Finds chunks among given documents: by meaning, by words, and by both.
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { getDatabase } from '#main/core/store/database';
import { findCandidates } from './vectorMemory';
import { bufferToEmbedding, cosineSimilarity } from './vectors';

export const DEFAULT_TOP_K = 5;
/** The lowest cosine that counts as a hit */
export const DEFAULT_THRESHOLD = 0.3;
/** Every further word costs a pass over its chunks: a pasted page would hold the back end for many seconds. */
const MAX_KEYWORDS = 32;

interface FoundChunk {
  id: string;
  knowledge_base_id: string;
  content: string;
}

interface ChunkSearchHit {
  chunk: FoundChunk;
  /** A cosine, or the negated rank of the full-text index. Higher is better, but only among hits of one kind. */
  score: number;
}

interface SearchLimits {
  topK?: number;
  threshold?: number;
}

const best = (hits: ChunkSearchHit[], topK: number) => hits.sort((a, b) => b.score - a.score).slice(0, topK);

/** The same hits and scores as a comparison with every stored vector would give. */
export async function searchSimilar(
  query: Float32Array,
  documentIds: string[],
  { topK = DEFAULT_TOP_K, threshold = DEFAULT_THRESHOLD }: SearchLimits = {},
): Promise<ChunkSearchHit[]> {
  const rowIds = await findCandidates(query, documentIds, topK, threshold);
  let hits: ChunkSearchHit[] = [];
  // Usually a few dozen, but all of them where the chunks are alike. Of equal ones the earliest stored wins.
  for await (const batch of inBatches(rowIds.sort((a, b) => a - b))) {
    const scored = await writeBehindGate(() => scoreRows(batch, query, documentIds));
    hits = best([...hits, ...scored.filter(({ score }) => score >= threshold)], topK);
  }
  return hits;
}

/** A row id may have passed to a chunk of another document since it was found. */
function scoreRows(rowIds: number[], query: Float32Array, documentIds: string[]): ChunkSearchHit[] {
  const allowed = new Set(documentIds);
  return getDatabase()
    .prepare<[string, number], FoundChunk & { embedding: Buffer }>(
      `SELECT id, knowledge_base_id, content, embedding FROM vector_chunks
       WHERE rowid IN (SELECT value FROM json_each(?)) AND embedding IS NOT NULL AND embedding_dim IN (0, ?)
       ORDER BY rowid`,
    )
    .all(JSON.stringify(rowIds), query.length)
    .filter((row) => allowed.has(row.knowledge_base_id))
    .map(({ embedding, ...chunk }) => ({ chunk, score: cosineSimilarity(query, bufferToEmbedding(embedding)) }));
}

/** Chunks that hold any of the words. A run of Chinese characters between separators is one word to the index. */
export function searchKeyword(text: string, documentIds: string[], topK = DEFAULT_TOP_K): ChunkSearchHit[] {
  const strings = keywordsOf(text).map((word) => `"${word.replaceAll('"', '""')}"`);
  if (!strings.length || !documentIds.length) return [];
  try {
    return getDatabase()
      .prepare<[string, string, number], FoundChunk & { rank: number }>(
        `SELECT chunk_id AS id, knowledge_base_id, content, rank FROM vector_chunks_fts
         WHERE vector_chunks_fts MATCH ? AND knowledge_base_id IN (SELECT value FROM json_each(?))
         ORDER BY rank LIMIT ?`,
      )
      .all(strings.join(' OR '), JSON.stringify(documentIds), topK)
      .map(({ rank, ...chunk }) => ({ chunk, score: -rank }));
  } catch {
    return []; // the search by meaning still has its say
  }
}

function keywordsOf(text: string): string[] {
  const words = text.match(/\S+/g) ?? [];
  if (words.length <= MAX_KEYWORDS) return words;
  return [...new Set(words)].sort((a, b) => b.length - a.length).slice(0, MAX_KEYWORDS);
}

/**
 * The best of both searches. Their scores cannot be compared, so the places in their lists decide; a chunk that both find
 * comes before its neighbours, and keeps its cosine.
 */
export async function searchHybrid(
  query: { embedding: Float32Array; text: string },
  documentIds: string[],
  topK = DEFAULT_TOP_K,
): Promise<ChunkSearchHit[]> {
  const similar = await searchSimilar(query.embedding, documentIds, { topK });
  const byWords = await writeBehindGate(() => searchKeyword(query.text, documentIds, topK));
  const found = new Map<string, { hit: ChunkSearchHit; weight: number }>();
  for (const hits of [similar, byWords]) {
    for (const [index, hit] of hits.entries()) {
      const earlier = found.get(hit.chunk.id) ?? { hit, weight: 0 };
      found.set(hit.chunk.id, { hit: earlier.hit, weight: earlier.weight + 1 / (index + 2) });
    }
  }
  const merged = [...found.values()].sort((a, b) => b.weight - a.weight); // of equal ones, those found by meaning lead
  return merged.slice(0, topK).map(({ hit }) => hit);
}
