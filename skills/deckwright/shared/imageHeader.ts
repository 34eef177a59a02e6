export interface ImageSize {
  width: number;
  height: number;
}

/** Whether a file holds the given characters, one for each byte, at a place. */
export function hasSignature(bytes: Buffer, signature: string, at = 0): boolean {
  return bytes.toString('latin1', at, at + signature.length) === signature;
}

/** The media type of a picture that pages can hold, whatever its name says; nothing for any other file. */
export function mediaTypeOf(bytes: Buffer): string | undefined {
  if (hasSignature(bytes, '\x89P')) return 'image/png';
  if (hasSignature(bytes, '\xff\xd8')) return 'image/jpeg';
  if (hasSignature(bytes, 'GIF')) return 'image/gif';
  return hasSignature(bytes, 'RIFF') && hasSignature(bytes, 'WEBP', 8) ? 'image/webp' : undefined;
}

/** The size in which a PNG or JPEG picture is seen; nothing for other formats and for cut-off headers. */
export function readImageSize(bytes: Buffer): ImageSize | undefined {
  if (hasSignature(bytes, '\x89PNG')) {
    return bytes.length < 24 ? undefined : { width: bytes.readUInt32BE(16), height: bytes.readUInt32BE(20) };
  }
  return hasSignature(bytes, '\xff\xd8') ? readJpegSize(bytes) : undefined;
}

/** The marker segments of a JPEG picture up to its pixels. */
function* segmentsOf(bytes: Buffer): Generator<{ marker: number; start: number }> {
  let start = 2;
  while (start < bytes.length - 1 && bytes[start] === 0xff) {
    const marker = bytes[start + 1] as number;
    if (marker === 0xd9) return;
    yield { marker, start };
    const isBare = marker >= 0xd0 && marker <= 0xd8; // restart marks and the start of the image carry no length
    if (!isBare && start + 4 > bytes.length) return;
    start += isBare ? 2 : 2 + bytes.readUInt16BE(start + 2);
  }
}

/** Reads the frame header of a baseline or progressive picture. */
function readJpegSize(bytes: Buffer): ImageSize | undefined {
  for (const { marker, start } of segmentsOf(bytes)) {
    if (marker !== 0xc0 && marker !== 0xc2) continue;
    if (start + 9 > bytes.length) return undefined;
    const [height, width] = [bytes.readUInt16BE(start + 5), bytes.readUInt16BE(start + 7)];
    const isOnItsSide = (findOrientation(bytes)?.value ?? 1) > 4;
    return isOnItsSide ? { width: height, height: width } : { width, height };
  }
  return undefined;
}

/** How a JPEG's pixels have to be turned and mirrored, from 1 (not at all) to 8, and the byte that says so. */
export function findOrientation(bytes: Buffer): { value: number; at: number } | undefined {
  if (!hasSignature(bytes, '\xff\xd8')) return undefined;
  for (const { marker, start } of segmentsOf(bytes)) {
    if (marker !== 0xe1 || !hasSignature(bytes, 'Exif\0\0', start + 4)) continue;
    try {
      return findOrientationTag(bytes, start + 10);
    } catch {
      return undefined; // its tags lead out of the file
    }
  }
  return undefined;
}

function findOrientationTag(bytes: Buffer, tagsStart: number) {
  const isLittleEndian = hasSignature(bytes, 'II', tagsStart);
  const short = (at: number) => (isLittleEndian ? bytes.readUInt16LE(at) : bytes.readUInt16BE(at));
  const long = (at: number) => (isLittleEndian ? bytes.readUInt32LE(at) : bytes.readUInt32BE(at));
  const directory = tagsStart + long(tagsStart + 4);
  const count = short(directory);
  for (let index = 0; index < count; index += 1) {
    const tag = directory + 2 + index * 12;
    if (short(tag) !== 0x0112) continue;
    const at = tag + (isLittleEndian ? 8 : 9);
    return { value: bytes.readUInt8(at), at };
  }
  return undefined;
}
