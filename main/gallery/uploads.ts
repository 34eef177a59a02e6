import { randomUUID } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { join } from 'node:path';
import { type GalleryItem, LONGEST_ITEM_NAME } from '#common/records/gallery';
import { replaceFile } from '#main/core/files';
import { decodeImageDataUrl } from '#main/core/images';
import { getDataDir } from '#main/core/installation/dataDir';
import { addFile, getItem, renameItem } from './items';

const UPLOADS_DIR = 'gallery-uploads';
const EXTENSIONS = ['png', 'jpg', 'webp', 'gif', 'bmp'];
const LINE_BREAK = /[\r\n\u2028\u2029]/;

/** Stores an image that a page holds, and files it; null when the text is no image or cannot be written. */
export async function addFromDataUri(
  categoryId: string,
  dataUri: string,
  displayName?: string,
): Promise<GalleryItem | null> {
  const { bytes, extension = '' } = decodeImageDataUrl(dataUri) ?? {};
  if (!bytes?.length || !EXTENSIONS.includes(extension) || LINE_BREAK.test(dataUri)) return null;

  const folder = join(getDataDir(), UPLOADS_DIR);
  const path = join(folder, `${Date.now()}_${randomUUID().slice(0, 8)}.${extension}`);
  try {
    await mkdir(folder, { recursive: true });
    await replaceFile(path, bytes);
  } catch (error) {
    console.error('addFromDataUri write failed:', error);
    return null;
  }

  const item = addFile(categoryId, path);
  const label = displayName?.trim().slice(0, LONGEST_ITEM_NAME);
  if (!item || !label) return item;
  renameItem(item.id, label.toLowerCase().endsWith(`.${extension}`) ? label : `${label}.${extension}`);
  return getItem(item.id);
}
