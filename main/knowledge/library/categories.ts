/*
 * Reads and writes the categories of the knowledge base, whose bound folders are kept as JSON text
 * in one column. Rows become records in parseCategory, and creating or changing a category ends by
 * reading the row back, so callers get what is stored, or null for an unknown id. Deleting also
 * takes the id out of the agents that list it.
 */
import { randomUUID } from 'node:crypto';
import type { KbCategory, KbCategoryInput } from '#common/records/knowledge';
import { parseColumn } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import { removeFromAgents } from '#main/records/agentLists';

type CategoryRow = Omit<KbCategory, 'watch_paths'> & { watch_paths: string };

function parseCategory(row: CategoryRow): KbCategory {
  return { ...row, watch_paths: parseColumn(row.watch_paths, []) };
}

export function listCategories(): KbCategory[] {
  return getDatabase()
    .prepare<[], CategoryRow>('SELECT * FROM kb_categories ORDER BY created_at DESC, rowid DESC')
    .all()
    .map(parseCategory);
}

export function getCategory(id: string): KbCategory | null {
  const row = getDatabase().prepare<[string], CategoryRow>('SELECT * FROM kb_categories WHERE id = ?').get(id);
  return row ? parseCategory(row) : null;
}

export function createCategory({ name, description }: KbCategoryInput): KbCategory {
  const id = randomUUID();
  getDatabase()
    .prepare('INSERT INTO kb_categories (id, name, description, created_at) VALUES (?, ?, ?, ?)')
    .run(id, name, description || '', new Date().toISOString());
  return getCategory(id) as KbCategory;
}

export function updateCategory(id: string, { name, description }: Partial<KbCategoryInput>): KbCategory | null {
  // A field left undefined is bound as NULL and keeps its old value, while an empty string is a
  // value and replaces it.
  getDatabase()
    .prepare('UPDATE kb_categories SET name = COALESCE(?, name), description = COALESCE(?, description) WHERE id = ?')
    .run(name, description, id);
  return getCategory(id);
}

export function changeFolders(id: string, change: (folders: string[]) => string[]): KbCategory | null {
  // For an unknown id the change is given an empty list, the update meets no row, and the answer
  // is null.
  const folders = change(getCategory(id)?.watch_paths ?? []);
  getDatabase().prepare('UPDATE kb_categories SET watch_paths = ? WHERE id = ?').run(JSON.stringify(folders), id);
  return getCategory(id);
}

export function bindFolder(categoryId: string, folder: string): KbCategory | null {
  // Compared as plain text: "/a" and "/a/" are two entries.
  return changeFolders(categoryId, (folders) => (folders.includes(folder) ? folders : [...folders, folder]));
}

/** For a category that holds no documents any more. Answers whether it existed. */
export function deleteCategoryRow(id: string): boolean {
  const database = getDatabase();
  // One transaction, so that a failure while the agents are changed brings the category back too.
  return database.transaction(() => {
    const existed = database.prepare('DELETE FROM kb_categories WHERE id = ?').run(id).changes > 0;
    if (existed) removeFromAgents('kb_category_ids', id);
    return existed;
  })();
}
