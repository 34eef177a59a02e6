/*
 * Checks the template editor's form logic as plain functions, with no component mounted: what
 * findMistakes reports, and what recordOf sends for a stored template that is untouched or
 * changed. The last two tests share one stored record, which they spread or turn into a form but
 * do not alter.
 */
import { expect, test } from 'vitest';
import type { CreativeTemplate } from '#common/records/creativeTemplate';
import { textVariable } from '#common/templateText';
import { findMistakes, formOfTemplate, newForm, recordOf, rowOf } from './editorForm';

/**
 * The option f/1.8 contains the very slash that separates options, so it would fall apart if
 * untouched text were split again.
 */
const stored = {
  title: '镜头',
  category_id: 'c',
  description: '',
  default_size: '',
  prompt_template: '{{lens}}',
  variables: [{ ...textVariable('lens', '光圈'), type: 'select', options: ['f/1.8', 'f/8'] }],
  cover_image: '/data/a.png',
  example_ref_images: ['/data/a.png'],
  source_image: '/data/b.png',
} as CreativeTemplate;

test('all mistakes are told at once', () => {
  // ' a ' is trimmed before it is compared, so it counts as the repeated a.
  const variables = ['', 'Big', 'a', ' a ', 'b'].map((key) => rowOf(textVariable(key, '')));
  expect(findMistakes({ ...newForm(''), prompt_template: '{{a}}{{Big}}{{c}}', variables })).toEqual([
    '请填写标题',
    '请选择分类',
    '请选择默认生成尺寸或不指定尺寸',
    '变量 key 不能为空',
    '变量 key 只能使用小写英文、数字、下划线，且必须以英文字母开头：Big',
    '变量 key 重复：a',
    '提示词模板中的占位符不合法：{{Big}}',
    '提示词模板中的占位符没有对应变量：{{Big}}',
    '提示词模板中的占位符没有对应变量：{{c}}',
    '变量未在提示词模板中使用：b',
  ]);
});

test('a stored template can be saved as it is, also without variables', () => {
  expect(findMistakes(formOfTemplate({ ...stored, prompt_template: '猫', variables: [] }))).toEqual([]);
  const record = recordOf(formOfTemplate(stored), stored);
  expect(record).toMatchObject({ default_size: '', variables: stored.variables });
  // requires_ref_image matches the pattern too, but is no key of stored, so only the picture
  // fields are looked at.
  expect(Object.keys(record).filter((key) => key in stored && /image/.test(key))).toEqual([]);
});

test('changed options and pictures are sent', () => {
  const form = { ...formOfTemplate(stored), cover_image: '', example_ref_images: [] };
  // Only optionText changes here; its difference from the joined options is what makes recordOf
  // split it.
  for (const row of form.variables) row.optionText = ' 广角 // 长焦';
  expect(recordOf(form, stored)).toMatchObject({
    cover_image: '',
    example_ref_images: [],
    variables: [{ options: ['广角', '长焦'] }],
  });
});
