/*
 * Checks what fitToBudget gives up as the budget shrinks, and in which order. The budgets are
 * taken from the estimates of promptBudget, so a change to those numbers may shift the results
 * here without any change to the shortening.
 */
import { expect, test } from 'vitest';
import type { ModelMessage } from '#common/chat';
import { estimateMessagesTokens } from './promptBudget';
import { fitToBudget } from './shortening';

test('where room is short, older work with tools goes first, then older questions, then the first steps of this one', () => {
  const step = (id: string): ModelMessage[] => [
    {
      role: 'assistant',
      content: '',
      tool_calls: [{ id, type: 'function', function: { name: 'f', arguments: `{"x":"${'x'.repeat(200)}"}` } }],
    },
    { role: 'tool', content: id + 'x'.repeat(200), tool_call_id: id },
  ];
  const say = (role: 'user' | 'assistant', content: string): ModelMessage => ({ role, content: content.padEnd(400) });
  // The odd cases are an answer that lacks its question, which still counts as answered, and a
  // question without an answer, which goes before older ones that have theirs.
  const messages: ModelMessage[] = [
    { role: 'system', content: '系统' },
    say('assistant', '答0'),
    ...[say('user', '问1'), ...step('a'), ...step('b'), say('assistant', '答1')],
    ...[say('user', '问2'), say('assistant', '答2')],
    say('user', '没答'),
    ...[say('user', '问3'), ...step('c'), ...step('d')],
  ];
  // Padding and filler are taken out again. A message that makes a call has no content, which
  // leaves the double spaces below.
  const left = (budget: number) =>
    fitToBudget(messages, budget)
      .map(({ content }) => String(content).trim().replaceAll('x', ''))
      .join(' ');
  const all = estimateMessagesTokens(messages);
  // A step weighs 111 tokens and most other messages 106. For 150 less, both older steps go, since
  // one is not enough. At 0 the newest step stays although it doesn't fit, and there is no room
  // for a note on the one before.
  expect([all, all - 1, all - 150, all - 300, all - 400, all - 500, all - 700, 0].map(left)).toEqual([
    '系统 答0 问1  a  b 答1 问2 答2 没答 问3  c  d',
    '系统 答0 问1  b 答1 问2 答2 没答 问3  c  d',
    '系统 答0 问1 答1 问2 答2 没答 问3  c  d',
    '系统 答0 问1 答1 问2 答2 问3  c  d',
    '系统 问1 答1 问2 答2 问3  c  d',
    '系统 问2 答2 问3  c  d',
    '系统 问3  c  d',
    '系统 问3  d',
  ]);
});

test('of a step that is left out a note stays beside the question, shorter where there is little room', () => {
  const step = (path: string): ModelMessage[] => {
    // The arguments have 41 characters before the first x, so the 100 of a full note end right
    // before the first emoji.
    const written = JSON.stringify({ action: 'append', path, content: 'x'.repeat(59) + '😀'.repeat(2000) });
    const call = { id: path, type: 'function' as const, function: { name: 'file_ops', arguments: written } };
    const content = `{"success":\ntrue,"path":"${path}"}`;
    return [
      { role: 'assistant', content: '我来写', tool_calls: [call] },
      { role: 'tool', content, tool_call_id: path },
    ];
  };
  const newest = step('c');
  const question: ModelMessage = { role: 'user', content: '写' };
  const fitted = (room: number) => {
    const messages = [question, ...step('a'), ...step('b'), ...newest];
    const [first, ...others] = fitToBudget(messages, estimateMessagesTokens([question, ...newest]) + room);
    expect([first, ...others.slice(-2)]).toEqual([question, ...newest]);
    return others.slice(0, -2).map(({ role, content }) => `${role}: ${content}`);
  };
  const note = (path: string) =>
    `user: （这一步已经做过：file_ops {"action":"append","path":"${path}","content":"${'x'.repeat(59)}…，` +
    `结果是 {"success": true,"path":"${path}"}）`;
  // A full note takes 60 tokens, so two fit exactly into 120. With 50 characters they would take
  // 96, too many for 90, so both shrink to 20 characters and take 76.
  expect(fitted(120)).toEqual([note('a'), note('b')]);
  expect(fitted(90)).toEqual(
    Array(2).fill(expect.stringMatching(/已经做过：file_ops \{"action":"append".{0,30}…，结果是/)),
  );
  // Without room even for the shortest notes, they are left out altogether.
  expect(fitted(0)).toEqual([]);
});
