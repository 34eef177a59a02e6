/*
 * Feeds extractJson replies as models write them, and checks the value found or the message that
 * is thrown.
 */
import { expect, test } from 'vitest';
import { extractJson } from './extractJson';

// In the second row the first balanced list wins, and the later [2] is ignored as prose.
test.each([
  { why: 'thoughts and a fence', raw: '<THINK>{"no":1}\n</think>好的\n```json\n{"a":1}\n```', value: { a: 1 } },
  { why: 'prose', raw: '列表如下：[{"a":[1]}]，共一项 [2]', value: [{ a: [1] }] },
  { why: 'braces and quotes in a string', raw: '答：{"a":"}\\"}"} 完', value: { a: '}"}' } },
])('finds the value behind $why', ({ raw, value }) => {
  expect(extractJson(raw)).toEqual(value);
});

// An object that never closes and one that closes but does not parse give different messages. The
// last two rows parse well and fail only on the kind that was asked for.
test.each([
  { raw: '', message: 'AI 未返回任何内容' },
  { raw: '{"a":1', message: 'AI 未返回合法的 JSON（原始输出：{"a":1...）' },
  { raw: '看 {a:1}', message: 'AI 返回的 JSON 无法解析（原始输出：看 {a:1}...）' },
  { raw: '[{"a":1}]', wanted: 'object' as const, message: '期望 JSON 对象' },
  { raw: '好 {"a":[]}', wanted: 'array' as const, message: '期望 JSON 数组' },
])('fails with "$message"', ({ raw, wanted, message }) => {
  expect(() => extractJson(raw, { expect: wanted })).toThrow(message);
});
