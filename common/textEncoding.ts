declare class TextDecoder {
  constructor(encoding?: string, options?: { fatal: boolean });
  decode(bytes: Uint8Array, options?: { stream: boolean }): string;
} // pages and back end both have it

type Encoding = 'utf-8' | 'gb18030' | 'utf-16le';

export interface EncodedText {
  /** Without its mark */
  text: string;
  encoding: Encoding;
  /** The byte-order mark, by which Excel knows that a table is no GBK */
  mark: '' | '\ufeff';
}

function markedEncoding(bytes: Uint8Array): Encoding | undefined {
  if (bytes[0] === 0xff && bytes[1] === 0xfe) return 'utf-16le';
  return bytes[0] === 0xef && bytes[1] === 0xbb && bytes[2] === 0xbf ? 'utf-8' : undefined;
}

const TEST_BYTES = 8192;
const startsAsPdf = (bytes: Uint8Array) => String.fromCharCode(...bytes.subarray(0, 5)) === '%PDF-';

/** Whether a file holds no text, whatever its name says: only there do zeros come early, except in some PDF files. */
export function isBinary(bytes: Uint8Array): boolean {
  return startsAsPdf(bytes) || (markedEncoding(bytes) !== 'utf-16le' && bytes.subarray(0, TEST_BYTES).includes(0));
}

/**
 * The text of a file: UTF-8, unless its bytes are flawless in another encoding that Chinese Windows writes notes and
 * tables in. Of a file that `isCut` the last character may be missing a part.
 */
export function readText(bytes: Uint8Array, isCut = false): EncodedText {
  const marked = markedEncoding(bytes);
  const mark = marked ? '\ufeff' : '';
  const encodings: Encoding[] = marked ? [marked] : ['utf-8', 'gb18030'];
  for (const encoding of encodings) {
    try {
      return { text: new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: isCut }), encoding, mark };
    } catch {
      // not this one
    }
  }
  const encoding = marked ?? 'utf-8';
  return { text: new TextDecoder(encoding).decode(bytes), encoding, mark };
}

export function decodeText(bytes: Uint8Array, isCut = false): string {
  return readText(bytes, isCut).text;
}
