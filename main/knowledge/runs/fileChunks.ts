// From a file to its chunks. Runs where documents are read, apart from the back end's own thread.

import { readFile } from 'node:fs/promises';
import type { DocumentParseResult } from '#common/documents';
import { messageOf } from '#common/errors';
import { extensionOf } from '#common/paths';
import { decodeText } from '#common/textEncoding';
import { isBinaryExtension, parseDocumentFile } from '../documentReader';
import { chunkText, type TextChunk } from './chunking';

const TEXT_EXTENSIONS = ['txt', 'md', 'csv', 'json'];

/** Holds the chunks, or why there are none. */
export type ChunkedFile = { chunks?: TextChunk[] } & Pick<DocumentParseResult, 'error' | 'errorCode'>;

export async function readChunks(path: string): Promise<ChunkedFile> {
  const ext = extensionOf(path);
  if (isBinaryExtension(ext)) {
    const { ok, text, error, errorCode } = await parseDocumentFile(path);
    return ok ? { chunks: chunkText(text) } : { error: error || `文档解析失败: ${ext}`, errorCode };
  }
  try {
    return { chunks: chunkText(decodeText(await readFile(path))) };
  } catch (error) {
    const isText = TEXT_EXTENSIONS.includes(ext);
    return { error: isText ? messageOf(error) : `Unsupported file format: ${ext}` };
  }
}
