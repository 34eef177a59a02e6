declare class TextDecoder {
  constructor(encoding?: string, options?: { fatal: boolean });
  decode(bytes: Uint8Array, options?: { stream: boolean }): string;
} // pages and back end both have it

const TEST_BYTES = 8192;
const hasUtf16Mark = (bytes: Uint8Array) => bytes[0] === 0xff && bytes[1] === 0xfe;

/** Whether a file holds no text, whatever its name says: only there do zeros come early. */
export function isBinary(bytes: Uint8Array): boolean {
  return !hasUtf16Mark(bytes) && bytes.subarray(0, TEST_BYTES).includes(0);
}

/**
 * The text of a file: UTF-8, unless its bytes are flawless in another encoding that Chinese Windows writes notes and
 * tables in. Of a file that `isCut` the last character may be missing a part.
 */
export function decodeText(bytes: Uint8Array, isCut = false): string {
  for (const encoding of hasUtf16Mark(bytes) ? ['utf-16le'] : ['utf-8', 'gb18030']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: isCut });
    } catch {
      // not this one
    }
  }
  return new TextDecoder().decode(bytes);
}
