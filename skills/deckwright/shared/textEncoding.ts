/** The text of a file: UTF-8, unless its bytes are flawless in another encoding that Chinese Windows and Excel write. */
export function decodeText(bytes: Buffer): string {
  const hasUtf16Mark = bytes[0] === 0xff && bytes[1] === 0xfe;
  for (const encoding of hasUtf16Mark ? ['utf-16le'] : ['utf-8', 'gb18030']) {
    try {
      return new TextDecoder(encoding, { fatal: true }).decode(bytes);
    } catch {
      // not this one
    }
  }
  return new TextDecoder().decode(bytes);
}
