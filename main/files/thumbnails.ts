// Small previews of pictures, kept in the data directory. A page never waits for one: it gets a placeholder first.

import { createHash } from 'node:crypto';
import { mkdir, readFile, stat } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import type { ThumbnailPreloadResult } from '#common/files';
import { oneAtATime } from '#common/queues';
import { replaceFile } from '#main/core/files';
import { openImage } from '#main/core/images';
import { getDataDir } from '#main/core/installation/dataDir';
import { getAbsolutePath } from './paths';

const THUMB_DIR = '.thumb-cache';
const THUMB_MAX = 360;
const QUALITY = 85;
/** Lets other work run between two thumbnails. */
const PAUSE_MS = 16;

interface Picture {
  bytes: Uint8Array;
  contentType: string;
}

const placeholder: Picture = {
  contentType: 'image/svg+xml',
  bytes: Buffer.from(
    '<svg xmlns="http://www.w3.org/2000/svg" width="32" height="32" viewBox="0 0 32 32">' +
      '<rect width="32" height="32" fill="#f1f5f9"/>' +
      '<rect x="6" y="7" width="20" height="18" rx="3" fill="#e2e8f0"/>' +
      '<path d="M8 22l5-6 4 4 3-3 4 5" fill="none" stroke="#cbd5e1" stroke-width="1.5" stroke-linejoin="round"/>' +
      '<circle cx="20.5" cy="12.5" r="2.5" fill="#cbd5e1"/>' +
      '</svg>',
  ),
};

export function getThumbnailPlaceholderBytes(): Picture {
  return placeholder;
}

/** Where a file's thumbnail lies, undefined when there is no such file. A changed file gets another one. */
async function cachePath(absPath: string): Promise<string | undefined> {
  const source = await stat(absPath).catch(() => undefined);
  if (!source) return undefined;
  const key = createHash('sha1')
    .update(`${getAbsolutePath(absPath)}|${source.mtimeMs}`)
    .digest('hex');
  return join(getDataDir(), THUMB_DIR, `${key}.jpg`);
}

async function hasThumbnail(absPath: string): Promise<boolean> {
  const cached = await cachePath(absPath);
  if (!cached) return false;
  return stat(cached).then(
    ({ size }) => size > 0, // a power cut may have emptied it
    () => false,
  );
}

export async function getThumbnailBytes(absPath: string, generateIfMissing = true): Promise<Picture | undefined> {
  const cached = await cachePath(absPath);
  if (!cached) return undefined;
  const bytes = await readFile(cached).catch(() => undefined);
  if (bytes?.length) return { bytes, contentType: 'image/jpeg' };
  return generateIfMissing ? generateThumbnailBytes(absPath) : undefined;
}

/** Makes and stores a thumbnail; undefined when the file is no picture that can be decoded. */
export async function generateThumbnailBytes(absPath: string): Promise<Picture | undefined> {
  try {
    const cached = await cachePath(absPath); // named before the file is read, so that a change meanwhile is noticed
    const image = await openImage(absPath);
    const bytes = await image
      .resize({ width: THUMB_MAX, height: THUMB_MAX, fit: 'inside', withoutEnlargement: true })
      .flatten({ background: '#fff' })
      .jpeg({ quality: QUALITY })
      .toBuffer();
    if (cached) await store(cached, bytes);
    return { bytes, contentType: 'image/jpeg' };
  } catch (error) {
    console.error('[thumbnail] generate failed for', absPath, error);
    return undefined;
  }
}

async function store(path: string, bytes: Uint8Array): Promise<void> {
  try {
    await mkdir(dirname(path), { recursive: true });
    await replaceFile(path, bytes, { flush: false });
  } catch {
    // it can be shown all the same, and is made again next time
  }
}

const waiting = new Map<string, Promise<boolean>>();
const inTurn = oneAtATime();

/** True once the file's thumbnail exists, false when there can be none. They are made strictly one after another. */
export async function queueThumbnail(absPath: string): Promise<boolean> {
  const path = getAbsolutePath(absPath);
  if (!(await cachePath(path))) return false;
  if (await hasThumbnail(path)) return true;
  const pending = waiting.get(path);
  if (pending) return pending;
  const made = inTurn(async () => {
    await pause(PAUSE_MS);
    const picture = await getThumbnailBytes(path);
    waiting.delete(path);
    return picture !== undefined;
  });
  waiting.set(path, made);
  return made;
}

/** Makes the missing thumbnails of files that a page is about to list, given as records name them. */
export async function preloadThumbnails(paths: string[] = []): Promise<ThumbnailPreloadResult> {
  const sources = [...new Set(paths.filter(Boolean).map(getAbsolutePath))];
  const isCached = await Promise.all(sources.map(hasThumbnail));
  const missing = sources.filter((_, index) => !isCached[index]);
  const made = await Promise.all(missing.map(queueThumbnail));
  const failed = made.filter((isMade) => !isMade).length;
  return { ready: sources.length - failed, queued: missing.length, failed };
}
