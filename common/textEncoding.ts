declare class TextDecoder {
  constructor(encoding?: string, options?: { fatal: boolean });
  decode(bytes: Uint8Array, options?: { stream: boolean }): string;
} // pages and back end both have it

const TEST_BYTES = 8192;
const startsAsPdf = (bytes: Uint8Array) => String.fromCharCode(...bytes.subarray(0, 5)) === '%PDF-';
const hasUtf16Mark = (bytes: Uint8Array) => bytes[0] === 0xff && bytes[1] === 0xfe;

/** Whether a file holds no text, whatever its name says: only there do zeros come early, except in some PDF files. */
export function isBinary(bytes: Uint8Array): boolean {
  return startsAsPdf(bytes) || (!hasUtf16Mark(bytes) && bytes.subarray(0, TEST_BYTES).includes(0));
}

type Encoding = 'utf-8' | 'gb18030' | 'utf-16le';

/**
 * The text of a file: UTF-8, unless its bytes are flawless in another encoding that Chinese Windows writes notes and
 * tables in. Of a file that `isCut` the last character may be missing a part.
 */
export function readText(bytes: Uint8Array, isCut = false): { text: string; encoding: Encoding } {
  const encodings: Encoding[] = hasUtf16Mark(bytes) ? ['utf-16le'] : ['utf-8', 'gb18030'];
  for (const encoding of encodings) {
    try {
      return { text: new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: isCut }), encoding };
    } catch {
      // not this one
    }
  }
  return { text: new TextDecoder().decode(bytes), encoding: 'utf-8' };
}

export function decodeText(bytes: Uint8Array, isCut = false): string {
  return readText(bytes, isCut).text;
}
