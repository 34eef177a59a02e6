// The images that the gallery knows. Their files are never touched.
import { randomUUID } from 'node:crypto';
import { basename } from 'node:path';
import { extensionOf } from '#common/paths';
import type { GalleryItem, GalleryPage } from '#common/records/gallery';
import { toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { type ImageProbe, probeImage } from './probeImage';

export function getCategoryItemCount(categoryId: string): number {
  const count = getDatabase().prepare('SELECT count(*) FROM gallery_items WHERE category_id = ?').pluck();
  return count.get(categoryId) as number;
}

/** The newest first. Without a category, those of all categories. */
export function listItemsPaged(categoryId: string | null, search: string, page: number, pageSize: number): GalleryPage {
  const filters = [
    ...(categoryId ? ['category_id = @categoryId'] : []),
    ...(search ? ["name LIKE '%' || @search || '%'"] : []),
  ];
  const matching = `FROM gallery_items ${filters.length ? `WHERE ${filters.join(' AND ')}` : ''}`;
  const database = getDatabase();
  const values = { categoryId, search, limit: pageSize, offset: (page - 1) * pageSize };
  return {
    items: database
      .prepare<object, GalleryItem>(
        `SELECT * ${matching} ORDER BY created_at DESC, rowid DESC LIMIT @limit OFFSET @offset`,
      )
      .all(values),
    total: database.prepare(`SELECT count(*) ${matching}`).pluck().get(values) as number,
  };
}

export function getItem(id: string): GalleryItem | null {
  return getDatabase().prepare<[string], GalleryItem>('SELECT * FROM gallery_items WHERE id = ?').get(id) ?? null;
}

/** Null when the category holds this path already. */
export function addFile(categoryId: string, filePath: string): GalleryItem | null {
  const path = getAbsolutePath(filePath);
  const [id] = insertItems(categoryId, [{ path, ...probeImage(path) }]);
  return id ? getItem(id) : null;
}

/** Files the images that the category does not hold yet, all or none, and answers the ids of the new items. */
export function insertItems(
  categoryId: string,
  images: (ImageProbe & { path: string })[],
  folder?: { root: string; recursive: boolean },
): string[] {
  const database = getDatabase();
  // The "+" keeps the search off the category's index: a category may hold a hundred thousand items, a path few.
  const find = database.prepare('SELECT 1 FROM gallery_items WHERE file_path = ? AND +category_id = ?');
  const insert = database.prepare(
    `INSERT INTO gallery_items (id, category_id, name, file_path, file_type, file_size, width, height, created_at,
       source, folder_root, folder_recursive)
     VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
  );
  const origin = folder ? ['folder', folder.root, toFlag(folder.recursive)] : ['file', '', 0];
  const insertAll = database.transaction(() => {
    const ids: string[] = [];
    for (const { path, size, width, height } of images) {
      if (find.get(path, categoryId)) continue;
      const id = randomUUID();
      const name = basename(path);
      const now = new Date().toISOString();
      insert.run(id, categoryId, name, path, extensionOf(name), size, width, height, now, ...origin);
      ids.push(id);
    }
    return ids;
  });
  return insertAll();
}

export function renameItem(id: string, name: string): void {
  getDatabase().prepare('UPDATE gallery_items SET name = ? WHERE id = ?').run(name, id);
}

export function removeItems(ids: string[]): number {
  if (ids.length === 0) return 0;
  const removal = getDatabase().prepare('DELETE FROM gallery_items WHERE id IN (SELECT value FROM json_each(?))');
  return removal.run(JSON.stringify(ids)).changes;
}

/** Takes a file out of every category. */
export function removeByFilePath(filePath: string): number {
  return getDatabase().prepare('DELETE FROM gallery_items WHERE file_path = ?').run(getAbsolutePath(filePath)).changes;
}
