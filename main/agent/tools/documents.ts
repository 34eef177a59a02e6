// What `file_ops` reads of documents that are no plain text.
import { stat } from 'node:fs/promises';
import type { DocumentParseResult } from '#common/documents';
import { parseDocument } from '#main/knowledge/reading/readingThread';
import { validateReadPath } from '../workspace/workspacePaths';
import type { ToolContext } from './toolContext';

/** A model reads a long document piece by piece. */
let last: { version: string; document: DocumentParseResult } | undefined;

async function parseOnce(path: string, signal: AbortSignal): Promise<DocumentParseResult> {
  const found = await stat(path).catch(() => undefined); // the parser tells what is wrong
  const version = [path, found?.size, found?.mtimeMs].join();
  if (last?.version === version) return last.document;
  const document = await parseDocument(path, { signal });
  if (document.ok) last = { version, document };
  return document;
}

export async function readDocument(path: string, { workspace, signal }: ToolContext): Promise<unknown> {
  const document = await parseOnce(validateReadPath(path, workspace), signal);
  const { ok, text, parser, size, truncated, error } = document;
  if (!ok) return { error: error || '文档解析失败', parser, path };
  return { content: text, path, parser, size, ...(truncated && { truncated }) };
}
