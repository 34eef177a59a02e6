/*
 * Checks how loosely typed variables become form fields, and how values become a prompt with its
 * list of problems. The fields pass through fieldsOf once and serve all the tests.
 */
import { expect, test } from 'vitest';
import { fieldsOf, fillIn, startValues } from './filling';

/**
 * The null is dropped, which puts style at index 1.
 */
const variables = fieldsOf([
  null,
  { key: 'Animal', label: '动物', required: 1 },
  { key: 'style', type: 'multi_select', options: '水彩/ 油画，水彩\n', default: '水彩' },
]);
const content = { prompt_template: '{{Animal}}，{{style}}风格', variables };

test('the variables of a cloud template are used as they were sent', () => {
  expect(variables[1]).toMatchObject({ label: 'style', required: false, options: ['水彩', '油画'] });
  // style starts as an empty list despite its default, and its whole piece '，{{style}}风格'
  // disappears from the prompt.
  expect(fillIn(content, { ...startValues(variables), Animal: '猫' })).toEqual({ prompt: '猫', problems: [] });
});

test.each([
  { why: 'an empty field', Animal: '', problems: ['还有必填项未填写：动物', '提示词仍有未替换变量：Animal'] },
  { why: 'a placeholder in a value', Animal: '{{x}}{{ x }}', problems: ['提示词仍有未替换变量：x'] },
  { why: 'the longest prompt', Animal: '猫'.repeat(3900), problems: [] },
  { why: 'a longer one', Animal: '猫'.repeat(3901), problems: ['最终提示词不能超过 3900 字，当前 3901 字'] },
])('what stands in the way of $why', ({ Animal, problems }) => {
  expect(fillIn(content, { Animal }).problems).toEqual(problems);
});
