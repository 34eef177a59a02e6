// Turns a document into plain text. Runs in a worker thread, since most formats are unpacked without a pause.

import { readFile, stat } from 'node:fs/promises';
import {
  type DocumentErrorCode,
  type DocumentFeatures,
  type DocumentParseResult,
  isBinaryDocument,
} from '#common/documents';
import { messageOf } from '#common/errors';
import { entryOf } from '#common/loose';
import { extensionOf } from '#common/paths';
import { decodeText } from '#common/textEncoding';
import { type DocumentFormat, documentFormats } from './formats';

/**
 * Compared with the size on disk before a file is loaded, or with the length of the bytes handed
 * over.
 */
const MAX_DOC_SIZE_BYTES = 50 * 1024 * 1024;
/**
 * Counts UTF-16 units of the extracted text. The note about the cut comes on top, so a cut text
 * ends up slightly longer.
 */
const MAX_TEXT_CHARS = 200_000;

const NO_TEXT_IN_PDF =
  '未从 PDF 中提取到可读文字。该文件可能是扫描件、图片型 PDF、转曲文字或缺少可还原文字映射，当前版本不会 OCR 识别图片文字，请上传文字层 PDF 或文本版文档。';
const NO_TEXT = '未从文档中提取到可读文字，文件可能为空、加密或内容为图片。';

/** A document that could not be read, without what is known about its file. */
class DocumentFailure extends Error {
  constructor(
    readonly errorCode: DocumentErrorCode,
    message: string,
    readonly details: Pick<DocumentParseResult, 'warnings' | 'features'> & {
      /**
       * Set where the result should name a parser despite the failure; otherwise `describe`
       * answers "error".
       */
      parser?: DocumentParseResult['parser'];
    } = {},
  ) {
    super(message);
  }
}

/** Any file: a document through its format, everything else as text. */
export async function readDocumentFile(path: string): Promise<DocumentParseResult> {
  if (isBinaryDocument(path)) return parseDocumentFile(path);
  return describe(extensionOf(path), async (file) => {
    const bytes = await readLimited(path, file, '读取失败');
    return { ...clamp(decodeText(bytes)), parser: 'utf8' };
  });
}

export function parseDocumentFile(path: string): Promise<DocumentParseResult> {
  const ext = extensionOf(path);
  return describe(ext, async (file) => extractText(await readLimited(path, file, '读取文件失败'), ext));
}

export function parseDocumentBytes(bytes: Uint8Array, ext: string): Promise<DocumentParseResult> {
  return describe(ext, async (file) => {
    // Noted before the check, so that a refusal for size still reports the size.
    file.size = bytes.length;
    refuseLarge(file.size);
    // Shares the memory instead of copying it. The offset matters because the array may be a view
    // into the middle of a larger buffer.
    return extractText(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length), ext);
  });
}

/** Turns every outcome into one record; `file.size` is filled in as soon as it is known. */
async function describe(
  ext: string,
  read: (file: { size: number }) => Promise<Omit<DocumentParseResult, 'ok' | 'ext' | 'size'>>,
): Promise<DocumentParseResult> {
  // Shared with `read`, which writes the size into it; a failure later on can then still report
  // it. It stays 0 if even `stat` fails.
  const file = { size: 0 };
  try {
    const { text, parser, ...found } = await read(file);
    return { ok: true, text, ext, size: file.size, parser, ...found };
  } catch (error) {
    // Whatever else was thrown, by a library for example, counts as a parse error with its own
    // message.
    const failure =
      error instanceof DocumentFailure ? error : new DocumentFailure('PARSE_ERROR', messageOf(error, String(error)));
    const { message, errorCode, details } = failure;
    // The details come last, so a parser named there replaces "error", and warnings and features
    // found before the failure are kept.
    return { ok: false, text: '', ext, size: file.size, parser: 'error', error: message, errorCode, ...details };
  }
}

async function readLimited(path: string, file: { size: number }, complaint: string): Promise<Buffer> {
  // Takes the wording first and gives back a handler for `catch`, so that both steps below fail
  // with the same code.
  const fail = (problem: string) => (error: unknown) => {
    throw new DocumentFailure('READ_ERROR', `${problem}：${messageOf(error, String(error))}`);
  };
  // The size is asked for first, so a file past the limit is refused without being loaded.
  file.size = (await stat(path).catch(fail('读取文件失败'))).size;
  refuseLarge(file.size);
  return readFile(path).catch(fail(complaint));
}

function refuseLarge(size: number) {
  // Exactly 50 MB (52,428,800 bytes) still passes.
  if (size <= MAX_DOC_SIZE_BYTES) return;
  const megabytes = (size / 1024 / 1024).toFixed(1);
  throw new DocumentFailure('TOO_LARGE', `文件过大（${megabytes}MB），超过 50MB 限制`);
}

async function extractText(bytes: Buffer, ext: string): Promise<Omit<DocumentParseResult, 'ok' | 'ext' | 'size'>> {
  // The extension has to match a key of the table as it stands: "PDF" in capitals finds no format.
  const format = entryOf(documentFormats, ext);
  if (!format) {
    const details = { parser: 'unsupported', features: { hasImages: false } } as const;
    throw new DocumentFailure('UNSUPPORTED_FORMAT', `不支持的二进制文档扩展名：${ext}`, details);
  }
  const { parser } = format;
  // Searched before the text is extracted, so that a document whose extraction fails can still say
  // whether it holds pictures.
  const features = findImages(bytes, format);
  const text = await format.extract(bytes).catch((error: unknown) => {
    throw new DocumentFailure('PARSE_ERROR', `解析失败：${messageOf(error, String(error))}`, { features });
  });
  const found = {
    parser,
    warnings: features.hasImages ? [format.imageWarning] : [],
    features: { ...features, textLength: text.length },
  };
  // Blanks alone count as no text. The failure carries `found`, and with it the parser's name and
  // the warning about pictures, which may explain the lack.
  if (!text.trim())
    throw new DocumentFailure('NO_EXTRACTABLE_TEXT', parser === 'pdf' ? NO_TEXT_IN_PDF : NO_TEXT, found);
  // `textLength` was taken before the cut, so it tells the full length even where `text` is
  // truncated.
  return { ...clamp(text), ...found };
}

function findImages(bytes: Buffer, { imageNames }: DocumentFormat): DocumentFeatures {
  if (!imageNames) return { hasImages: true };
  // Latin-1 turns each byte into one character, so ASCII names can be found in binary data. What
  // is counted is how often a name occurs, which may be more than the number of pictures.
  const imageCount = bytes.toString('latin1').match(imageNames)?.length ?? 0;
  return { hasImages: imageCount > 0, imageCount };
}

function clamp(text: string): { text: string; truncated: boolean } {
  if (text.length <= MAX_TEXT_CHARS) return { text, truncated: false };
  const note = `\n...(truncated, total ${text.length} chars)`;
  return { text: text.slice(0, MAX_TEXT_CHARS) + note, truncated: true };
}
