// The text of documents. Reading happens in a worker thread, so that a large document holds up nobody.

import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { DocumentBuffer, DocumentParseResult } from '#common/documents';
import { messageOf } from '#common/errors';
import { extensionOf } from '#common/paths';
import { workerFile } from '#main/core/installation/application';
import { timeLimit } from '#main/core/timeLimit';
import type { ChunkedFile } from './fileChunks';

export type DocumentOrder =
  { path: string; anyFormat?: boolean; inChunks?: boolean } | { bytes: Uint8Array; ext: string };

interface ReadingOptions {
  signal?: AbortSignal;
  timeoutMs?: number;
  memoryLimitMb?: number;
}

const TIME_LIMIT_MS = 120_000;
const MEMORY_LIMIT_MB = 2048;
const MEMORY_CHECK_MS = 50;
const KEEP_WORKER_MS = 30_000;

let idle: { worker: Worker; timer: NodeJS.Timeout } | undefined;

/** The text of a binary document. Every outcome is a result; only an abort rejects. */
export function parseDocument(path: string, options?: ReadingOptions): Promise<DocumentParseResult> {
  return read({ path, anyFormat: false }, options);
}

/** The text of any file. */
export function readFileSmart(path: string, options?: ReadingOptions): Promise<DocumentParseResult> {
  return read({ path, anyFormat: true }, options);
}

/** The text of any file in chunks; a text file is taken whole, however long. */
export function chunkFile(path: string): Promise<ChunkedFile> {
  return read({ path, inChunks: true });
}

export function parseDocumentFromBuffer(
  buffer: Uint8Array,
  ext: string,
  options?: ReadingOptions,
): Promise<DocumentParseResult> {
  return read({ bytes: new Uint8Array(buffer), ext }, options); // a copy: it is handed over to the worker
}

async function read(order: DocumentOrder, options: ReadingOptions = {}): Promise<DocumentParseResult> {
  const { signal, timeoutMs = TIME_LIMIT_MS, memoryLimitMb = MEMORY_LIMIT_MB } = options;
  signal?.throwIfAborted();
  const limit = timeLimit(timeoutMs);
  const memory = watchMemory(memoryLimitMb);
  const worker = takeWorker();
  try {
    worker.postMessage(order, 'bytes' in order ? [order.bytes.buffer as ArrayBuffer] : []);
    const end = AbortSignal.any([limit, memory.signal, ...(signal ? [signal] : [])]);
    const [result] = (await once(worker, 'message', { signal: end })) as [DocumentParseResult];
    keepWorker(worker);
    return result;
  } catch (error) {
    void worker.terminate();
    signal?.throwIfAborted();
    const failure = memory.signal.aborted ? '文档展开后过大' : messageOf(error);
    const reason = limit.aborted ? `超过 ${timeoutMs / 1000} 秒仍未完成` : failure;
    return {
      ok: false,
      text: '',
      ext: 'bytes' in order ? order.ext : extensionOf(order.path),
      size: 0,
      parser: 'error',
      error: `解析失败：${reason}`,
      errorCode: 'PARSE_ERROR',
    };
  } finally {
    memory.stop();
  }
}

/** Aborts when the process has grown by so much. A worker's own limit covers its heap, but not the bytes it unpacks. */
function watchMemory(limitMb: number) {
  const bound = process.memoryUsage.rss() + limitMb * 1024 * 1024;
  const passed = new AbortController();
  const timer = setInterval(() => process.memoryUsage.rss() > bound && passed.abort(), MEMORY_CHECK_MS);
  return { signal: passed.signal, stop: () => clearInterval(timer) };
}

/** Starting a worker and loading its extractors costs more than most documents, so one is kept for the next. */
function takeWorker(): Worker {
  if (!idle) return startWorker();
  const { worker, timer } = idle;
  idle = undefined;
  clearTimeout(timer);
  worker.ref();
  return worker;
}

function startWorker(): Worker {
  const worker = new Worker(workerFile('documents'), { resourceLimits: { maxOldGenerationSizeMb: MEMORY_LIMIT_MB } });
  worker.on('error', () => {}); // an extractor may fail once more after its answer
  worker.once('exit', () => {
    if (idle?.worker === worker) idle = undefined;
  });
  return worker;
}

function keepWorker(worker: Worker) {
  if (idle) {
    void worker.terminate();
    return;
  }
  worker.unref();
  const timer = setTimeout(() => {
    idle = undefined;
    void worker.terminate();
  }, KEEP_WORKER_MS).unref();
  idle = { worker, timer };
}

const textOrFailure = ({ ok, text, error, parser, ext }: DocumentParseResult) =>
  ok ? text : `[文档解析失败：${error || '未知错误'}（解析器=${parser}, 扩展名=${ext || '未知'}）]`;

export const documentOperations = {
  readDocument: (path: string) => readFileSmart(path),
  readFileText: async (path: string) => textOrFailure(await readFileSmart(path)),
  parseDocumentBuffer: ({ buffer, ext }: DocumentBuffer) => parseDocumentFromBuffer(buffer, ext),
  parseBuffer: async ({ buffer, ext }: DocumentBuffer) => textOrFailure(await parseDocumentFromBuffer(buffer, ext)),
};
