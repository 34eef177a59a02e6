// What the gallery asks of many files at once. These calls block, so they run in a thread of their own.
import { type Dirent, readdirSync, realpathSync, statSync } from 'node:fs';
import { extname, join } from 'node:path';
import type { GalleryItem } from '../../common/records/gallery.js';
import { type ImageProbe, probeImage } from './probeImage.js';

const IMAGE_EXTENSIONS = new Set(['jpg', 'jpeg', 'png', 'gif', 'webp', 'bmp', 'svg']);

export interface FoundImage extends ImageProbe {
  path: string;
  foundAt: string;
}

export interface FolderScan {
  /** Pictures that were not known. */
  found: FoundImage[];
  knownCount: number;
}

/** In lower case, without the dot. */
export function fileTypeOf(name: string): string {
  return extname(name).slice(1).toLowerCase();
}

export function isImageFile(name: string): boolean {
  return IMAGE_EXTENSIONS.has(fileTypeOf(name));
}

/** Measures the pictures of a folder, passing over what cannot be read. */
export function scanFolder(folder: string, recursive: boolean, knownPaths: string[]): FolderScan {
  const known = new Set(knownPaths);
  const scan: FolderScan = { found: [], knownCount: 0 };
  for (const path of imagesIn(folder, recursive, new Set())) {
    if (known.has(path)) scan.knownCount++;
    else scan.found.push({ path, foundAt: new Date().toISOString(), ...probeImage(path) });
  }
  return scan;
}

/** Each real folder is entered once, so that links which lead back to a folder end there. */
function* imagesIn(folder: string, recursive: boolean, entered: Set<string>): Generator<string> {
  let entries: Dirent[];
  try {
    const real = realpathSync.native(folder);
    if (entered.has(real)) return;
    entered.add(real);
    entries = readdirSync(folder, { withFileTypes: true });
  } catch {
    return;
  }
  for (const entry of entries) {
    const path = join(folder, entry.name);
    const target = entry.isSymbolicLink() ? statOf(path) : entry;
    if (target?.isDirectory() && recursive) yield* imagesIn(path, recursive, entered);
    if (target?.isFile() && isImageFile(entry.name)) yield path;
  }
}

function statOf(path: string) {
  try {
    return statSync(path);
  } catch {
    return undefined;
  }
}

/** The ids of the items whose files are gone. What may not be looked at still exists. */
export function findMissing(items: Pick<GalleryItem, 'id' | 'file_path'>[]): string[] {
  return items.filter((item) => isGone(item.file_path)).map((item) => item.id);
}

function isGone(path: string): boolean {
  try {
    return !statSync(path, { throwIfNoEntry: false });
  } catch {
    return false;
  }
}
