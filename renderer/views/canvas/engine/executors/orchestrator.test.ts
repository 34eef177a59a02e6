/*
 * Tests how the quick orchestrator turns one demand into text and picture nodes, and when a local
 * plan replaces the model's. `setUp` builds a project with a `plan` node and two reference
 * pictures, and its model answers with a fixed reply or fails. The tests then run the plan, alone
 * or in a whole workflow, and inspect the nodes, edges and stored data that result.
 */
import { expect, test, vi } from 'vitest';
import { getDefaultNodeData } from '#common/canvasNodeTypes';
import type { CanvasNodeInput, NodeData } from '#common/records/canvas';
import { fakeServices, openTestProject, type TestLayout } from '../../testing';
import type { EngineServices } from '../executor';
import { executeSingleNode, runWorkflow } from '../runs';

/**
 * Asks for product pictures without saying what the product is, which is the condition for the
 * local plan.
 */
const NO_PRODUCT = '帮我生成一套产品主图';

/** A node with two references. Without `reply` the model fails. */
function setUp(data: NodeData, reply?: object, more: Partial<TestLayout> = {}) {
  // `back` is connected before `front` on purpose: the created picture nodes are expected to take
  // their references in that order.
  const project = openTestProject({
    project: more.project,
    nodes: {
      plan: ['quickOrchestrator', { ...getDefaultNodeData('quickOrchestrator'), ...data }],
      front: ['refImage', { image_path: 'front.png' }],
      back: ['refImage', { image_path: 'back.png' }],
      ...more.nodes,
    },
    edges: more.edges ?? [
      ['back', 'plan', 'image-input'],
      ['front', 'plan', 'image-input'],
    ],
  });
  // `JSON.stringify(undefined)` gives `undefined`, so a missing reply falls through to the
  // rejection.
  const callModel = vi.fn<EngineServices['callModel']>(
    async () => JSON.stringify(reply) ?? Promise.reject(new Error('超时')),
  );
  const services = fakeServices({ callModel });
  const { open } = project;
  const ofType = (wanted: string) => open.nodes.filter(({ type }) => type === wanted);
  return {
    ...project,
    callModel,
    services,
    ofType,
    run: () => executeSingleNode(open, 'plan', services),
    sourcesOf: (id?: string) =>
      open.edges.filter((edge) => edge.target_node_id === id).map((edge) => edge.source_node_id),
  };
}

test('a plan is filled up, cleaned and laid out once, and none of its pictures is made in the same run', async () => {
  // The model returns two items where seven are needed, and the second holds nothing but a label.
  // Four main and three detail pictures are still expected, with local prompts in the gaps.
  const items = [{ title: '正面', prompt: '用户需求与上游文本：茶壶\n晨光' }, { prompt: '用户需求与上游文本：' }];
  const reply = { groups: [{ type: 'main', styleAnchor: '暖色', items }] };
  const settings = { detail_consistency_enabled: true, detail_size: 'wide', main_size: '16:9', quality: 'best' };
  const { open, services, stored, ofType, sourcesOf, run } = setUp(settings, reply);
  Object.assign(open.getNode('plan') ?? {}, { position_x: 100, position_y: 50 });
  // Three nodes are counted, the plan and its two references. The created pictures stay idle until
  // a later run.
  expect(await runWorkflow(open, services)).toEqual({ ok: true, message: '3 个节点完成' });
  await run();

  const texts = ofType('textInput');
  const images = ofType('text2img');
  // The columns lie 360 and 690 to the right of the plan at x 100. Main rows are 483 apart, the
  // first detail row follows after 603, and detail rows are 659 apart.
  const rows = [50, 533, 1016, 1499, 2102, 2761, 3420];
  expect(texts.map((node) => [node.position_x, node.position_y])).toEqual(rows.map((y) => [460, y]));
  expect(images.map((node) => [node.position_x, node.position_y])).toEqual(rows.map((y) => [790, y]));
  expect(texts.map(({ data }) => data.label).join()).toBe('正面,主图 2,主图 3,主图 4,详情图 1,详情图 2,详情图 3');
  expect(texts[1]?.data.text).toMatch(/^暖色。保持参考图中的产品主体外观.*生成第 2 张电商主图/);
  expect([images[0]?.data, images[4]?.data]).toMatchObject([
    { size: '16:9', quality: 'auto', model_id: 'painter', status: 'idle' },
    { size: '4:5', quick_group_type: 'detail' },
  ]);
  expect(sourcesOf(images[4]?.id)).toEqual([texts[4]?.id, 'back', 'front']);
  // With detail consistency on, a later detail picture also takes the one before it as a
  // reference; the first detail picture above has no such edge.
  expect(sourcesOf(images[6]?.id)).toEqual([texts[6]?.id, 'back', 'front', images[5]?.id]);
  expect(stored('plan')?.outputContent).toMatch(/^主图（4 张）\n1\. 正面\n茶壶。晨光\n2\. .*\n\n详情图（3 张）\n1\. /s);

  await open.patchNodeData('plan', { status: 'skipped' }); // as a stopped run leaves it
  await run();
  expect([ofType('text2img').length, stored('plan')?.status]).toEqual([7, 'done']);

  // Once the created nodes are deleted, nothing blocks the plan any more, and running it lays out
  // seven pictures again.
  for (const { id } of [...texts, ...images]) await open.removeNode(id);
  await run();
  expect(ofType('text2img')).toHaveLength(7);
});

