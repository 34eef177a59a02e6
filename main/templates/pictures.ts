// The pictures of templates. Those that arrive as data URLs become files of ours; every other address is only kept.
import { randomUUID } from 'node:crypto';
import { mkdir, rm } from 'node:fs/promises';
import { isAbsolute, join, resolve, sep } from 'node:path';
import { listOf } from '#common/loose';
import { isWebAddress } from '#common/paths';
import { type CreativeTemplate, TEMPLATE_LIMITS } from '#common/records/creativeTemplate';
import { replaceFile } from '#main/core/files';
import { decodeImageDataUrl } from '#main/core/images';
import { getDataDir } from '#main/core/installation/dataDir';

const UPLOAD_DIR_NAME = 'creative-template-uploads';
/** Every other type whose name is one word is stored as "png". */
const KEPT_EXTENSIONS = ['jpg', 'webp', 'gif'];

export type Pictures = Partial<Pick<CreativeTemplate, 'cover_image' | 'source_image' | 'example_ref_images'>>;

const uploadFolder = () => resolve(getDataDir(), UPLOAD_DIR_NAME);

export function picturesOf({ cover_image = '', source_image = '', example_ref_images = [] }: Pictures): string[] {
  return [cover_image, source_image, ...example_ref_images].filter(Boolean);
}

function normalizeRefImages(value: unknown): string[] {
  const texts = listOf(value).flatMap((member) => (typeof member === 'string' && member.trim()) || []);
  return [...new Set(texts)].slice(0, TEMPLATE_LIMITS.pictures);
}

/**
 * Turns the given pictures into what a row holds, and then lets `write` store that row in one step. When it throws or
 * finds no row, the files made for it go again.
 */
export async function withStoredPictures<Row>(given: Pictures, write: (stored: Pictures) => Row): Promise<Row> {
  const made: string[] = [];

  async function persist(address: string): Promise<string> {
    if (!address.startsWith('data:')) return address;
    const { bytes, extension = '' } = decodeImageDataUrl(address) ?? {};
    if (!bytes || /[^a-z]/.test(extension)) return '';
    const name = `${Date.now()}_${randomUUID().slice(0, 8)}.${KEPT_EXTENSIONS.includes(extension) ? extension : 'png'}`;
    const path = join(uploadFolder(), name);
    made.push(path);
    await mkdir(uploadFolder(), { recursive: true });
    await replaceFile(path, bytes);
    return path;
  }

  let row: Row | undefined;
  try {
    const stored: Pictures = {};
    for (const field of ['cover_image', 'source_image'] as const) {
      if (given[field] !== undefined) stored[field] = await persist(given[field] || '');
    }
    if (given.example_ref_images !== undefined) {
      const examples: string[] = [];
      for (const address of normalizeRefImages(given.example_ref_images)) examples.push(await persist(address));
      stored.example_ref_images = examples.filter(Boolean);
    }
    row = write(stored);
    return row;
  } finally {
    if (!row) await removeUploads(made);
  }
}

/** Removes those of the pictures that are files of ours. What the user keeps elsewhere is never touched. */
export async function removeUploads(addresses: string[]): Promise<void> {
  const paths = addresses.filter(isAbsolute).map((address) => resolve(address));
  const ours = paths.filter((path) => path.startsWith(uploadFolder() + sep));
  await Promise.allSettled(ours.map((path) => rm(path)));
}

/**
 * What may be kept of a picture address from the cloud. A local path would later be read and uploaded, and an upload
 * takes "DATA:image/../…" for one.
 */
export function isOutsidePicture(address: unknown): address is string {
  return isWebAddress(address) || (typeof address === 'string' && address.startsWith('data:image/'));
}
