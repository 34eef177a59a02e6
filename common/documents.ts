import { extensionOf } from './paths';

/** Those whose text has to be taken out of them; any other file is read as the text that it is. */
export const BINARY_DOCUMENTS = ['pdf', 'doc', 'docx', 'xls', 'xlsx'] as const;

export type BinaryDocument = (typeof BINARY_DOCUMENTS)[number];

export function isBinaryDocument(path: string): boolean {
  return (BINARY_DOCUMENTS as readonly string[]).includes(extensionOf(path));
}

export type DocumentErrorCode =
  'READ_ERROR' | 'TOO_LARGE' | 'UNSUPPORTED_FORMAT' | 'PARSE_ERROR' | 'NO_EXTRACTABLE_TEXT';

export interface DocumentFeatures {
  hasImages: boolean;
  /** Absent where pictures cannot be counted. */
  imageCount?: number;
  /** Length of the text before it was cut. */
  textLength?: number;
}

/** What became of a document, good or bad. */
export interface DocumentParseResult {
  ok: boolean;
  text: string;
  /** Lower case, without the dot. */
  ext: string;
  /** Bytes. */
  size: number;
  parser: 'pdf' | 'docx' | 'doc' | 'xlsx' | 'utf8' | 'unsupported' | 'error';
  truncated?: boolean;
  /** Ready to be shown. */
  error?: string;
  errorCode?: DocumentErrorCode;
  warnings?: string[];
  features?: DocumentFeatures;
}

/** A document that is no file of this machine, or whose path the page does not know. */
export interface DocumentBuffer {
  buffer: Uint8Array;
  /** Lower case, without the dot. */
  ext: string;
}
