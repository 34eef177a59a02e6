/*
 * Manages prompt categories and the presets in them, both sorted by sort_order within their group.
 * New entries get their place from the insert statement itself, and writers return the row as read
 * back from the database. Built-in image presets are protected from single deletion but can be
 * edited, hidden or removed with their category. Seeding writes the whole built-in set again only
 * once no built-in image preset is left.
 */
import { randomUUID } from 'node:crypto';
import type {
  PromptCategory,
  PromptCategoryInput,
  PromptCategoryUpdate,
  PromptPreset,
  PromptPresetInput,
  PromptPresetUpdate,
} from '#common/records/promptPreset';
import { getDatabase } from '#main/core/store/database';
import { BUILTIN_IMAGE_PRESETS } from './builtinImagePresets';

/**
 * created_at and rowid settle ties, which can arise because updates may set any sort_order.
 */
const IN_GROUP = 'sort_order, created_at, rowid';

export function listCategories(type?: string): PromptCategory[] {
  const database = getDatabase();
  // An empty type counts as none: it lists all types, grouped by type.
  return type
    ? database
        .prepare<[string], PromptCategory>(`SELECT * FROM prompt_categories WHERE type = ? ORDER BY ${IN_GROUP}`)
        .all(type)
    : database.prepare<[], PromptCategory>(`SELECT * FROM prompt_categories ORDER BY type, ${IN_GROUP}`).all();
}

function getCategory(id: string): PromptCategory | null {
  return (
    getDatabase().prepare<[string], PromptCategory>('SELECT * FROM prompt_categories WHERE id = ?').get(id) ?? null
  );
}

export function createCategory(data: PromptCategoryInput): PromptCategory {
  const id = randomUUID();
  // max without GROUP BY yields one row even when nothing matches, so the insert also works for a
  // new type: NULL becomes 0 and the first category gets 1. With a highest sort_order of 5 the
  // next gets 6. Gaps left by deletions are not filled.
  getDatabase()
    .prepare(
      `INSERT INTO prompt_categories (id, type, name, sort_order)
       SELECT @id, @type, @name, coalesce(max(sort_order), 0) + 1 FROM prompt_categories WHERE type = @type`,
    )
    .run({ id, type: data.type, name: data.name });
  return getCategory(id) as PromptCategory;
}

export function updateCategory(id: string, data: PromptCategoryUpdate): PromptCategory | null {
  // A field that is left out is bound as NULL and keeps its value; a sort_order of 0 is not NULL
  // and is stored.
  getDatabase()
    .prepare('UPDATE prompt_categories SET name = coalesce(?, name), sort_order = coalesce(?, sort_order) WHERE id = ?')
    .run(data.name, data.sort_order, id);
  return getCategory(id);
}

/** Deletes a category with all its presets, built-in ones included. */
export function deleteCategory(id: string): boolean {
  // The statement names only the category; the database removes its presets along with it.
  return getDatabase().prepare('DELETE FROM prompt_categories WHERE id = ?').run(id).changes > 0;
}

export function listPresets(type?: string): PromptPreset[] {
  const database = getDatabase();
  return type
    ? database
        .prepare<[string], PromptPreset>(`SELECT * FROM prompt_presets WHERE type = ? ORDER BY ${IN_GROUP}`)
        .all(type)
    : database.prepare<[], PromptPreset>(`SELECT * FROM prompt_presets ORDER BY type, ${IN_GROUP}`).all();
}

export function listPresetsByCategory(categoryId: string): PromptPreset[] {
  return getDatabase()
    .prepare<[string], PromptPreset>(`SELECT * FROM prompt_presets WHERE category_id = ? ORDER BY ${IN_GROUP}`)
    .all(categoryId);
}

function getPreset(id: string): PromptPreset | null {
  return getDatabase().prepare<[string], PromptPreset>('SELECT * FROM prompt_presets WHERE id = ?').get(id) ?? null;
}

export function createPreset(data: PromptPresetInput): PromptPreset {
  const id = randomUUID();
  // Counts within the category, not the type, so each category has its own sequence starting at 1.
  getDatabase()
    .prepare(
      `INSERT INTO prompt_presets (id, category_id, type, label, content, sort_order)
       SELECT @id, @category_id, @type, @label, @content, coalesce(max(sort_order), 0) + 1
       FROM prompt_presets WHERE category_id = @category_id`,
    )
    .run({ id, category_id: data.category_id, type: data.type, label: data.label, content: data.content });
  return getPreset(id) as PromptPreset;
}

export function updatePreset(id: string, data: PromptPresetUpdate): PromptPreset | null {
  // hidden = 0 is a value and shows the preset again, while an omitted hidden changes nothing. A
  // preset moved to another category keeps its sort_order unless a new one is given, so it may tie
  // with a preset already there.
  getDatabase()
    .prepare(
      `UPDATE prompt_presets SET label = coalesce(?, label), content = coalesce(?, content),
         category_id = coalesce(?, category_id), hidden = coalesce(?, hidden), sort_order = coalesce(?, sort_order)
       WHERE id = ?`,
    )
    .run(data.label, data.content, data.category_id, data.hidden, data.sort_order, id);
  return getPreset(id);
}

export function deletePreset(id: string): boolean {
  // The condition on is_builtin makes the result false for a built-in preset just as for an
  // unknown id.
  return getDatabase().prepare('DELETE FROM prompt_presets WHERE id = ? AND is_builtin = 0').run(id).changes > 0;
}

/** Writes the built-in image presets when none of them is left, hidden ones included. */
export function seedBuiltinPresets(): void {
  const database = getDatabase();
  try {
    const left = database.prepare("SELECT 1 FROM prompt_presets WHERE type = 'image_gen' AND is_builtin = 1").get();
    // A single remaining preset is enough to stop here, so presets or categories that the user
    // deleted do not come back one by one.
    if (left) return;
    const addCategory = database.prepare(
      "INSERT INTO prompt_categories (id, type, name, sort_order) VALUES (?, 'image_gen', ?, ?)",
    );
    const addPreset = database.prepare(
      `INSERT INTO prompt_presets (id, category_id, type, label, content, is_builtin, sort_order)
       VALUES (?, ?, 'image_gen', ?, ?, 1, ?)`,
    );
    // All or nothing matters here: a partly written set would count as present on the next run and
    // never be completed.
    database.transaction(() => {
      // Positions start at 0, so six categories take 0 to 5 and a category made by the user
      // follows at 6.
      for (const [position, { name, presets }] of BUILTIN_IMAGE_PRESETS.entries()) {
        const categoryId = randomUUID();
        addCategory.run(categoryId, name, position);
        for (const [index, { label, content }] of presets.entries()) {
          addPreset.run(randomUUID(), categoryId, label, content, index);
        }
      }
    })();
  } catch (error) {
    // A failure is only logged, so whoever runs the seeding can go on.
    console.error('Failed to seed builtin presets:', error);
  }
}
