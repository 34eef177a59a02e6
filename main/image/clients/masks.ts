// Fits the mask of an order to the pictures and the service that it goes with.
import type { Matrix4x4, Sharp } from 'sharp';
import { messageOf } from '#common/errors';
import { openImage } from '#main/core/images';

/** What cannot be decoded stays as it is, and the service decides. */
async function change(mask: Buffer, steps: (image: Sharp) => Sharp): Promise<Buffer> {
  try {
    return await steps(await openImage(mask))
      .png()
      .toBuffer();
  } catch (error) {
    console.warn('[ImageGen] mask sent unchanged:', messageOf(error));
    return mask;
  }
}

/** A mask must have the size of the picture that it covers. Its edges stay hard. */
export function fitMask(mask: Buffer, { width, height }: { width: number; height: number }): Promise<Buffer> {
  return change(mask, (image) => image.resize(width, height, { fit: 'fill', kernel: 'nearest' }));
}

/** Colours stay, and of the full opacity as much goes as the pixel is bright. */
const OPAQUE_WHERE_DARK: Matrix4x4 = [
  [1, 0, 0, 0],
  [0, 1, 0, 0],
  [0, 0, 1, 0],
  [-0.25, -0.5, -0.25, 1],
];

/** GPT image models paint where a mask is transparent; ours is white there. */
export async function clearWhiteOfMask(mask: Buffer): Promise<Buffer> {
  const opaque = await change(mask, (image) => image.removeAlpha().ensureAlpha());
  return change(opaque, (image) => image.recomb(OPAQUE_WHERE_DARK));
}
