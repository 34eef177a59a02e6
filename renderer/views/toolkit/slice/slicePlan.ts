/*
 * Turns the slices of a picture into outputs that are named at once but made only when asked for.
 * Each `make` cuts its rectangle out of one shared bitmap and encodes it in a type chosen from the
 * picture.
 */
import { addSuffix, buildOutputName } from '#shell/pictures/images';
import { encodeAsDataUri } from '#shell/pictures/pictureWorker';
import { withDecoded } from '#shell/pictures/surface';
import { EXTENSIONS, encodingLike, type Output, type SavePlan } from '../frame/outputs';
import type { Picture } from '../frame/pictureList';
import { sceneOf } from '../painting/scene';
import { inWorker } from '../painting/work';
import type { Slice } from './slices';

/** The picture is decoded once, when the first slice is made. */
export function slicePlan(picture: Picture, slices: Slice[]): SavePlan {
  const { type, quality } = encodingLike(picture);
  const ext = EXTENSIONS[type];
  let decoded: Promise<ImageBitmap> | undefined;

  const outputs = slices.map(({ x, y, w, h, row, col }): Output => {
    const suffix = `_r${row + 1}c${col + 1}`;
    return {
      name: (typed) => (typed ? addSuffix(typed, suffix, ext) : buildOutputName(picture.name, suffix, ext)),
      async make() {
        // The promise is stored, not its result, so overlapping calls share one decoding.
        // Unlimited size matters: slices are in the picture's own pixels, and a reduced bitmap
        // would shift them.
        decoded ??= inWorker('toBitmap', sceneOf(picture), Infinity);
        const cut = await createImageBitmap(await decoded, x, y, w, h);
        return withDecoded(cut, () => encodeAsDataUri(cut, type, quality));
      },
    };
  });
  return { defaultName: `切图_${picture.name.replace(/\.[^.]+$/, '')}`, outputs };
}
