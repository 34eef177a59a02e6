import { GifReader } from 'omggif';
import { PNG } from 'pngjs';
import { hasSignature } from '../shared/imageHeader';

/** Whether some of these pixels, four bytes each, is not opaque. */
function hasClearPixel(pixels: Uint8Array): boolean {
  for (let alpha = 3; alpha < pixels.length; alpha += 4) if (pixels[alpha] !== 255) return true;
  return false;
}

function isClearGif(bytes: Buffer): boolean {
  const gif = new GifReader(bytes);
  const pixels = new Uint8Array(gif.width * gif.height * 4);
  gif.decodeAndBlitFrameRGBA(0, pixels);
  return hasClearPixel(pixels);
}

/** Whether the page shows through a picture: most with an alpha channel are opaque. Nothing for a broken picture. */
export function showsThrough(bytes: Buffer): boolean | undefined {
  try {
    if (hasSignature(bytes, 'GIF')) return isClearGif(bytes);
    // the bit of a WebP is set only where it is true
    if (hasSignature(bytes, 'WEBPVP8L', 8)) return (bytes.readUInt8(24) & 0x10) > 0;
    if (hasSignature(bytes, 'WEBPVP8X', 8)) return (bytes.readUInt8(20) & 0x10) > 0;
    const mayBeClear = hasSignature(bytes, '\x89PNG') && (((bytes[25] ?? 0) & 4) > 0 || bytes.includes('tRNS'));
    return mayBeClear && hasClearPixel(PNG.sync.read(bytes).data);
  } catch {
    return undefined;
  }
}
