import { tellFailure } from '../tellFailure';
import { decodeBase64 } from './base64';
import { stripImageMetadata } from './imageMetadata';

export const IMAGE_EXTS = ['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'svg'];

export interface LoadedImage {
  path: string;
  name: string;
  dataUri: string;
  width: number;
  height: number;
  ext: string;
}

interface Limits {
  /** Longest side in pixels */
  maxSize: number;
  /** Of a JPEG, 0 to 1 */
  quality: number;
}

/** Paths of the images the user chose; none when they cancelled. */
export async function pickFromLocal({ title = '选择图片', multiple = false } = {}) {
  const answer = await api.dialog.openFile({
    title,
    filters: [{ name: 'Images', extensions: IMAGE_EXTS }],
    properties: multiple ? ['openFile', 'multiSelections'] : ['openFile'],
  });
  if (answer.error) tellFailure('打开文件选择器失败')(new Error(answer.error));
  return answer.canceled ? [] : (answer.filePaths ?? []);
}

async function decode(dataUri: string) {
  const image = new Image();
  image.src = dataUri;
  try {
    await image.decode();
  } catch (cause) {
    throw new Error('Failed to load image for compression', { cause });
  }
  return image;
}

export function toDataUri(blob: Blob) {
  return new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(blob);
  });
}

/** Decodes the picture as it is, so that its orientation and colours apply; only the new file loses its metadata. */
async function encodeAgain(dataUri: string, type: 'image/png' | 'image/jpeg', { maxSize, quality }: Limits) {
  const image = await decode(dataUri);
  const scale = Math.min(1, maxSize / image.naturalWidth, maxSize / image.naturalHeight);
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(image.naturalWidth * scale);
  canvas.height = Math.round(image.naturalHeight * scale);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('Failed to load image for sizing');
  if (type === 'image/jpeg' || dataUri.startsWith('data:image/svg')) {
    context.fillStyle = '#fff'; // a JPEG shows what is transparent as black, and drawings are made for paper
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, type, quality));
  if (!blob) throw new Error('Failed to load image for sizing');
  return { dataUri: stripImageMetadata(await toDataUri(blob)), width: canvas.width, height: canvas.height };
}

/** A JPEG of the picture within the limits, whatever it was before */
export async function compressImage(dataUri: string, maxSize = 1280, quality = 0.85) {
  return (await encodeAgain(dataUri, 'image/jpeg', { maxSize, quality })).dataUri;
}

async function loadImage(path: string, limits: Limits): Promise<LoadedImage> {
  const name = path.split(/[/\\]/).at(-1) || `image-${Date.now()}`;
  const ext = (name.includes('.') && name.split('.').at(-1)?.toLowerCase()) || 'png';
  const subtype = { jpg: 'jpeg', svg: 'svg+xml' }[ext] ?? ext;
  const source = `data:image/${subtype};base64,${await api.chat.invoke('readFileBase64', path)}`;
  const image = await encodeAgain(source, subtype === 'png' ? 'image/png' : 'image/jpeg', limits);
  return { path, name, ext, ...image };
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

export function dataUriToBlob(dataUri: string) {
  const comma = dataUri.indexOf(',');
  const type = /^data:([^;,]+)/.exec(dataUri)?.[1] ?? 'application/octet-stream';
  return new Blob([decodeBase64(dataUri.slice(comma + 1))], { type });
}

/** "photo.final.png" with "_compressed" and "jpg" becomes "photo.final_compressed.jpg". */
export function buildOutputName(name: string, suffix: string, ext: string) {
  return `${name.replace(/\.[^.]+$/, '') || 'image'}${suffix}.${ext}`;
}
