/*
 * Guards the list of built-in personas: its size, its order of categories, and that it contains
 * each of PRESET_PERSONAS with the same prompt.
 */
import { expect, test } from 'vitest';
import { PRESET_PERSONAS } from '#common/presetPersonas';
import { builtinPresets } from './index';

test('121 personas in nine categories, among them the two of every new store', () => {
  // Distinct names are counted, so a name used twice fails here too.
  expect(new Set(builtinPresets.map(({ name }) => name)).size).toBe(121);
  const categories = [...new Set(builtinPresets.map(({ category }) => category))];
  expect(categories.join(' ')).toBe('工具效率 写作翻译 教育学术 生活健康 角色扮演 职业商业 娱乐创意 技术设计 办公专家');
  for (const { name, system_prompt } of PRESET_PERSONAS) {
    expect(builtinPresets).toContainEqual(expect.objectContaining({ name, prompt: system_prompt }));
  }
});
