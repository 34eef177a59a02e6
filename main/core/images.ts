// Reads and writes pictures. Everything that needs pixels in the back end goes through here.
import { open, readFile } from 'node:fs/promises';
import type { Sharp } from 'sharp';
import { decodeBmp, isBmp } from '#common/pictures/bmp';

async function loadCodec() {
  const { default: sharp } = await import('sharp');
  sharp.cache(false); // it would remember files by their names, and show a picture as it was before it changed
  return sharp;
}

/**
 * Opens a picture, given as a path or as the file's bytes, for further steps of the codec: upright, whatever the
 * camera noted, and as complete as a browser would show it. An SVG becomes pixels at its own size. Of an animation comes
 * the first picture, unless it is asked for.
 */
export async function openImage(source: string | Uint8Array, { animated = false } = {}): Promise<Sharp> {
  const codec = await loadCodec();
  const start = typeof source === 'string' ? await readStart(source) : source;
  if (!isBmp(start)) return codec(source, { failOn: 'none', animated }).autoOrient();
  const { width, height, data } = decodeBmp(typeof source === 'string' ? await readFile(source) : source);
  return codec(data, { raw: { width, height, channels: 4 } });
}

async function readStart(path: string): Promise<Uint8Array> {
  const file = await open(path);
  try {
    return (await file.read(new Uint8Array(2), 0, 2, 0)).buffer;
  } finally {
    await file.close();
  }
}

/** The file that a page has sent as text, with its type as an extension; nothing for another text, or an empty one. */
export function decodeImageDataUrl(text: string): { bytes: Buffer; extension: string } | undefined {
  const [head, subtype = ''] = /^data:image\/([a-z0-9+.-]+);base64,(?=.)/i.exec(text) ?? [];
  if (!head) return undefined;
  const extension = subtype.toLowerCase().replace(/^jpeg$/, 'jpg');
  return { bytes: Buffer.from(text.slice(head.length), 'base64'), extension };
}

const JPEG_QUALITIES = [85, 70, 55];

type FittedImage = { bytes: Uint8Array; compressed: boolean } | { error: 'cannot_decode' | 'still_too_large' };

/**
 * Makes a picture fit to be published under a size limit: without what a camera or an editor noted in it, such as the
 * place. One that has no such notes, and fits, stays as it is; a larger one becomes the best JPEG that fits: upright, on
 * white, and with all its pixels.
 */
export async function preparePublished(bytes: Uint8Array, maxBytes: number): Promise<FittedImage> {
  const plain = bytes.length <= maxBytes && (await withoutNotes(bytes).catch(() => undefined));
  if (plain && plain.length <= maxBytes) return { bytes: plain, compressed: false };
  let error: 'cannot_decode' | 'still_too_large' = 'cannot_decode';
  for (const quality of JPEG_QUALITIES) {
    const jpeg = await openImage(bytes)
      .then((image) => image.flatten({ background: '#fff' }).jpeg({ quality }).toBuffer())
      .catch(() => undefined);
    if (!jpeg) continue;
    if (jpeg.length <= maxBytes) return { bytes: jpeg, compressed: true };
    error = 'still_too_large';
  }
  return { error };
}

/** A picture with EXIF or XMP is drawn anew in its own format, upright and without them. */
export async function withoutNotes(bytes: Uint8Array): Promise<Uint8Array> {
  const found = await openImage(bytes)
    .then((image) => image.metadata())
    .catch(() => undefined); // no picture, which notes nothing
  const { exif, xmp, comments = [] } = found ?? {};
  const hasProfile = comments.some(({ keyword }) => keyword.startsWith('Raw profile')); // EXIF as text, in some PNGs
  if (!exif && !xmp && !hasProfile) return bytes;
  const lossy = { quality: 90, force: false };
  const image = await openImage(bytes, { animated: true });
  return image.jpeg(lossy).webp(lossy).png({ adaptiveFiltering: true, force: false }).toBuffer();
}
