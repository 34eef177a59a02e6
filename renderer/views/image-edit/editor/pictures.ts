// Inside the editor a picture is decoded pixels. Text is made only of what leaves the page.
import { storedFileUrl } from '#common/localFile';
import { toDataUri } from '#shell/pictures/base64';
import { decodeImage } from '#shell/pictures/images';
import { encodeAsBlob, encodeAsDataUri } from '#shell/pictures/pictureWorker';
import { drawCopy, type Size } from '#shell/pictures/surface';
import { scaleSize } from './geometry';

export interface Picture {
  pixels: ImageBitmap;
  /** The bytes that decode to these pixels, where there are some already */
  file?: Blob;
}

export const readFile = async (address: string) => (await fetch(address, { cache: 'no-store' })).blob();

/** Only an element reads SVG. From any address but a data URL, HTML inside it would forbid reading the pixels. */
export const decodeDrawing = async (file: Blob) => decodeImage(await toDataUri(file));

/** The upright picture of a stored file as it is now; a save may have written the same name again. */
export async function loadPicture(storedPath: string, failure: string): Promise<Picture> {
  const address = storedFileUrl(await api.imageGen.invoke('getAbsolutePath', storedPath), { v: Date.now() });
  try {
    const file = await readFile(address);
    if (!file.type.includes('svg')) return { pixels: await createImageBitmap(file), file };
    const drawing = await decodeDrawing(file);
    return { pixels: drawCopy(drawing, drawing).transferToImageBitmap() };
  } catch (cause) {
    throw new Error(failure, { cause });
  }
}

export const sizeOf = ({ width, height }: Size): Size => ({ width, height });

/** A PNG data URL whose longer side is `side` */
export function makeThumbnail(pixels: ImageBitmap | HTMLImageElement, side: number) {
  return encodeAsDataUri(drawCopy(pixels, scaleSize(pixels, side / Math.max(pixels.width, pixels.height))));
}

/** Holds a picture for the history, where twenty decoded photos would be a gigabyte. */
export function keepPicture({ pixels, file }: Picture) {
  let decoded: ImageBitmap | undefined = pixels;
  let packed = file && Promise.resolve(file);
  let unpacking: Promise<ImageBitmap> | undefined;
  let isWanted = true;

  async function load() {
    isWanted = true;
    if (decoded) return decoded;
    unpacking ??= unpack().finally(() => {
      unpacking = undefined;
    });
    return unpacking;
  }

  async function unpack() {
    decoded = await createImageBitmap((await packed) as Blob);
    return decoded;
  }

  /** Gives the pixels up once they are safe in a file. */
  async function putAway() {
    isWanted = false;
    try {
      packed ??= encodeAsBlob(pixels);
      await packed;
      await unpacking;
    } catch (error) {
      if (decoded === pixels) packed = undefined;
      return console.warn('[ImageEdit] a picture stays in memory:', error);
    }
    if (!isWanted) drop();
  }

  function drop() {
    decoded?.close();
    decoded = undefined;
  }

  return { peek: () => decoded, load, putAway, drop };
}
