// The binary document formats: how each gives its text, and what its pictures mean for it.
import type { BinaryDocument } from '#common/documents';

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
  extract: async (bytes) => (await import('./spreadsheetText')).extractSpreadsheet(bytes),
  imageNames: /xl\/media\//g,
  imageWarning: '该表格可能包含图片；当前仅提取单元格文字，图片内容不会进入会话上下文，也不会被向量化。',
};

export const documentFormats: Record<BinaryDocument, DocumentFormat> = {
  pdf: {
    parser: 'pdf',
    extract: async (bytes) => (await import('./pdfText')).extractPdf(bytes),
    imageNames: /\/Image(?![A-Za-z0-9_])/g,
    imageWarning:
      '该 PDF 可能包含图片、扫描页、截图、盖章或照片；当前仅提取可读文字，图片内容不会进入会话上下文，也不会被向量化。',
  },
  docx: {
    parser: 'docx',
    extract: async (bytes) => (await import('./wordText')).extractWord(bytes),
    imageNames: /word\/media\//g,
    imageWarning: WORD_WARNING,
  },
  doc: { parser: 'doc', extract: extractDoc, imageWarning: WORD_WARNING },
  xlsx: spreadsheet,
  xls: spreadsheet,
};

async function extractDoc(bytes: Buffer): Promise<string> {
  const { default: WordExtractor } = await import('word-extractor');
  return (await new WordExtractor().extract(bytes)).getBody();
}
