// Keeps the stored vectors in memory, document by document. What is missing is read in short slices of time.
import { setImmediate } from 'node:timers/promises';
import { writeBehindGate } from '#main/core/gate';
import { getDatabase } from '#main/core/store/database';
import { createPackedVectors, type PackedVectors } from './packedVectors';
import { bufferToEmbedding } from './vectors';

const SLICE_MS = 10;

interface HeldDocument {
  /** Where its vectors lie, by their dimension */
  places: Map<number, number[]>;
  /** The last row that was read */
  rowId: number;
  isComplete: boolean;
}

const documents = new Map<string, HeldDocument>();
const byDimension = new Map<number, PackedVectors>();

/** To be called whenever chunks of these documents change; without ids for all. */
export function forgetVectors(documentIds: Iterable<string> = documents.keys()): void {
  for (const id of documentIds) {
    for (const [dim, places] of documents.get(id)?.places ?? []) {
      const packed = byDimension.get(dim);
      packed?.free(places);
      if (packed?.isEmpty()) byDimension.delete(dim); // the only way in which its memory is given back
    }
    documents.delete(id);
  }
}

/** Reads what is missing of these documents, and calls `use` at a moment when all of it is there. */
export async function withVectorsOf<T>(documentIds: string[], use: () => T): Promise<T> {
  for (;;) {
    const used = await writeBehindGate(() => readSlice(documentIds) && { result: use() });
    if (used) return used.result;
    await setImmediate();
  }
}

/** The row ids of the chunks that may be among the best; all others are certainly not. */
export function findCandidates(query: Float32Array, documentIds: string[], topK: number, threshold: number) {
  const dim = query.length;
  return withVectorsOf(documentIds, () => {
    const lists = [...new Set(documentIds)].map((id) => documents.get(id)?.places.get(dim) ?? []);
    return byDimension.get(dim)?.findCandidates(query, joined(lists), topK, threshold) ?? [];
  });
}

function joined(lists: number[][]): Int32Array {
  const all = new Int32Array(lists.reduce((sum, list) => sum + list.length, 0));
  let end = 0;
  for (const list of lists) {
    all.set(list, end);
    end += list.length;
  }
  return all;
}

/** Goes on where any earlier slice ended, and answers whether all is read. */
function readSlice(documentIds: string[]): boolean {
  const deadline = performance.now() + SLICE_MS;
  const rowsAfter = getDatabase()
    .prepare<[string, number], [number, Buffer]>(
      `SELECT rowid, embedding FROM vector_chunks INDEXED BY idx_vector_chunks_kb
       WHERE knowledge_base_id = ? AND rowid > ? AND length(embedding) >= 4 ORDER BY rowid`,
    )
    .raw();
  for (const id of documentIds) {
    const document = documents.get(id) ?? { places: new Map(), rowId: 0, isComplete: false };
    if (document.isComplete) continue;
    documents.set(id, document);
    for (const [rowId, blob] of rowsAfter.iterate(id, document.rowId)) {
      hold(document, rowId, bufferToEmbedding(blob));
      if (performance.now() > deadline) return false;
    }
    document.isComplete = true;
  }
  return true;
}

function hold(document: HeldDocument, rowId: number, vector: Float32Array) {
  const dim = vector.length;
  const packed = byDimension.get(dim) ?? createPackedVectors(dim);
  const place = packed.add(rowId, vector);
  document.rowId = rowId;
  if (place === undefined) return;
  byDimension.set(dim, packed);
  const places = document.places.get(dim) ?? [];
  places.push(place);
  document.places.set(dim, places);
}
