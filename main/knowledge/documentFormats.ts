// The binary document formats: how each gives its text, and what its pictures mean for it.
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';
import type { WorkBook, WorkSheet } from '@e965/xlsx';
import { decodeText } from '#common/textEncoding';
import { replaceRadicals } from './radicals';

export interface DocumentFormat {
  parser: 'pdf' | 'docx' | 'doc' | 'xlsx';
  extract(bytes: Buffer): Promise<string>;
  /** Names that stand in the raw bytes for each picture; without them a picture is always assumed. */
  imageNames?: RegExp;
  imageWarning: string;
}

const WORD_WARNING = '该文档可能包含图片、截图或照片；当前仅提取文字内容，图片内容不会进入会话上下文，也不会被向量化。';

const spreadsheet: DocumentFormat = {
  parser: 'xlsx',
  extract: extractSpreadsheet,
  imageNames: /xl\/media\//g,
  imageWarning: '该表格可能包含图片；当前仅提取单元格文字，图片内容不会进入会话上下文，也不会被向量化。',
};

export const documentFormats: Record<string, DocumentFormat> = {
  pdf: {
    parser: 'pdf',
    extract: extractPdf,
    imageNames: /\/Image(?![A-Za-z0-9_])/g,
    imageWarning:
      '该 PDF 可能包含图片、扫描页、截图、盖章或照片；当前仅提取可读文字，图片内容不会进入会话上下文，也不会被向量化。',
  },
  docx: { parser: 'docx', extract: extractDocx, imageNames: /word\/media\//g, imageWarning: WORD_WARNING },
  doc: { parser: 'doc', extract: extractDoc, imageWarning: WORD_WARNING },
  xlsx: spreadsheet,
  xls: spreadsheet,
};

async function extractPdf(bytes: Buffer): Promise<string> {
  const { PDFParse } = await import('pdf-parse');
  const parser = new PDFParse({ data: new Uint8Array(bytes), ...getPdfParseOptions() });
  try {
    return replaceRadicals((await parser.getText({ pageJoiner: '' })).text);
  } finally {
    await parser.destroy();
  }
}

/** Many Chinese documents rely on character maps that lie beside the PDF engine. It wants plain paths, no addresses. */
function getPdfParseOptions() {
  try {
    const { resolve } = createRequire(import.meta.url);
    const engine = dirname(createRequire(resolve('pdf-parse')).resolve('pdfjs-dist/package.json'));
    return {
      cMapUrl: `${join(engine, 'cmaps')}/`,
      cMapPacked: true,
      standardFontDataUrl: `${join(engine, 'standard_fonts')}/`,
      useSystemFonts: true,
      disableFontFace: false,
    };
  } catch {
    return {};
  }
}

async function extractDocx(buffer: Buffer): Promise<string> {
  const { default: mammoth } = await import('mammoth');
  return (await mammoth.extractRawText({ buffer })).value;
}

async function extractDoc(bytes: Buffer): Promise<string> {
  const { default: WordExtractor } = await import('word-extractor');
  return (await new WordExtractor().extract(bytes)).getBody();
}

/** An archive, a compound file, the oldest workbooks, or text in UTF-16 */
const WORKBOOK_START = /^(?:504b|d0cf11e0|090[0248]|fffe)/;
const TEXT_TEST_BYTES = 8192;

/** Many programs export text or HTML under a workbook's name. The library would take any bytes for that, as Latin-1. */
function exportedText(bytes: Buffer): string {
  const isControl = (byte: number) => byte < 9 || (byte > 13 && byte < 26);
  if (bytes.subarray(0, TEXT_TEST_BYTES).some(isControl)) throw new Error('不是有效的表格文件');
  return decodeText(bytes);
}

async function extractSpreadsheet(bytes: Buffer): Promise<string> {
  const xlsx = await import('@e965/xlsx');
  const workbook: WorkBook = WORKBOOK_START.test(bytes.toString('hex', 0, 4))
    ? xlsx.read(bytes, { type: 'buffer' })
    : xlsx.read(exportedText(bytes), { type: 'string', raw: true });
  const sheets = workbook.SheetNames.flatMap((name) => {
    const sheet = workbook.Sheets[name];
    return sheet ? [{ name, sheet, range: filledRange(sheet, xlsx.utils.decode_cell) }] : [];
  });
  if (sheets.every(({ range }) => !range)) return '';
  return sheets
    .map(({ name, sheet, range }) => {
      const filled = range ? { ...sheet, '!ref': xlsx.utils.encode_range(range) } : undefined;
      return `# ${name}\n${filled ? xlsx.utils.sheet_to_csv(filled, { blankrows: false, strip: true }) : ''}`;
    })
    .join('\n\n');
}

/** From the first cell to the last filled one: a sheet may claim a million empty rows. */
function filledRange(sheet: WorkSheet, decode: (address: string) => { r: number; c: number }) {
  let end: { r: number; c: number } | undefined;
  for (const [address, cell] of Object.entries(sheet)) {
    if (address.startsWith('!') || cell?.v === undefined || cell.v === '') continue;
    const { r, c } = decode(address);
    end = { r: Math.max(end?.r ?? 0, r), c: Math.max(end?.c ?? 0, c) };
  }
  return end && { s: { r: 0, c: 0 }, e: end };
}
