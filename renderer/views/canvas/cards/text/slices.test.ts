/*
 * Checks slicing by model on a small project whose one old row is wired to a picture node. The
 * fake model sends each test's answer as JSON text; the tests then compare the stored rows and the
 * edges.
 */
import { expect, test, vi } from 'vitest';
import type { EngineServices } from '../../engine/executor';
import { fakeServices, openTestProject } from '../../testing';
import { sliceByModel } from './slices';

function setUp(answer: unknown) {
  // The edge leaves by `output-old`, the handle of the row `old`, so it must go when that row is
  // replaced.
  const { open, stored } = openTestProject({
    nodes: { list: ['promptSlice', { rows: [{ id: 'old', text: '旧' }] }], image: ['text2img'] },
    edges: [['list', 'image', 'text-input', 'output-old']],
  });
  const callModel = vi.fn<EngineServices['callModel']>(async () => JSON.stringify(answer));
  const slicing = sliceByModel({ open, services: fakeServices({ callModel }) }, 'list', {
    description: '四季',
    count: 50,
  });
  return { open, callModel, slicing, texts: () => stored('list')?.rows?.map(({ text }) => text) };
}

// Of 33 items 20 stay, blank ones included. The asked count of 50 also shrinks to 20 in the
// prompt.
test('twenty rows at most take the place of the old ones and their connections', async () => {
  const { open, callModel, slicing, texts } = setUp({
    note: '',
    items: [' 春 ', 2, { 季: '秋' }, ...Array(30).fill('')],
  });
  await slicing;
  expect(callModel.mock.calls[0]?.[1][0]?.content).toContain('恰好 20 条');
  expect([texts()?.slice(0, 3), texts()?.length, open.edges]).toEqual([['春', '2', '{"季":"秋"}'], 20, []]);
});

test.each([
  { answer: { prompts: [] }, error: 'AI 返回的 JSON 中找不到数组' },
  { answer: { prompts: '春' }, error: 'AI 返回的 JSON 中找不到数组' },
  { answer: 4, error: 'AI 未返回合法的 JSON' },
])('rows and connections stay after the answer $answer', async ({ answer, error }) => {
  const { open, slicing, texts } = setUp(answer);
  await expect(slicing).rejects.toThrow(error);
  expect([texts(), open.edges.length]).toEqual([['旧'], 1]);
});
