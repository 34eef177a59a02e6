declare class TextDecoder {
  constructor(encoding?: string, options?: { fatal: boolean });
  decode(bytes: Uint8Array, options?: { stream: boolean }): string;
} // pages and back end both have it

/**
 * The text of a file: UTF-8, unless its bytes are flawless in another encoding that Chinese Windows writes notes and
 * tables in. Of a file that `isCut` the last character may be missing a part.
 */
export function decodeText(bytes: Uint8Array, isCut = false): string {
  const hasUtf16Mark = bytes[0] === 0xff && bytes[1] === 0xfe;
  for (const encoding of hasUtf16Mark ? ['utf-16le'] : ['utf-8', 'gb18030']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes, { stream: isCut });
    } catch {
      // not this one
    }
  }
  return new TextDecoder().decode(bytes);
}
