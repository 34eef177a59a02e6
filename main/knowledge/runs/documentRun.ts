// Makes one document searchable: reads it, cuts it into chunks, embeds them in batches and stores each batch.
import type { AskingWindow } from '#common/protocol/operations';
import type { DocumentStatus, DocumentVectorizeResult, KnowledgeBase } from '#common/records/knowledge';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { chunkFile } from '../documentParser';
import { type EmbeddingConfig, EmbeddingUnavailableError, embedBatch, getEmbeddingConfig } from '../embedding';
import { type ChunkInput, insertChunks, removeChunks } from '../library/chunks';
import { getKnowledgeBase, markProcessed, markProcessing, noteFile } from '../library/documents';
import { lookAtFile } from '../library/folders';
import { isLeaving } from '../library/removal';
import type { TextChunk } from './chunking';
import { type Progress, progressOf } from './progress';

const BATCH_SIZE = 20;
const MISSING = '知识文档不存在';

interface DocumentRun {
  document: KnowledgeBase;
  config: EmbeddingConfig;
  progress: Progress;
}

/** Rejects when the document fails. The caller sees to it that no two of these overlap. */
export async function runDocument(id: string, window: AskingWindow): Promise<DocumentVectorizeResult> {
  const run = await writeBehindGate(() => begin(id, progressOf(window, id)));
  try {
    await removeChunks([id]);
    const chunks = await readDocument(run);
    return { chunkCount: chunks.length, embeddedCount: chunks.length && (await embedChunks(run, chunks)) };
  } catch (error) {
    if (error instanceof EmbeddingUnavailableError) throw error; // told already, and what was embedded stays
    run.progress.failed(error);
    await writeBehindGate(() => markProcessed(id, 'error'));
    await removeChunks([id]);
    throw error;
  }
}

/** Whatever fails here leaves the document as it was. */
function begin(id: string, progress: Progress): DocumentRun {
  const document = getKnowledgeBase(id);
  if (!document || isLeaving(id)) throw new Error(MISSING);
  if (!document.file_path) throw new Error('文档文件路径为空');
  let config: EmbeddingConfig;
  try {
    config = getEmbeddingConfig();
  } catch (error) {
    progress.unavailable(error);
    throw error;
  }
  markProcessing(id);
  progress.chunking();
  return { document, config, progress };
}

/** The document may be deleted whenever its run waits. */
function whileProcessing({ document }: DocumentRun, write: (id: string) => void): Promise<void> {
  return writeBehindGate(() => {
    if (getKnowledgeBase(document.id)?.status !== 'processing') throw new Error(MISSING);
    write(document.id);
  });
}

function end(run: DocumentRun, status: DocumentStatus, chunkCount: number): Promise<void> {
  return whileProcessing(run, (id) => markProcessed(id, status, chunkCount));
}

/** Ends the run of a document that gives no chunks. */
async function readDocument(run: DocumentRun): Promise<TextChunk[]> {
  const { file_path, name } = run.document;
  const file = await lookAtFile(file_path); // before reading, so that the next sync sees an edit made meanwhile
  if (typeof file === 'object') await whileProcessing(run, (id) => noteFile(id, file));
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

/** Answers how many chunks got a vector. A batch that fails is stored without, and is still found by its words. */
async function embedChunks(run: DocumentRun, chunks: TextChunk[]): Promise<number> {
  const { config, progress } = run;
  const total = chunks.length;
  let current = 0;
  let embedded = 0;
  let lastFailure: unknown;
  progress.embedding({ current, total });
  for await (const batch of inBatches(chunks, BATCH_SIZE)) {
    current += batch.length;
    let stored: ChunkInput[] = batch;
    try {
      stored = await withVectors(batch, config);
      embedded += batch.length;
    } catch (error) {
      lastFailure = error;
      progress.batchFailed(error, { current, total });
    }
    await whileProcessing(run, (id) => insertChunks(id, stored));
    if (lastFailure instanceof EmbeddingUnavailableError) {
      for await (const rest of inBatches(chunks.slice(current)))
        await whileProcessing(run, (id) => insertChunks(id, rest));
      await end(run, 'error', total);
      progress.unavailable(lastFailure, { current: embedded, total });
      throw lastFailure;
    }
    progress.embedding({ current, total });
  }
  if (!embedded) throw lastFailure; // as "ready" no later run would take it
  await end(run, 'ready', total);
  progress.done(total, embedded);
  return embedded;
}

async function withVectors(chunks: TextChunk[], config: EmbeddingConfig): Promise<ChunkInput[]> {
  const texts = chunks.map(({ content }) => content);
  const { embeddings, meta } = await embedBatch(texts, config);
  return embeddings.map(({ embedding, tokenCount }, index) => {
    const chunk = chunks[index] as TextChunk;
    return { ...chunk, tokenCount: tokenCount || chunk.tokenCount, vector: { embedding, ...meta } };
  });
}
