// From a file to its chunks. Runs where documents are read, apart from the back end's own thread.

import { readFile } from 'node:fs/promises';
import type { DocumentParseResult } from '#common/documents';
import { messageOf } from '#common/errors';
import { extensionOf } from '#common/paths';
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

/** UTF-8, unless the bytes are flawless in another encoding that Chinese Windows writes notes and tables in. */
function decodeText(bytes: Buffer): string {
  const hasUtf16Mark = bytes[0] === 0xff && bytes[1] === 0xfe;
  for (const encoding of hasUtf16Mark ? ['utf-16le'] : ['utf-8', 'gb18030']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes);
    } catch {
      // not this one
    }
  }
  return bytes.toString();
}
