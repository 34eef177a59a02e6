/*
 * Reads and writes the categories of the user's own templates in the database. Create and update
 * build their columns in one shared function and then read the row back, so callers get what the
 * table holds, not what they sent. Seeding goes through the same create, once a listing has come
 * back empty.
 */
import {
  type CreativeTemplateCategory,
  TEMPLATE_LIMITS,
  type TemplateCategoryInput,
} from '#common/records/creativeTemplate';
import { getDatabase } from '#main/core/store/database';
import { cutText, insertRow, sharedColumns, updateRow } from './rows';

/**
 * Equal sort_order and creation time fall back to rowid, so the order stays the same between
 * calls.
 */
export function listCategories(): CreativeTemplateCategory[] {
  return getDatabase()
    .prepare<[], CreativeTemplateCategory>(
      'SELECT * FROM creative_template_categories ORDER BY sort_order, created_at, rowid',
    )
    .all();
}

export function getCategory(id: string): CreativeTemplateCategory | null {
  const query = 'SELECT * FROM creative_template_categories WHERE id = ?';
  return getDatabase().prepare<[string], CreativeTemplateCategory>(query).get(id) ?? null;
}

function columnsOf(data: TemplateCategoryInput) {
  return { ...sharedColumns(data), name: cutText(data.name, TEMPLATE_LIMITS.categoryName) };
}

export function createCategory(data: TemplateCategoryInput): CreativeTemplateCategory {
  // A missing or empty name gets the default, but one made of blanks passes this test.
  const id = insertRow('creative_template_categories', columnsOf({ ...data, name: data.name || '未命名分类' }));
  return getCategory(id) as CreativeTemplateCategory;
}

export function updateCategory(id: string, data: TemplateCategoryInput): CreativeTemplateCategory | null {
  updateRow('creative_template_categories', id, columnsOf(data));
  // Null means that no category has this id.
  return getCategory(id);
}

/** Gives a store without any template category its first one. */
export function seedCreativeTemplatePresets(): void {
  // A category of any name stops the seeding, so repeated calls add nothing.
  if (listCategories().length) return;
  createCategory({ name: '我的模板', description: '默认本地分类，用于保存常用的提示词模板' });
}
