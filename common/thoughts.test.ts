/*
 * Checks what is left of a model's reply once its thoughts are cut off, both for whole replies and
 * for ones still arriving. The first rows hold thoughts to be removed; from the example onwards
 * the tags are only spoken of, and the reply must come back untouched, outer blanks included.
 */
import { expect, test } from 'vitest';
import { saidSoFar, withoutThoughts } from './thoughts';

// In the row whose thoughts speak of the tags, the quoted ones are masked by dashes of equal
// length. The first tag alone on a line then ends the thoughts at its true position, and the later
// tag stays in the answer.
test.each([
  { why: 'thoughts', reply: '\n<think>用户让我</think>\n\n好', said: '好' },
  { why: 'thoughts in two parts', reply: '<think>一</think>\n<THINK>二</THINK>好', said: '好' },
  { why: 'thoughts without their first tag', reply: '用户让我\n</think>\n\n好', said: '好' },
  { why: 'no thoughts before their last tag', reply: '</think>好', said: '好' },
  { why: 'thoughts that end with a sentence', reply: 'Say hi.</think>Hi', said: 'Hi' },
  { why: 'thoughts that end with a quotation', reply: '我就说 "你好"</think>你好', said: '你好' },
  {
    why: 'thoughts that speak of the tags',
    reply: '他问 `<think>`、`</think>` 和 <think>…</think>。\n</think>\n用 ` 括住 </think>',
    said: '用 ` 括住 </think>',
  },
  { why: 'thoughts that never end', reply: '<think>用户让我', said: '' },
  {
    why: 'tags behind thoughts',
    reply: '<think>想</think>用 <think>想</think> 包住。',
    said: '用 <think>想</think> 包住。',
  },
  { why: 'an example', reply: '像这样：<think>想。</think>答', said: '像这样：<think>想。</think>答' },
  { why: 'a tag that is named', reply: '在 </think> 之后写答案', said: '在 </think> 之后写答案' },
  { why: 'a tag in brackets', reply: '找到结束标签（</think>）。取它之后', said: '找到结束标签（</think>）。取它之后' },
  { why: 'a tag in quotation marks', reply: '想完了。"</think>"就是', said: '想完了。"</think>"就是' },
  { why: 'a tag behind a pattern', reply: '删 .*?</think> 和 ...</think>', said: '删 .*?</think> 和 ...</think>' },
  { why: 'a tag in code', reply: '像 `想。</think>答` 这样', said: '像 `想。</think>答` 这样' },
  { why: 'a tag in lines of code', reply: '```\n想\n</think>\n答\n```', said: '```\n想\n</think>\n答\n```' },
  { why: 'no tag', reply: '  3 < 5\n', said: '  3 < 5\n' },
])('of a reply with $why, what was said is left', ({ reply, said }) => {
  expect(withoutThoughts(reply)).toBe(said);
});

test('a reply that has only begun says nothing before its thoughts, and keeps a tag that it may speak of', () => {
  // '<th' could still grow into the opening tag, so it is held back, while '<b>' cannot. A closing
  // tag right behind a quotation mark at the very end stays, since the next character may be the
  // closing mark.
  const begun = ['\n<th', '<think>用户', '<b>好', '`想。</think>', '```\n想\n</think>', '好。"</think>'];
  expect(begun.map(saidSoFar)).toEqual(['', '', ...begun.slice(2)]);
});
