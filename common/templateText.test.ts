/*
 * Runs template texts through the path that they take in use: placeholders are found, prompt and
 * variable list are made to agree, and values are filled in. The tables hold edge cases, such as
 * names in Chinese, repeated keys and blank values. Rendering and the search for missing values
 * share one pair of variables, one required and one optional.
 */
import { expect, test } from 'vitest';
import {
  findMissingRequired,
  findPlaceholders,
  normalizeTemplateContent,
  renderTemplatePrompt,
  type TemplateValues,
  textVariable,
} from './templateText';

const numbered = (count: number) => Array.from({ length: count }, (_, index) => `v${index}`);
const placeholders = (keys: string[]) => keys.map((key) => `{{${key}}}`).join('');

test('a placeholder has no line break in its name, but may have them around it', () => {
  expect(findPlaceholders('{{ a }} {{\nb\n}} {{c\nd}} {{}} {{ }} {{{e}}} {{a}}')).toEqual(['a', 'b', 'e', 'a']);
});

// In the row with a repeated key, the entries become x and x_2. The later entry takes over the
// written name x, so {{x}} turns into {{x_2}}, and the variable x goes because no placeholder is
// left for it.
test.each([
  { why: 'a key in words', prompt: 'A {{ Main Color }}', keys: ['Main Color'], becomes: 'A {{main_color}}' },
  { why: 'a Chinese name', prompt: '{{风格}}，{{风格}}', keys: [], becomes: '{{field_1}}，{{field_1}}' },
  { why: 'a key that begins with a digit', prompt: '{{_3d_}}', keys: ['_3d_'], becomes: '{{field_3d}}' },
  { why: 'a repeated key', prompt: '{{x}}', keys: ['x', 'x'], becomes: '{{x_2}}' },
  { why: 'a skipped entry, which counts', prompt: '{{主体}}', keys: [null, '主体'], becomes: '{{field_2}}' },
  { why: 'a blank name', prompt: '{{ }}{{\n}}', keys: [], becomes: '{{field_1}}{{\n}}' },
  { why: 'a name that every object knows', prompt: '{{constructor}}', keys: [], becomes: '{{constructor}}' },
  { why: 'twelve placeholders', prompt: placeholders(numbered(12)), keys: [], becomes: placeholders(numbered(10)) },
  { why: 'ten unused variables', prompt: '猫{{a}}', keys: numbered(10), becomes: '猫' },
])('prompt and variables agree after $why', ({ prompt, keys, becomes }) => {
  // A null passes through as it is, to stand for an entry that is no record. It is skipped but
  // still counts, so the entry behind it falls back to field_2.
  const content = normalizeTemplateContent(
    prompt,
    keys.map((key) => key && { key }),
  );
  expect(content.prompt_template).toBe(becomes);
  expect(content.variables.map(({ key }) => key)).toEqual([...new Set(findPlaceholders(becomes))]);
  // Normalizing is stable: what it has made comes out of a second pass unchanged.
  expect(normalizeTemplateContent(content.prompt_template, content.variables)).toEqual(content);
});

test('entries are completed and cut', () => {
  // A choice without options turns into plain text, and the text 'false' counts as required
  // because it is not empty, while 0 does not.
  const { variables } = normalizeTemplateContent('{{a}}{{b}}{{风格}}', [
    { key: 'a', type: 'select', options: [' a', 'a', '', 'b'], required: 0, default: ['兔', '屋'] },
    { key: 'b', type: 'multi_select', label: '长'.repeat(31), required: 'false' },
  ]);
  expect(variables).toEqual([
    { ...textVariable('a', 'a'), type: 'select', options: ['a', 'b'], required: false, default: '兔,屋' },
    textVariable('b', '长'.repeat(30)),
    textVariable('field_3', '风格'),
  ]);
});

const variables = [textVariable('animal', '动物'), { ...textVariable('style', '风格'), required: false }];
const CAT = '一只{{animal}}，{{style}}风格，高清';

// Values go in literally, so '$&' is no replacement pattern. An empty optional value takes its
// clause along, up to the next comma, semicolon or enumeration mark; a full stop ends no clause,
// so 'A {{style}} photo. Sharp.' goes as a whole. A required one without a value keeps its
// placeholder.
test.each<[string, TemplateValues, string]>([
  [CAT, { animal: ' 猫 ', style: '水彩' }, '一只猫，水彩风格，高清'],
  [CAT, { animal: '$& $1', style: [] }, '一只$& $1，高清'],
  [CAT, { animal: [' '], style: ['红', ' ', '蓝'] }, '一只{{animal}}，红, 蓝风格，高清'],
  ['{{style}}风格、{{style}}; 高清；{{style}}', {}, '高清'],
  ['A {{style}} photo. Sharp.\n好。', {}, '好。'],
  ['，\u3000hello，\r\n\r\n{{ constructor }} {{extra}}', { extra: '有' }, 'hello\n{{ constructor }} 有'],
])('%j with %j reads %j', (prompt_template, values, expected) => {
  expect(renderTemplatePrompt({ prompt_template, variables }, values)).toBe(expected);
});

test('only required variables are missed', () => {
  const missing = (animal?: string | string[]) => findMissingRequired({ prompt_template: CAT, variables }, { animal });
  // A blank text is missed, but a list counts as a value once it has an entry, even a blank one.
  expect([undefined, ' ', [], [' '], '猫'].map(missing)).toEqual([['animal'], ['animal'], ['animal'], [], []]);
});
