// Makes reference pictures fit to be sent: small, upright, of a type that services take, and without what a camera noted
// in them.

import type { Sharp } from 'sharp';
import { messageOf } from '#common/errors';
import { imageTypeOfBytes } from '#common/pictures/imageData';
import { openImage, withoutNotes } from '#main/core/images';

const TYPES = ['image/png', 'image/jpeg', 'image/webp'];
const MAX_BYTES = 100 * 1024;
const LONG_SIDE = 1024;
const QUALITIES = [80, 65, 50];
const LAST_RESORT = { longSide: 768, quality: 65 };

export interface Reference {
  buffer: Buffer;
  mimeType: string;
  /** Its size in pixels, where shrinking has changed that. */
  resizedTo?: { width: number; height: number };
}

/** What cannot be decoded stays as it is, and the service decides. */
export async function makeSendable(reference: Reference): Promise<Reference> {
  const { buffer } = reference;
  const mimeType = imageTypeOfBytes(buffer) ?? ''; // some are named after a file's ending, or not at all
  try {
    if (buffer.length > MAX_BYTES || !TYPES.includes(mimeType)) return await shrink(buffer);
    return { buffer: Buffer.from(await withoutNotes(buffer)), mimeType };
  } catch (error) {
    console.warn('[ImageGen] reference sent unchanged:', messageOf(error));
    return reference;
  }
}

async function shrink(original: Buffer): Promise<Reference> {
  const image = await openImage(original);
  const upright = (await image.metadata()).autoOrient;
  const { data: buffer, info, quality } = await encodeSmall(image.flatten({ background: 'white' }));
  const { width, height } = info;
  console.log(
    `[ImageGen] shrinkRef: ${original.length} bytes, ${upright.width}x${upright.height}`,
    `-> ${buffer.length} bytes, ${width}x${height}, quality ${quality}`,
  );
  const isResized = width !== upright.width || height !== upright.height;
  return { buffer, mimeType: 'image/jpeg', resizedTo: isResized ? { width, height } : undefined };
}

async function encodeSmall(image: Sharp) {
  const encode = async (longSide: number, quality: number, withoutEnlargement: boolean) => {
    const resized = image.clone().resize(longSide, longSide, { fit: 'inside', withoutEnlargement });
    return { ...(await resized.jpeg({ quality }).toBuffer({ resolveWithObject: true })), quality };
  };
  for (const quality of QUALITIES) {
    const encoded = await encode(LONG_SIDE, quality, true);
    if (encoded.data.length <= MAX_BYTES) return encoded;
  }
  return encode(LAST_RESORT.longSide, LAST_RESORT.quality, false);
}
