/*
 * Carries out document orders on a worker thread and posts back what each one yields: an order
 * with bytes is parsed from memory, others from their path, where `inChunks` outranks `anyFormat`.
 */
import { parentPort } from 'node:worker_threads';
import type { DocumentOrder } from './documentParser';
import { parseDocumentBytes, parseDocumentFile, readDocumentFile } from './documentReader';
import { readChunks } from './runs/fileChunks';

function carryOut(order: DocumentOrder) {
  if ('bytes' in order) return parseDocumentBytes(order.bytes, order.ext);
  if (order.inChunks) return readChunks(order.path);
  return order.anyFormat ? readDocumentFile(order.path) : parseDocumentFile(order.path);
}

parentPort?.on('message', async (order: DocumentOrder) => parentPort?.postMessage(await carryOut(order)));
