/*
 * Checks how preset personas and built-in prompt presets return after the user changes them, and
 * where new entries are placed. Closing the database is the means for this: the next call opens it
 * again, and opening runs the seeders. What the tests read after closeDatabase is therefore the
 * stored state plus whatever seeding added.
 */
import { expect, test } from 'vitest';
import { closeDatabase } from '#main/core/store/database';
import { useTemporaryUserData } from '#main/testing/userData';
import { deletePersona, listPersonas, updatePersona } from './personas';
import {
  createCategory,
  createPreset,
  deleteCategory,
  deletePreset,
  listCategories,
  listPresets,
  listPresetsByCategory,
  updatePreset,
} from './promptPresets';

useTemporaryUserData();

const personaNames = () => listPersonas().map(({ name }) => name);

test('a preset persona comes back under its name once it was deleted or renamed', () => {
  expect(personaNames()).toEqual(['生图提示词专家', '演示文稿制作专家']);
  const [engineer, maker] = listPersonas();
  deletePersona(engineer?.id ?? '');
  updatePersona(maker?.id ?? '', { name: '我的专家' });
  closeDatabase();
  // One persona was deleted and one renamed, so both preset names were missing and both are added
  // beside the renamed one. Sorting the names makes the check independent of creation times.
  expect(personaNames().sort()).toEqual(['我的专家', '演示文稿制作专家', '生图提示词专家']);
  expect(listPersonas().find(({ name }) => name === '我的专家')?.system_prompt).toBe(maker?.system_prompt);
});

test('built-in presets can be hidden but not deleted, and return only when all are gone', () => {
  const categories = listCategories('image_gen');
  expect(categories.map(({ name, sort_order }) => `${sort_order} ${name}`)).toEqual([
    '0 修复',
    '1 人像',
    '2 产品',
    '3 风景',
    '4 风格化',
    '5 通用增强',
  ]);
  for (const { id } of listPresets('image_gen')) {
    // The refusal applies to deletion only; hiding the same preset works.
    expect(deletePreset(id)).toBe(false);
    expect(updatePreset(id, { hidden: 1 })).toMatchObject({ hidden: 1, is_builtin: 1 });
  }
  deleteCategory(categories[0]?.id ?? '');
  closeDatabase();
  // Of twelve presets, two went with the first category. The ten left are all hidden but still
  // count, so nothing is seeded.
  expect(listPresets('image_gen')).toHaveLength(10);
  for (const { id } of categories) deleteCategory(id);
  closeDatabase();
  // With the categories gone no built-in preset is left, so the full set of twelve returns, and
  // none of it is hidden.
  expect(listPresets('image_gen').filter(({ hidden }) => !hidden)).toHaveLength(12);
});

test('new categories and presets go to the end of their group', () => {
  // The built-in categories take 0 to 5, so the next one gets 5 + 1 = 6.
  expect(createCategory({ type: 'image_gen', name: '新' }).sort_order).toBe(6);
  const category = createCategory({ type: 'chat', name: '问答' });
  expect(category.sort_order).toBe(1);
  const preset = { category_id: category.id, type: 'chat', label: '总结', content: '总结全文' };
  // A category without presets starts at 1, and the second insert already counts the first.
  expect([createPreset(preset), createPreset(preset)].map(({ sort_order }) => sort_order)).toEqual([1, 2]);
  expect(listPresetsByCategory(category.id)).toHaveLength(2);
  expect(listCategories().map(({ type }) => type)).toEqual([...listCategories().map(({ type }) => type)].sort());
  expect(() => createCategory({ type: 'chat' } as never)).toThrow('NOT NULL');
  // Even for an unknown category the insert produces a row, which the foreign key then rejects.
  expect(() => createPreset({ ...preset, category_id: 'none' })).toThrow('FOREIGN KEY');
});
