// Makes one document searchable: reads it, cuts it into chunks, embeds them in batches and stores each batch.
import type { Stats } from 'node:fs';
import type { AskingWindow } from '#common/protocol/operations';
import type { DocumentStatus, DocumentVectorizeResult, KnowledgeBase } from '#common/records/knowledge';
import { inBatches } from '#main/core/batches';
import { writeBehindGate } from '#main/core/gate';
import { isUnanswered } from '#main/core/http';
import { type EmbeddingConfig, EmbeddingUnavailableError, embedEach, getEmbeddingConfig } from '../embedding';
import { EmbeddingRefusal, type Outcome, TextRefusal } from '../fittingTexts';
import { type ChunkInput, insertChunks, listChunks, removeChunks } from '../library/chunks';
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
import type { TextChunk } from '../reading/chunking';
import { chunkFile } from '../reading/readingThread';
import { getChunkCountByKnowledgeBaseId, hasCurrentVectors } from '../statistics';
import type { Patience } from './patience';
import { type Count, type Progress, progressOf } from './progress';

const BATCH_SIZE = 20;
const MISSING = '知识文档不存在';

interface Order {
  window: AskingWindow;
  patience: Patience;
  /** Removes the chunks that a document of this run had before it. */
  removeOld(id: string): Promise<void>;
  /** Vectors that would do are made again too. */
  isAnew?: boolean;
}

interface DocumentRun extends Pick<Order, 'patience' | 'removeOld'> {
  document: KnowledgeBase;
  file?: Stats;
  config: EmbeddingConfig;
  progress: Progress;
  /** The chunks whose text is stored already; without them the file is read. */
  stored?: ChunkInput[];
  /** The document stays as it is, also for searches, until there is something better. */
  isKept: boolean;
}

/** Rejects when the document fails. The caller sees to it that no two of these overlap. */
export async function runDocument(id: string, order: Order): Promise<DocumentVectorizeResult> {
  const path = await writeBehindGate(() => getKnowledgeBase(id)?.file_path ?? '');
  const file = await statsOf(path); // before reading, so that the next sync sees an edit made meanwhile
  const run = await writeBehindGate(() => begin(id, file, order));
  try {
    const chunks = run.stored ?? (await readDocument(run));
    const chunkCount = run.stored ? run.document.chunk_count : chunks.length;
    return { chunkCount, embeddedCount: chunks.length && (await embedChunks(run, chunks, chunkCount)) };
  } catch (error) {
    // These are told already, and what was embedded stays.
    if (error instanceof EmbeddingUnavailableError || error instanceof TextRefusal) throw error;
    run.progress.failed(error);
    if (run.isKept) throw error;
    await writeBehindGate(() => markProcessed(id, 'error'));
    await removeChunks([id]);
    throw error;
  }
}

/** Whatever fails here leaves the document what it has. */
function begin(id: string, file: Stats | undefined, { window, isAnew = false, ...means }: Order): DocumentRun {
  const progress = progressOf(window, id);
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
  const run = { ...means, document, file, config, progress, isKept: true };
  const { total, embedded } = getChunkCountByKnowledgeBaseId(id);
  const isWhole = total > 0 && total === document.chunk_count;
  // The stored text will do where only vectors are missing, and has to where the file is away.
  if (isWhole && (isAnew ? !file : embedded < total && mayStay(document, file, config))) {
    return { ...run, stored: listChunks(id, { withVector: isAnew }) };
  }
  if (!file && document.status !== 'pending') {
    const error = new Error(`找不到文件 ${document.file_path}`); // its drive may come back
    progress.failed(error);
    throw error;
  }
  // Of one that waits, chunks may be left that are just being removed.
  if (document.status === 'pending' || !embedded || !hasCurrentVectors(id, config)) startOver(run);
  progress.chunking();
  return run;
}

/**
 * Whether a run may add to the stored text. A document that is searchable already keeps what it has: a changed file is
 * for the next sync, and a changed model for making all vectors anew.
 */
function mayStay(document: WatchedDocument, file: Stats | undefined, config: EmbeddingConfig): boolean {
  if (document.status !== 'error') return document.status === 'ready';
  return hasCurrentVectors(document.id, config) && !(file && hasChanged(document, file));
}

