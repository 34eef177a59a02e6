// Makes one document searchable: reads it, cuts it into chunks, embeds them in batches and stores each batch.
import type { Stats } from 'node:fs';
import type { AskingWindow } from '#common/protocol/operations';
import type { DocumentStatus, DocumentVectorizeResult, KnowledgeBase } from '#common/records/knowledge';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { chunkFile } from '../documentParser';
import { type EmbeddingConfig, EmbeddingUnavailableError, embedBatch, getEmbeddingConfig } from '../embedding';
import { type ChunkInput, insertChunks, listChunksWithoutVector, removeChunks } from '../library/chunks';
import {
  getKnowledgeBase,
  getWatchedDocument,
  markProcessed,
  markProcessing,
  noteFile,
  type WatchedDocument,
} from '../library/documents';
import { statsOf } from '../library/folders';
import { isLeaving } from '../library/removal';
import { hasChanged } from '../library/sync';
import { getChunkCountByKnowledgeBaseId, hasCurrentVectors } from '../statistics';
import type { TextChunk } from './chunking';
import { type Progress, progressOf } from './progress';

const BATCH_SIZE = 20;
/** A run outlasts a short break of the network. */
export const PAUSES_MS = [1000, 5000];
const MISSING = '知识文档不存在';

interface DocumentRun {
  document: KnowledgeBase;
  config: EmbeddingConfig;
  progress: Progress;
  /** Only vectors are missing. The document stays as it is meanwhile, also for searches. */
  isResumed: boolean;
}

/** Rejects when the document fails. The caller sees to it that no two of these overlap. */
export async function runDocument(id: string, window: AskingWindow): Promise<DocumentVectorizeResult> {
  const path = await writeBehindGate(() => getKnowledgeBase(id)?.file_path ?? '');
  const file = await statsOf(path); // before reading, so that the next sync sees an edit made meanwhile
  const run = await writeBehindGate(() => begin(id, file, progressOf(window, id)));
  try {
    const chunks = await (run.isResumed ? whileRunning(run, listChunksWithoutVector) : readDocument(run));
    const chunkCount = run.isResumed ? run.document.chunk_count : chunks.length;
    return { chunkCount, embeddedCount: chunks.length && (await embedChunks(run, chunks, chunkCount)) };
  } catch (error) {
    if (error instanceof EmbeddingUnavailableError) throw error; // told already, and what was embedded stays
    run.progress.failed(error);
    if (run.isResumed) throw error;
    await writeBehindGate(() => markProcessed(id, 'error'));
    await removeChunks([id]);
    throw error;
  }
}

/** Whatever fails here leaves the document what it has. */
function begin(id: string, file: Stats | undefined, progress: Progress): DocumentRun {
  const document = getWatchedDocument(id);
  if (!document || isLeaving(id)) throw new Error(MISSING);
  if (!document.file_path) throw new Error('文档文件路径为空');
  let config: EmbeddingConfig;
  try {
    config = getEmbeddingConfig();
  } catch (error) {
    progress.unavailable(error);
    throw error;
  }
  const run = { document, config, progress };
  if (lacksOnlyVectors(document, file, config)) return { ...run, isResumed: true };
  if (!file && document.status !== 'pending') {
    const error = new Error(`找不到文件 ${document.file_path}`); // its drive may come back
    progress.failed(error);
    throw error;
  }
  markProcessing(id);
  if (file) noteFile(id, file);
  progress.chunking();
  return { ...run, isResumed: false };
}

/**
 * Whether all of its text is stored and may stay. One that is searchable already keeps what it has: a changed file is
 * for the next sync, and a changed model for making all vectors anew.
 */
function lacksOnlyVectors(document: WatchedDocument, file: Stats | undefined, config: EmbeddingConfig): boolean {
  const { id, status, chunk_count } = document;
  const { total, embedded } = getChunkCountByKnowledgeBaseId(id);
  if (total !== chunk_count || embedded === total) return false;
  if (status === 'error') return hasCurrentVectors(id, config) && !(file && hasChanged(document, file));
  return status === 'ready';
}

/** The document may be reset or deleted whenever its run waits. */
function whileRunning<T>({ document }: DocumentRun, work: (id: string) => T): Promise<T> {
  return writeBehindGate(() => {
    if ((getKnowledgeBase(document.id)?.status ?? 'pending') === 'pending') throw new Error(MISSING);
    return work(document.id);
  });
}

function end(run: DocumentRun, status: DocumentStatus, chunkCount: number): Promise<void> {
  return whileRunning(run, (id) => markProcessed(id, status, chunkCount));
}

/** Ends the run of a document that gives no chunks. */
async function readDocument(run: DocumentRun): Promise<TextChunk[]> {
  const { id, file_path, name } = run.document;
  await removeChunks([id]);
  const read = await chunkFile(file_path);
  if (read.chunks) {
    if (!read.chunks.length) await end(run, 'ready', 0);
    return read.chunks;
  }
  if (read.errorCode !== 'NO_EXTRACTABLE_TEXT') throw new Error(read.error);
  await end(run, 'unvectorizable', 0);
  run.progress.skipped(name);
  return [];
}

/** Answers how many of all chunks have a vector now. A batch that fails goes without, and is still found by its words. */
async function embedChunks(run: DocumentRun, chunks: ChunkInput[], total: number): Promise<number> {
  const { document, config, progress, isResumed } = run;
  const before = total - chunks.length;
  let current = before;
  let embedded = before;
  let lastFailure: unknown;
  progress.embedding({ current, total });
  for await (const batch of inBatches(chunks, BATCH_SIZE)) {
    current += batch.length;
    let stored = batch;
    try {
      stored = await withVectors(batch, config);
      embedded += batch.length;
    } catch (error) {
      lastFailure = error;
      progress.batchFailed(error, { current, total });
    }
    await whileRunning(run, (id) => insertChunks(id, stored));
    if (lastFailure instanceof EmbeddingUnavailableError) {
      for await (const rest of inBatches(chunks.slice(current - before)))
        await whileRunning(run, (id) => insertChunks(id, rest));
      await end(run, isResumed ? document.status : 'error', total);
      progress.unavailable(lastFailure, { current: embedded, total });
      throw lastFailure;
    }
    progress.embedding({ current, total });
  }
  if (embedded === before) throw lastFailure; // it is no better than it was
  await end(run, 'ready', total);
  progress.done(total, embedded);
  return embedded;
}

async function withVectors(chunks: ChunkInput[], config: EmbeddingConfig): Promise<ChunkInput[]> {
  const texts = chunks.map(({ content }) => content);
  const { embeddings, meta } = await embedBatch(texts, config, { pausesMs: PAUSES_MS });
  return embeddings.map(({ embedding, tokenCount }, index) => {
    const chunk = chunks[index] as ChunkInput;
    return { ...chunk, tokenCount: tokenCount || chunk.tokenCount, vector: { embedding, ...meta } };
  });
}
