// Imports whole folders and finds out which files have gone, while the rest of the back end goes on.
import { once } from 'node:events';
import { Worker } from 'node:worker_threads';
import type { FolderImport, GalleryItem, GallerySweep } from '../../common/records/gallery.js';
import { workerFile } from '../core/application.js';
import { getDatabase } from '../core/database.js';
import type { FileJobs } from './imageFiles.worker.js';
import { insertItems, removeItems } from './items.js';

async function inOwnThread<Name extends keyof FileJobs>(
  name: Name,
  ...args: Parameters<FileJobs[Name]>
): Promise<ReturnType<FileJobs[Name]>> {
  const thread = new Worker(workerFile('imageFiles'), { workerData: { name, args } });
  const [result] = await once(thread, 'message');
  return result;
}

export async function addFolder(categoryId: string, folderPath: string, recursive: boolean): Promise<FolderImport> {
  const known = getDatabase().prepare<[string], string>('SELECT file_path FROM gallery_items WHERE category_id = ?');
  const { found, knownCount } = await inOwnThread('scanFolder', folderPath, recursive, known.pluck().all(categoryId));
  const added = insertItems(categoryId, found, { root: folderPath, recursive }).length;
  return { added, skipped: knownCount + found.length - added };
}

/** Removes the items whose files are gone, from one category or from all. */
export async function sync(categoryId = ''): Promise<GallerySweep> {
  const items = getDatabase()
    .prepare<[string, string], Pick<GalleryItem, 'id' | 'file_path'>>(
      "SELECT id, file_path FROM gallery_items WHERE ? = '' OR category_id = ?",
    )
    .all(categoryId, categoryId);
  const missing = await inOwnThread('findMissing', items);
  return { removed: removeItems(missing), checked: items.length };
}
