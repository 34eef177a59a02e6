/*
 * Waits for orders in a worker thread and posts back one result for each, in a form that follows
 * from the order: chunks, or a document's text.
 */
import { parentPort } from 'node:worker_threads';
import { readChunks } from './fileChunks';
import { parseDocumentBytes, parseDocumentFile, readDocumentFile } from './parseDocument';
import type { DocumentOrder } from './readingThread';

function carryOut(order: DocumentOrder) {
  if ('bytes' in order) return parseDocumentBytes(order.bytes, order.ext);
  if (order.inChunks) return readChunks(order.path);
  return order.anyFormat ? readDocumentFile(order.path) : parseDocumentFile(order.path);
}

// Orders sent together may be answered out of turn, as nothing here queues them.
parentPort?.on('message', async (order: DocumentOrder) => parentPort?.postMessage(await carryOut(order)));
