import { decodeBase64, encodeBase64 } from './base64';

const PNG_SIGNATURE = [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a];
const PNG_METADATA = new Set(['iCCP', 'iTXt', 'tEXt', 'zTXt', 'eXIf']);

/** The parts of the file to keep, as views on its bytes; nothing when its structure is not understood. */
type Kept = Uint8Array[] | undefined;

function keepOfPng(bytes: Uint8Array): Kept {
  if (!PNG_SIGNATURE.every((byte, index) => bytes[index] === byte)) return undefined;
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const kept = [bytes.subarray(0, 8)];
  for (let at = 8; at + 8 <= bytes.length; ) {
    const end = at + 12 + view.getUint32(at);
    if (end > bytes.length) return undefined;
    const type = String.fromCharCode(...bytes.subarray(at + 4, at + 8));
    if (!PNG_METADATA.has(type)) kept.push(bytes.subarray(at, end));
    if (type === 'IEND') break;
    at = end;
  }
  return kept;
}

/** Image data hold no bare FF D9: an FF in them is always followed by a byte that belongs to it. */
function endOfScan(bytes: Uint8Array, start: number) {
  let at = start;
  while (at < bytes.length) {
    if (bytes[at] !== 0xff) at += 1;
    else if (bytes[at + 1] === 0xd9) return at + 2;
    else at += 2;
  }
  return bytes.length;
}

function keepOfJpeg(bytes: Uint8Array): Kept {
  if (bytes.length < 4 || bytes[0] !== 0xff || bytes[1] !== 0xd8) return undefined;
  const kept = [bytes.subarray(0, 2)];
  let at = 2;
  while (at + 2 <= bytes.length) {
    if (bytes[at] !== 0xff) return undefined;
    while (bytes[at] === 0xff && at < bytes.length - 1) at += 1;
    const code = bytes[at] ?? 0;
    const marker = bytes.subarray(at - 1, at + 1);
    at += 1;
    if (code === 0xd9) return [...kept, marker];
    if ((code >= 0xd0 && code <= 0xd7) || code === 0x01) {
      kept.push(marker);
      continue;
    }
    const length = ((bytes[at] ?? 0) << 8) | (bytes[at + 1] ?? 0);
    const end = at + length;
    if (length < 2 || end > bytes.length) return undefined;
    const isMetadata = (code >= 0xe0 && code <= 0xef) || code === 0xfe;
    if (!isMetadata) kept.push(bytes.subarray(at - 2, end));
    if (code === 0xda) return [...kept, bytes.subarray(end, endOfScan(bytes, end))];
    at = end;
  }
  return kept;
}

function decode(base64: string) {
  try {
    return decodeBase64(base64);
  } catch {
    return undefined;
  }
}

/**
 * The same JPEG or PNG data URL without camera and location data, comments and colour profiles. Whole segments are
 * dropped; the picture itself is never decoded. Whatever is not understood comes back unchanged.
 */
export function stripImageMetadata(dataUri: string) {
  const header = /^data:image\/(jpeg|jpg|png);base64,/i.exec(dataUri);
  if (!header) return dataUri;
  const bytes = decode(dataUri.slice(header[0].length));
  if (!bytes) return dataUri;
  const type = header[1]?.toLowerCase() === 'png' ? 'png' : 'jpeg';
  const kept = type === 'png' ? keepOfPng(bytes) : keepOfJpeg(bytes);
  return kept ? `data:image/${type};base64,${encodeBase64(kept)}` : dataUri;
}
