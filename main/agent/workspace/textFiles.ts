// What a model may write to: text files, which keep their form, and nothing that a text would destroy.
import { open, readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { type EncodedText, isBinary, readText } from '#common/textEncoding';
import { encodeGb18030 } from './gb18030';

/** Far more than a model gets to read; a longer text would hold up everybody else. */
const MAX_READ_BYTES = 4 * 1024 * 1024;

/** Nobody can open these when they hold plain text. Word and Excel do open web pages under their older names. */
const DOCUMENT_TYPES = ['.docx', '.xlsx', '.pptx', '.pdf'];

/** What a model hears in place of a write */
export const ONLY_TEXT =
  'file_ops 只能写入纯文本，不能修改或生成 Word、Excel、PPT、PDF、图片等文件，文件保持原样。' +
  '请用 run_command 运行脚本来处理，或者写入文本文件（如 .md、.csv）';

export async function isDocument(path: string): Promise<boolean> {
  if (DOCUMENT_TYPES.includes(extname(path).toLowerCase())) return true;
  const there = await readStart(path).catch(() => undefined);
  return there !== undefined && isBinary(there.bytes);
}

/** Devices and pipes may never end. */
export async function sizeOf(path: string): Promise<number> {
  const found = await stat(path);
  if (!found.isFile() && !found.isDirectory()) throw new Error(`Not a regular file: ${path}`);
  return found.size;
}

async function readStart(path: string) {
  const size = await sizeOf(path);
  if (size <= MAX_READ_BYTES) return { bytes: await readFile(path), size, isCut: false };
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(MAX_READ_BYTES), 0, MAX_READ_BYTES, 0);
    return { bytes: buffer.subarray(0, bytesRead), size, isCut: true };
  } finally {
    await file.close();
  }
}

export async function readTextFile(path: string) {
  const { bytes, size, isCut } = await readStart(path);
  return { ...readText(bytes, isCut), size, isCut };
}

/** A model's text as it is to stand in a file, in place of the text there or behind it. */
export function fitInto({ text: there, encoding, mark }: EncodedText, text: string): string {
  const hasOwnMark = mark || encoding === 'gb18030'; // which needs none
  return withLineEndsOf(there, hasOwnMark ? text.replace(/^\ufeff/, '') : text);
}

/** Models end lines with a line feed alone. A line that is there keeps its end, and a new one gets that of most. */
function withLineEndsOf(there: string, text: string): string {
  const lines = there.split('\n').slice(0, -1);
  const isWindowsLine = (line: string) => line.endsWith('\r');
  const windowsLines = lines.filter(isWindowsLine).length;
  if (!windowsLines) return text;
  const usualEnd = windowsLines > lines.length / 2 ? '\r' : '';
  const isMixed = windowsLines < lines.length; // seldom, and the map of a long log takes its time
  const known = new Map(isMixed ? lines.map((line) => [line.replace(/\r$/, ''), line]) : []);
  const endLine = (line: string) => (isWindowsLine(line) ? line : (known.get(line) ?? line + usualEnd));
  const written = text.split('\n');
  return [...written.slice(0, -1).map(endLine), written.at(-1)].join('\n');
}

/** Where the readers of a file look for its encoding, by the file's name. Notes have no such place. */
const DECLARATIONS: [names: RegExp, encoding: RegExp][] = [
  [/\.([sx]?html?|php|doc|xls)$/i, /<(?:\?xml\s[^<>]*?encoding|meta\s[^<>]*?charset)\s*=[\s"']*([-\w]+)/i],
  [/\.(css|scss|less)$/i, /^@charset ["']([-\w]+)/i],
  [/\.pyw?$/i, /^(?:[^\n]*\n)??[ \t\f]*#.*?coding[:=][ \t]*([-\w]+)/],
  [/\.(bat|cmd)$/i, /(?:^|&)[ \t@]*chcp(?:\.com)?[ \t]+(\d+)/im],
  [/(?<!\.(txt|md))$/i, /^<\?xml\s[^<>]*?encoding\s*=\s*["']([-\w]+)/i],
];

/** JSON and Python are read as UTF-8 also when they don't say so. */
function isReadAsUtf8(path: string, text: string): boolean {
  const declaration = DECLARATIONS.find(([names]) => names.test(path))?.[1];
  const declared = declaration?.exec(text.replace(/<!--.*?(?:-->|$)/gs, ''))?.[1]; // a comment may hold an older one
  return declared ? /^(utf[-_]?8|65001)/i.test(declared) : /\.(json|pyw?)$/i.test(path);
}

const ENCODING_NAMES = { 'utf-8': '带 BOM 的 UTF-8 编码', gb18030: 'GBK 编码', 'utf-16le': 'UTF-16 编码' };

/** What a file holds once a model's text has replaced the one there, and what it kept that this text does not have. */
export function encodeReplacement(path: string, there: EncodedText, text: string) {
  const fitted = fitInto(there, text);
  const encoding = isReadAsUtf8(path, fitted) ? 'utf-8' : there.encoding;
  const mark = encoding === there.encoding ? there.mark : '';
  const bytes = encodeText(mark + fitted, encoding);
  const kept: string[] = [];
  if (!text.startsWith(mark) || !bytes.equals(Buffer.from(mark + fitted))) kept.push(ENCODING_NAMES[encoding]);
  if (!text.endsWith(fitted)) kept.push('CRLF 换行符');
  return { bytes, kept: kept.join('和 ') };
}

export function encodeText(text: string, encoding: EncodedText['encoding']): Buffer {
  return encoding === 'gb18030' ? encodeGb18030(text) : Buffer.from(text, encoding);
}
