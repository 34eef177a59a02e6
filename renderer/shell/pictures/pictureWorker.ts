// What pages ask of the picture worker.
import type { PictureJobs } from './picture.worker';
import type { Limits, PictureType } from './surface';
import { createWorkerPool } from './workerPool';

const run = createWorkerPool<PictureJobs>(
  () => new Worker(new URL('./picture.worker.ts', import.meta.url), { type: 'module' }),
);

/** The pixels are taken at the call: the canvas may be drawn on again at once, and a bitmap stays usable. */
export async function encodeAsBlob(canvas: ImageBitmapSource, type: PictureType = 'image/png', quality?: number) {
  return run('encode', await createImageBitmap(canvas), type, quality);
}

/** As `encodeAsBlob`, for what leaves the page as text */
export async function encodeAsDataUri(canvas: ImageBitmapSource, type: PictureType = 'image/png', quality?: number) {
  return run('encodeAsDataUri', await createImageBitmap(canvas), type, quality);
}

export const blobToDataUri = (blob: Blob) => run('toDataUri', blob);

/** A file, a bitmap (which is used up) or a Base64 data URL: upright, within the limits, and as a JPEG on white */
export function reducePicture(source: Blob | ImageBitmap | string, type: PictureType, limits: Limits) {
  return run('reduce', source, type, limits);
}
