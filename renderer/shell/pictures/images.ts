import { storedFileUrl } from '#common/localFile';
import { extensionOf, fileNameOf } from '#common/paths';
import { LONGEST_ITEM_NAME } from '#common/records/gallery';
import { choosePaths } from '../files';
import { tellFailure } from '../tellFailure';
import { toDataUri } from './base64';
import { reducePicture } from './pictureWorker';
import { drawCopy, fitWithin, type Limits } from './surface';

export { dataUriToBlob, toDataUri } from './base64';

export const IMAGE_EXTS = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'svg'];

export interface LoadedImage {
  path: string;
  name: string;
  dataUri: string;
  width: number;
  height: number;
  ext: string;
}

/** Paths of the images the user chose; none when they cancelled. */
export async function pickFromLocal({ title = '选择图片', multiple = false, extensions = IMAGE_EXTS } = {}) {
  const chosen = choosePaths({
    title,
    filters: [{ name: 'Images', extensions }],
    properties: multiple ? ['openFile', 'multiSelections'] : ['openFile'],
  });
  return (await chosen.catch(tellFailure('打开文件选择器失败'))) ?? [];
}

export async function decodeImage(address: string) {
  const image = new Image();
  image.src = address;
  await image.decode();
  return image;
}

/** Workers know no SVG, and fetch nothing for us: such a picture is drawn here, on the paper that it was made for. */
async function drawInPage(address: string, maxSize: number) {
  const image = await decodeImage(address).catch((cause) => {
    throw new Error('Failed to load image for compression', { cause });
  });
  const size = fitWithin({ width: image.naturalWidth, height: image.naturalHeight }, maxSize);
  return drawCopy(image, size, '#fff').transferToImageBitmap();
}

/** The picture in that format and within the limits, whatever it was before */
export async function encodeAgain(dataUri: string, type: 'image/png' | 'image/jpeg', limits: Limits) {
  const isForWorker = /^data:(?!image\/svg)[^,]*;base64,/.test(dataUri);
  return (await reducePicture(isForWorker ? dataUri : await drawInPage(dataUri, limits.maxSize), type, limits)).dataUri;
}

export function compressImage(dataUri: string, maxSize = 1280, quality = 0.85) {
  return encodeAgain(dataUri, 'image/jpeg', { maxSize, quality });
}

/** A file in the form that a worker can decode. Only drawings are fitted into `maxSize` already. */
export async function readPicture(path: string, maxSize: number) {
  const name = fileNameOf(path) || `image-${Date.now()}`;
  const ext = extensionOf(name) || 'png';
  const answer = await fetch(storedFileUrl(path), { cache: 'no-store' });
  if (!answer.ok) throw new Error(await answer.text());
  const file = await answer.blob();
  const source = ext === 'svg' ? await drawInPage(await toDataUri(file), maxSize) : file;
  return { name, ext, source, fileSize: file.size };
}

async function loadImage(path: string, limits: Limits): Promise<LoadedImage> {
  const { name, ext, source } = await readPicture(path, limits.maxSize);
  return { path, name, ext, ...(await reducePicture(source, ext === 'png' ? 'image/png' : 'image/jpeg', limits)) };
}

/** The images at the paths, in their order. Those that cannot be read or decoded are left out. */
export async function loadAsDataUri(paths: string[], { maxSize = 1024, quality = 0.8 }: Partial<Limits> = {}) {
  const images: LoadedImage[] = [];
  for (const path of paths) {
    try {
      images.push(await loadImage(path, { maxSize, quality }));
    } catch (error) {
      console.error('[image-source] failed to load', path, error);
    }
  }
  return images;
}

/** A long stem gives way to the suffix, which tells the pictures of a series apart. */
export function addSuffix(stem: string, suffix: string, ext: string) {
  const ending = `${suffix}.${ext}`;
  return stem.slice(0, LONGEST_ITEM_NAME - ending.length) + ending;
}

/** "photo.final.png" with "_compressed" and "jpg" becomes "photo.final_compressed.jpg". */
export function buildOutputName(name: string, suffix: string, ext: string) {
  return addSuffix(name.replace(/\.[^.]+$/, '') || 'image', suffix, ext);
}
