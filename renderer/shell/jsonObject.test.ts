/*
 * Pins what parseJsonObject accepts and how its refusals read, with the label in front.
 */
import { expect, test } from 'vitest';
import { parseJsonObject } from './jsonObject';

test('reads an object, and empty text as an empty one', () => {
  expect(parseJsonObject('{"a": [1]}', '配置')).toEqual({ a: [1] });
  expect(parseJsonObject(' \n', '配置')).toEqual({});
});

// The missing end is matched only by its opening words, because explainJsonError words the rest by
// what the engine's message names.
test.each([
  { why: 'a list', text: '[1]', message: '配置应当是写在 { } 里的 JSON 对象' },
  { why: 'null', text: 'null', message: '配置应当是写在 { } 里的 JSON 对象' },
  { why: 'a stray word', text: '{"a": x}', message: '配置不是有效的 JSON：“x”出现在不该出现的位置' },
  { why: 'a missing end', text: '{"a": "b', message: /^配置不是有效的 JSON：/ },
])('refuses $why', ({ text, message }) => {
  expect(() => parseJsonObject(text, '配置')).toThrow(message);
});
