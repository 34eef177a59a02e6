// Decodes, paints and encodes for the local tools.
import { toDataUri } from '#shell/pictures/base64';
import { drawCopy, encodeSurface, fitWithin, type PictureType, withDecoded } from '#shell/pictures/surface';
import { serveJobs } from '#shell/pictures/workerPool';
import { encodeGifFrame, type GifFrameOptions } from '../gif/gifFrame';
import { heldSize, type ToolLimits } from './heldSize';
import { paintScene, type Scene } from './scene';

const THUMBNAIL_SIZE = 320;

/**
 * The type also limits the size: see `encode`.
 */
export interface Encoding {
  type: PictureType;
  quality?: number;
}

/**
 * Looks at the content and not at the declared type. `getUint16` reads the high byte first, so the
 * bytes ff d8 that open a JPEG compare as 0xffd8.
 */
const startsAsJpeg = async (file: Blob) => new DataView(await file.slice(0, 2).arrayBuffer()).getUint16(0) === 0xffd8;

/** Only a PNG keeps its transparency. A file that needs neither scaling nor white beneath it is kept as it is. */
function load(source: Blob | ImageBitmap, isPng: boolean, limits: ToolLimits) {
  // A bitmap has no file to keep, so it is always encoded. Without `isPng`, a fitting JPEG is kept
  // but a fitting PNG is redrawn on white. The thumbnail is drawn from the decoded picture, not
  // from the new bytes, and is a WebP for a PNG because a JPEG would lose the transparency.
  return withDecoded(source, async (picture) => {
    const size = heldSize(picture, limits);
    const background = isPng ? undefined : '#fff';
    const fits = size.width === picture.width && size.height === picture.height;
    const isUsable = source instanceof Blob && fits && (isPng || (await startsAsJpeg(source)));
    const type = isPng ? 'image/png' : 'image/jpeg';
    const bytes = isUsable ? source : await encodeSurface(drawCopy(picture, size, background), type, limits.quality);
    const small = drawCopy(picture, fitWithin(size, THUMBNAIL_SIZE), background);
    const thumbnail = await toDataUri(await encodeSurface(small, isPng ? 'image/webp' : type, 0.85));
    return { bytes, thumbnail, ...size };
  });
}

/** No WebP has a longer side. */
const LONGEST_WEBP = 16_383;

/**
 * A scene of 1000 by 20,000 becomes a WebP about 819 wide and 16,383 high, while other types keep
 * its size.
 */
async function encode(scene: Scene, { type, quality }: Encoding, wantedSize = Infinity) {
  const maxSize = type === 'image/webp' ? Math.min(wantedSize, LONGEST_WEBP) : wantedSize;
  return encodeSurface((await paintScene(scene, withDecoded, { maxSize })).canvas, type, quality);
}

/**
 * `inWorker` calls these by name, so names and parameters are the contract with the window's side.
 */
const jobs = {
  load,
  /** The bytes that the file would have */
  measure: async (scene: Scene, encoding: Encoding) => (await encode(scene, encoding)).size,
  // Inside the function, `toDataUri` is the import and not this job.
  toDataUri: async (scene: Scene, encoding: Encoding, maxSize?: number) =>
    toDataUri(await encode(scene, encoding, maxSize)),
  // The bitmap takes over the canvas's pixels without encoding them, as previews and slicing need
  // no file.
  toBitmap: async (scene: Scene, maxSize: number) =>
    (await paintScene(scene, withDecoded, { maxSize })).canvas.transferToImageBitmap(),
  toGifFrame: async (scene: Scene, options: GifFrameOptions) =>
    encodeGifFrame(await paintScene(scene, withDecoded), options),
  reduce: (bytes: Blob, maxSize: number) =>
    withDecoded(bytes, (picture) => drawCopy(picture, fitWithin(picture, maxSize)).transferToImageBitmap()),
};
/**
 * Imported as a type only, so the window never runs the worker's code.
 */
export type ToolkitJobs = typeof jobs;
serveJobs(jobs);
