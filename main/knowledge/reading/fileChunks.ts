// From a file to its chunks. Runs where documents are read, apart from the back end's own thread.

import { readFile } from 'node:fs/promises';
import { type DocumentParseResult, isBinaryDocument } from '#common/documents';
import { messageOf } from '#common/errors';
import { extensionOf } from '#common/paths';
import { decodeText, isBinary } from '#common/textEncoding';
import { chunkText, type TextChunk } from './chunking';
import { parseDocumentFile } from './parseDocument';

/** Holds the chunks, or why there are none. */
export type ChunkedFile = { chunks?: TextChunk[] } & Pick<DocumentParseResult, 'error' | 'errorCode'>;

export async function readChunks(path: string): Promise<ChunkedFile> {
  const ext = extensionOf(path);
  if (isBinaryDocument(path)) {
    const { ok, text, error, errorCode } = await parseDocumentFile(path);
    return ok ? { chunks: chunkText(text) } : { error: error || `文档解析失败: ${ext}`, errorCode };
  }
  try {
    const bytes = await readFile(path);
    if (isBinary(bytes)) return { error: `Unsupported file format: ${ext}`, errorCode: 'UNSUPPORTED_FORMAT' };
    return { chunks: chunkText(decodeText(bytes)) };
  } catch (error) {
    return { error: messageOf(error) };
  }
}
