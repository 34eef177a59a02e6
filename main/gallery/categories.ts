/*
 * Reads and changes the gallery's categories directly in the database and caches nothing. Changing
 * and deleting first read the row and throw for a system category. Creating and changing read it
 * back afterwards, so the caller gets the row as stored, with the columns that the database filled
 * in.
 */
import { randomUUID } from 'node:crypto';
import type { GalleryCategory, GalleryCategoryInput } from '#common/records/gallery';
import { getDatabase } from '#main/core/store/database';

export function listCategories(): GalleryCategory[] {
  return getDatabase()
    .prepare<[], GalleryCategory>('SELECT * FROM gallery_categories ORDER BY sort_order, created_at, rowid')
    .all();
}

export function getCategory(id: string): GalleryCategory | null {
  return (
    getDatabase().prepare<[string], GalleryCategory>('SELECT * FROM gallery_categories WHERE id = ?').get(id) ?? null
  );
}

export function createCategory({ name, description }: GalleryCategoryInput): GalleryCategory {
  const id = randomUUID();
  getDatabase()
    .prepare('INSERT INTO gallery_categories (id, name, description, created_at) VALUES (?, ?, ?, ?)')
    .run(id, name, description ?? '', new Date().toISOString());
  return getCategory(id) as GalleryCategory;
}

export function updateCategory(
  id: string,
  { name, description }: Partial<GalleryCategoryInput>,
): GalleryCategory | null {
  const category = getCategory(id);
  if (category?.is_system) throw new Error('系统分类不可编辑');
  // A field left out binds as null and keeps its old value, while an empty string replaces it. An
  // unknown id changes no row, and the read below then gives null.
  getDatabase()
    .prepare(
      `UPDATE gallery_categories SET name = coalesce(?, name), description = coalesce(?, description) WHERE id = ?`,
    )
    .run(name, description, id);
  return getCategory(id);
}

/** Its items go with it; their files stay. */
export function deleteCategory(id: string): boolean {
  if (getCategory(id)?.is_system) throw new Error('系统分类不可删除');
  return getDatabase().prepare('DELETE FROM gallery_categories WHERE id = ?').run(id).changes > 0;
}
