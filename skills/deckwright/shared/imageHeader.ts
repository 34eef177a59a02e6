export interface ImageSize {
  width: number;
  height: number;
}

/** Whether a file holds the given characters, one for each byte, at a place. */
export function hasSignature(bytes: Buffer, signature: string, at = 0): boolean {
  return bytes.toString('latin1', at, at + signature.length) === signature;
}

/** Reads the pixel size from the header of a PNG or JPEG file; nothing for other formats and for cut-off headers. */
export function readImageSize(bytes: Buffer): ImageSize | undefined {
  if (hasSignature(bytes, '\x89PNG')) {
    return bytes.length < 24 ? undefined : { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
  }
  return hasSignature(bytes, '\xff\xd8') ? readJpegSize(bytes) : undefined;
}

/** Walks the marker segments up to the frame header of a baseline or progressive picture. */
function readJpegSize(bytes: Buffer): ImageSize | undefined {
  let position = 2;
  while (position < bytes.length - 1 && bytes[position] === 0xff) {
    const marker = bytes[position + 1] as number;
    if (marker === 0xc0 || marker === 0xc2) {
      if (position + 9 > bytes.length) return undefined;
      return { width: bytes.readUInt16BE(position + 7), height: bytes.readUInt16BE(position + 5) };
    }
    if (marker === 0xd9) return undefined;
    const isBare = marker >= 0xd0 && marker <= 0xd8; // restart marks and the start of the image carry no length
    if (!isBare && position + 4 > bytes.length) return undefined;
    position += isBare ? 2 : 2 + bytes.readUInt16BE(position + 2);
  }
  return undefined;
}
