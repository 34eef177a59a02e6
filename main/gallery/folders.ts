/*
 * Brings the gallery in line with the disk: one function files a folder's new pictures, the other
 * removes items whose files are gone. Both send their paths to askFiles and match the answers back
 * by index, so the list must keep its order between asking and using it.
 */
import type { FolderImport, GalleryItem, GallerySweep } from '#common/records/gallery';
import { getDatabase } from '#main/core/store/database';
import { askFiles, listImages } from './imageFiles';
import { insertItems, removeItems } from './items';

/** Files all pictures of a folder that the category does not hold yet. */
export async function addFolder(categoryId: string, folderPath: string, recursive: boolean): Promise<FolderImport> {
  const paths = await listImages(folderPath, recursive);
  if (paths.length === 0) return { added: 0, skipped: 0 };
  const known = getDatabase().prepare<[string], string>('SELECT file_path FROM gallery_items WHERE category_id = ?');
  const knownPaths = new Set(known.pluck().all(categoryId));
  const newPaths = paths.filter((path) => !knownPaths.has(path));
  const probes = await askFiles('probeImage', newPaths);
  const images = probes.map((probe, index) => ({ ...probe, path: newPaths[index] as string }));
  // Another import may have filed some of these paths during the awaits, so the count comes from
  // what was really inserted, and the rest falls to skipped.
  const added = insertItems(categoryId, images, { root: folderPath, recursive }).length;
  return { added, skipped: paths.length - added };
}

/** Removes the items whose files are gone, from one category or from all. */
export async function sync(categoryId = ''): Promise<GallerySweep> {
  // An empty id makes the first condition true for every row, which is why it is bound twice.
  const items = getDatabase()
    .prepare<[string, string], Pick<GalleryItem, 'id' | 'file_path'>>(
      "SELECT id, file_path FROM gallery_items WHERE ? = '' OR category_id = ?",
    )
    .all(categoryId, categoryId);
  const paths = items.map((item) => item.file_path);
  const isGone = await askFiles('isGone', paths);
  const removed = removeItems(items.filter((_, index) => isGone[index]).map((item) => item.id));
  return { removed, checked: items.length };
}
