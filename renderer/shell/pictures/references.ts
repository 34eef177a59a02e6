// Pictures that go to a model along with a prompt: small JPEGs, upright, on white, and without metadata.
import { compressImage, readPicture } from './images';
import { reducePicture } from './pictureWorker';

export const REFERENCE_EXTS = ['jpg', 'jpeg', 'png', 'gif', 'webp'];

const LIMITS = { maxSize: 1024, quality: 0.8 };

export const reduceReference = (dataUri: string) => compressImage(dataUri, LIMITS.maxSize, LIMITS.quality);

/** Fails when the file cannot be read or holds no picture. */
export async function readReference(path: string) {
  const { source } = await readPicture(path, LIMITS.maxSize);
  return (await reducePicture(source, 'image/jpeg', LIMITS)).dataUri;
}
