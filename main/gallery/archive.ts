// Files what the application itself produces into the system's own categories.
import { existsSync } from 'node:fs';
import type { GalleryItem } from '#common/records/gallery';
import { getDatabase } from '#main/core/store/database';
import { getSetting, setSetting } from '#main/core/store/settings';
import { getAbsolutePath } from '#main/files/paths';
import { addFile, removeByFilePath } from './items';

/**
 * Both ids must exist as rows in gallery_categories, since a foreign key refuses items of an
 * unknown category.
 */
const SYSTEM_CREATION_ID = '__sys_creation__';
const SYSTEM_MATTING_ID = '__sys_matting__';

/**
 * The path is made absolute for the check only; addFile gets it as given. Null means an empty
 * path, a missing file or one that addFile turned down, such as a path the category already holds.
 */
function addExisting(categoryId: string, filePath: string): GalleryItem | null {
  return filePath && existsSync(getAbsolutePath(filePath)) ? addFile(categoryId, filePath) : null;
}

export function addToCreation(filePath: string): GalleryItem | null {
  return addExisting(SYSTEM_CREATION_ID, filePath);
}

export function addToMatting(filePath: string): GalleryItem | null {
  return addExisting(SYSTEM_MATTING_ID, filePath);
}

/**
 * Counts the items taken out, which may lie in several categories; the files themselves are not
 * touched here.
 */
export function removeByRelativePath(relPath: string): number {
  return relPath ? removeByFilePath(relPath) : 0;
}

interface Backfill {
  added: number;
  skipped: number;
  total: number;
}

/** Files the pictures that were generated before there was a gallery, once in the life of a store. */
export function backfillCreationGallery(): Backfill {
  if (getSetting('gallery_backfill_done') === '1') return { added: 0, skipped: 0, total: 0 };
  const database = getDatabase();
  const paths = database
    .prepare<[], string>("SELECT result_path FROM image_generations WHERE coalesce(result_path, '') <> ''")
    .pluck()
    .all();
  // Runs as one transaction: if the callback throws, what it wrote to this database is rolled back
  // and a later start can try again.
  return database.transaction(() => {
    const added = paths.filter(wasAdded).length;
    // Set even when some paths were skipped, so those are not tried a second time.
    setSetting('gallery_backfill_done', '1');
    return { added, skipped: paths.length - added, total: paths.length };
  })();
}

/**
 * Catches for each path, so that one failure counts as skipped and does not undo the rest.
 */
function wasAdded(path: string): boolean {
  try {
    return addToCreation(path) !== null;
  } catch (error) {
    console.error('Backfill gallery failed for:', path, error);
    return false;
  }
}

/** The start goes on whatever happens here. */
export function backfillAtStart(): void {
  try {
    const { added, skipped, total } = backfillCreationGallery();
    if (total > 0) console.log(`[Gallery] Backfill creation: added ${added}, skipped ${skipped}, total ${total}`);
  } catch (error) {
    console.error('[Gallery] Backfill failed:', error);
  }
}
