// The pictures and the size that a run sends.
import { IMAGE_SIZE_PRESETS } from '#common/pictures/imageSize';
import { encodeAsDataUri } from '#shell/pictures/pictureWorker';
import { drawCopy, fitWithin, type Size } from '#shell/pictures/surface';

/** Beyond these the image clients reduce a source anyway, and the store would keep it whole for each candidate. */
const MOST_BYTES = 100 * 1024;
const LONGEST_SIDE = 1024;

/** The nearest ratio that models know; the earlier one of two that are equally near. */
export function inferSizeKey({ width, height }: Size): string {
  const distanceOf = ({ ratio }: (typeof IMAGE_SIZE_PRESETS)[number]) => Math.abs(ratio[0] / ratio[1] - width / height);
  return IMAGE_SIZE_PRESETS.reduce((best, each) => (distanceOf(each) < distanceOf(best) ? each : best)).value;
}

async function toBase64(picture: ImageBitmap, size: Size) {
  const dataUri = await encodeAsDataUri(
    size.width === picture.width && size.height === picture.height ? picture : drawCopy(picture, size),
  );
  return dataUri.slice(dataUri.indexOf(',') + 1);
}

const isSmall = (base64: string) => (base64.length * 3) / 4 <= MOST_BYTES;

/** Source and mask as PNGs of one size, in bare Base64 */
export async function encodeUploads(source: ImageBitmap, mask: ImageBitmap) {
  const reduced = fitWithin(source, LONGEST_SIDE);
  const small = await toBase64(source, reduced);
  // Where even the reduced copy is too large, as of every photo, the whole one need not be tried.
  const whole = isSmall(small) ? await toBase64(source, source) : undefined;
  if (whole && isSmall(whole)) return { refImages: [whole], mask: await toBase64(mask, source) };
  return { refImages: [small], mask: await toBase64(mask, reduced) };
}
