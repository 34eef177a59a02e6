// Encodes pictures in a thread of its own: a photo would stop the page for a second or more.
import { dataUriToBlob, toDataUri } from './base64';
import { stripImageMetadata } from './imageMetadata';
import { drawCopy, encodeSurface, fitWithin, type Limits, type PictureType, withDecoded } from './surface';
import { serveJobs } from './workerPool';

function encode(picture: ImageBitmap, type: PictureType, quality?: number) {
  return withDecoded(picture, () => encodeSurface(drawCopy(picture, picture), type, quality));
}

async function encodeAsDataUri(picture: ImageBitmap, type: PictureType, quality?: number) {
  return toDataUri(await encode(picture, type, quality));
}

/** Decodes the picture as it is, so that its orientation and colours apply; only the new file loses its metadata. */
function reduce(source: Blob | ImageBitmap | string, type: PictureType, { maxSize, quality }: Limits) {
  async function encodeAgain(picture: ImageBitmap) {
    const size = fitWithin(picture, maxSize);
    const background = type === 'image/jpeg' ? '#fff' : undefined; // a JPEG shows what is transparent as black
    const file = await encodeSurface(drawCopy(picture, size, background), type, quality);
    return { dataUri: stripImageMetadata(await toDataUri(file)), ...size };
  }
  const bytes = typeof source === 'string' ? dataUriToBlob(source) : source;
  return withDecoded(bytes, encodeAgain, 'Failed to load image for compression');
}

const jobs = { encode, encodeAsDataUri, reduce, toDataUri };
export type PictureJobs = typeof jobs;
serveJobs(jobs);