// Of the recognised text, the scratched table must not reach the model; the summary line is cut
// down to `茶壶`. The reply offers just a detail group while no detail pictures are wanted, so the
// four main ones are filled in locally.
test('of a recognition the model learns only the product', async () => {
  const { callModel, run, ofType } = setUp(
    { instruction: NO_PRODUCT, detail_count: 0 },
    { groups: [{ type: 'detail' }] },
    {
      nodes: { seen: ['imageRecognition', { result: '木桌上有划痕\n产品总结：这是茶壶产品。' }] },
      edges: [
        ['front', 'plan', 'image-input'],
        ['seen', 'plan', 'text-input'],
      ],
    },
  );
  await run();
  const [system, user] = callModel.mock.calls[0]?.[1] ?? [];
  expect(system?.content).toContain('并提供了内部产品类型');
  expect(user?.content).toBe(
    `模式：商品图工作流\n请生成 2 个分组：主图 main 共 4 张；详情图 detail 共 0 张。\n\n用户需求与上游文本：\n${NO_PRODUCT}\n\n` +
      '内部产品上下文（仅用于提示词设计，不要原样输出字段）：\n参考图产品类型：茶壶\n\n只输出符合结构的 JSON。',
  );
  expect(ofType('text2img')).toHaveLength(4);
});

// A count of 0.6 still gives one picture, and the second item of the reply is dropped. The
// picture's single source is its text node, although two references are connected to the plan.
test('a series takes the first group of any type, and ignores pictures unless it is told to use them', async () => {
  const reply = { groups: [{ type: 'main', items: [{ prompt: '一' }, { prompt: '二' }] }] };
  const { run, ofType, sourcesOf, stored } = setUp({ mode: 'batch_image', count: 0.6 }, reply);
  await run();
  expect(stored('plan')?.outputContent).toBe('批量生图（1 张）\n1. 图片 1\n一');
  expect(sourcesOf(ofType('text2img')[0]?.id)).toHaveLength(1);
});

// In the first row the model is not asked at all, because it would have to guess the product. In
// the second it is asked once and fails, and with no product named the local plan takes over.
test.each([
  { why: 'references but no product', data: { instruction: NO_PRODUCT }, calls: 0, first: /^保持参考图.*主视觉首图/ },
  {
    why: 'neither',
    data: { instruction: NO_PRODUCT, mode: 'storyboard' },
    calls: 1,
    first: /^围绕用户需求.*第一张分镜/,
  },
])('with $why the local plan stands in for the model', async ({ data, calls, first }) => {
  const { run, callModel, ofType, stored } = setUp(data);
  await run();
  expect([stored('plan')?.status, callModel.mock.calls.length]).toEqual(['done', calls]);
  expect(ofType('textInput')[0]?.data.text).toMatch(first);
});

// The first row keeps the default instruction. There the model's failure is reported and not
// covered by a local plan. The three nodes from `setUp` remain alone in every row.
test.each([
  { data: {}, more: {}, error: '快捷编排模型生成方案失败，请检查文本模型配置或稍后重试：超时' },
  { data: { instruction: ' ' }, more: {}, error: '快捷编排需要需求文本' },
  { data: { mode: 'storyboard', require_reference: true }, more: { edges: [] }, error: '当前快捷模式需要可用参考图' },
  { data: {}, more: { project: { image_model_id: '' } }, error: '请先在画布设置中配置生图模型' },
])('planning fails with "$error"', async ({ data, more, error }) => {
  const { run, stored, open } = setUp(data, undefined, more);
  await run();
  expect([stored('plan')?.error, open.nodes.length]).toEqual([expect.stringContaining(error), 3]);
});

test('a plan that fails while it is laid out leaves nothing behind', async () => {
  const { run, operations, open, stored, listNodes } = setUp({ instruction: NO_PRODUCT });
  const createNode = operations.createNode as (id: string, input: CanvasNodeInput) => unknown;
  // Three nodes exist at the start, so creation is refused partway through the layout, when some
  // new nodes are already there to be taken back.
  operations.createNode = (id: string, input: CanvasNodeInput) =>
    open.nodes.length < 7 ? createNode(id, input) : Promise.reject(new Error('磁盘已满'));
  await run();
  expect(stored('plan')).toMatchObject({ status: 'error', error: '磁盘已满', created_node_ids: [] });
  expect([listNodes(open.project.id).length, open.edges.length]).toEqual([3, 2]);
});