/** From here on the document has only what this run gives it. Its old chunks are to be removed next. */
function startOver(run: DocumentRun): void {
  run.isKept = false;
  markProcessing(run.document.id);
  if (run.file) noteFile(run.document.id, run.file);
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

/** Ends what a document was kept with. */
async function replaceOld(run: DocumentRun): Promise<void> {
  if (!run.isKept || run.stored) return;
  await whileRunning(run, () => startOver(run));
  await run.removeOld(run.document.id);
}

/** Ends the run of a document that gives no chunks. */
async function readDocument(run: DocumentRun): Promise<TextChunk[]> {
  const { id, file_path, name } = run.document;
  if (!run.isKept) await run.removeOld(id);
  const { chunks, error, errorCode } = await chunkFile(file_path);
  if (chunks?.length) return chunks;
  const isScan = errorCode === 'NO_EXTRACTABLE_TEXT';
  if (chunks || isScan || errorCode === 'UNSUPPORTED_FORMAT') await replaceOld(run); // else it may be in use just now
  if (!chunks && !isScan) throw new Error(error);
  await end(run, isScan ? 'unvectorizable' : 'ready', 0);
  if (isScan) run.progress.skipped(name);
  return [];
}

/** Answers how many of all chunks have a vector now. The others are still found by their words. */
async function embedChunks(run: DocumentRun, chunks: ChunkInput[], total: number): Promise<number> {
  const { document, progress } = run;
  const { embedded, unstored, failure } = await embedInBatches(run, chunks, total);
  const count = { current: embedded, total };
  const hasNewVectors = embedded > total - chunks.length;
  // Where there was nothing before, even mere text is kept: for the next run, or because there will be no more.
  const isWorthStoring = hasNewVectors || !run.isKept;

  async function finish(status: DocumentStatus) {
    await store(run, unstored);
    await end(run, status, total);
  }

  if (failure instanceof EmbeddingUnavailableError) {
    if (isWorthStoring) await finish(run.stored ? document.status : 'error');
    progress.unavailable(failure, count);
    throw failure;
  }
  if (failure instanceof TextRefusal) {
    if (isWorthStoring) await finish('ready');
    progress.refused(failure, count);
    throw failure;
  }
  if (!hasNewVectors) throw failure;
  await finish('ready');
  progress.done(total, embedded);
  return embedded;
}

/** Stores what has come as soon as there is a vector among it. Ends with the last batch, or a failure that concerns all. */
async function embedInBatches(run: DocumentRun, chunks: ChunkInput[], total: number) {
  const { progress } = run;
  const before = total - chunks.length;
  let current = before;
  let embedded = before;
  const unstored: ChunkInput[] = [];
  let failure: Error | undefined;
  progress.embedding({ current, total });
  for await (const batch of inBatches(chunks, BATCH_SIZE)) {
    const tried = await embed(run, batch, { current, total });
    current += batch.length;
    embedded += tried.chunks.filter(({ vector }) => vector).length;
    unstored.push(...tried.chunks);
    if (tried.failure) {
      failure = tried.failure;
      progress.batchFailed(failure, { current, total });
    }
    if (concernsAll(failure)) break;
    if (embedded > before) await store(run, unstored.splice(0));
    progress.embedding({ current, total });
  }
  return { embedded, unstored: [...unstored, ...chunks.slice(current - before)], failure };
}

/** Whether nobody answers, or refuses the login, the bill, the key or the address: no other text would fare better. */
function concernsAll(failure?: Error): boolean {
  if (failure instanceof EmbeddingRefusal) return failure.status < 429;
  return failure instanceof EmbeddingUnavailableError || isUnanswered(failure);
}

/** The first time it ends what the document was kept with. */
async function store(run: DocumentRun, chunks: ChunkInput[]): Promise<void> {
  await replaceOld(run);
  for await (const batch of inBatches(chunks)) await whileRunning(run, (id) => insertChunks(id, batch));
}

/** Gives the chunks their vectors, where they get one. */
async function embed({ config, patience, progress }: DocumentRun, chunks: ChunkInput[], count: Count) {
  const texts = chunks.map(({ content }) => content);
  const patiently = patience(() => progress.waiting(count));
  const { outcomes, meta } = await embedEach(texts, config, { patiently });
  const tried = chunks.map((chunk, index): ChunkInput => {
    const outcome = outcomes[index] as Outcome;
    if (outcome instanceof Error) return chunk;
    const { embedding, tokenCount } = outcome;
    return { ...chunk, tokenCount: tokenCount || chunk.tokenCount, vector: { embedding, ...meta } };
  });
  // What ends a batch comes after the texts that were refused for themselves.
  return { chunks: tried, failure: outcomes.findLast((outcome) => outcome instanceof Error) };
}
