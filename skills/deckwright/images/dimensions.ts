import { hasSignature, type ImageSize, readImageSize } from '../shared/imageHeader';

function readWebpSize(bytes: Buffer): ImageSize | undefined {
  const kind = bytes.toString('latin1', 12, 16);
  if (kind === 'VP8 ') return { width: bytes.readUInt16LE(26) & 0x3fff, height: bytes.readUInt16LE(28) & 0x3fff };
  // a file with transparency, metadata or several frames
  if (kind === 'VP8X') return { width: bytes.readUIntLE(24, 3) + 1, height: bytes.readUIntLE(27, 3) + 1 };
  if (kind !== 'VP8L') return undefined;
  const bits = bytes.readUInt32LE(21);
  return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 };
}

function readOtherSize(bytes: Buffer): ImageSize | undefined {
  if (hasSignature(bytes, 'GIF')) return { width: bytes.readUInt16LE(6), height: bytes.readUInt16LE(8) };
  // a negative height says that the rows go from top to bottom
  if (hasSignature(bytes, 'BM')) return { width: bytes.readInt32LE(18), height: Math.abs(bytes.readInt32LE(22)) };
  return hasSignature(bytes, 'RIFF') && hasSignature(bytes, 'WEBP', 8) ? readWebpSize(bytes) : undefined;
}

/** The pixel size in the header of a PNG, JPEG, GIF, BMP or WebP file, whatever its name says. */
export function getImageDimensions(bytes: Buffer): ImageSize | undefined {
  try {
    return readImageSize(bytes) ?? readOtherSize(bytes);
  } catch {
    return undefined; // the header is cut off
  }
}
