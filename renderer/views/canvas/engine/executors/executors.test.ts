/*
 * Runs nodes through the engine's own entry points on a small test project with fake services,
 * then checks what is stored for them. `run` covers the cases with a single node under test: it
 * builds the node and its upstream sources from a `Case`, executes it alone and returns its stored
 * data. Tests that need named nodes, a stored character or an unfinished order open their project
 * themselves. The mocks keep their calls, so a test can compare what was sent to a service with
 * what ended up on the node.
 */
import { expect, test, vi } from 'vitest';
import { getNodeTypeDef } from '#common/canvasNodeTypes';
import type { CanvasProjectInput, NodeData } from '#common/records/canvas';
import type { ImageGeneration } from '#common/records/imageGeneration';
import { getSystemPrompt } from '#shell/pictures/imageToPrompt';
import { anyRunning, workflowRun } from '#shell/stores/workflowRun';
import { fakeServices, openTestProject, type TestLayout } from '../../testing';
import type { EngineServices } from '../executor';
import { executeSingleNode, resumeOrders, runWorkflow } from '../runs';

/**
 * A node under test and its surroundings. `texts` and `images` become source nodes wired to it in
 * the order given, and `fakes` replaces single services for that case.
 */
interface Case {
  type: string;
  data?: NodeData;
  texts?: string[];
  /** Paths with "gone" in them cannot be read, and those with "odd" not decoded. */
  images?: string[];
  project?: CanvasProjectInput;
  fakes?: Partial<EngineServices>;
}

/**
 * The `data:` prefix marks a picture that has no file, which is what the executors look at; the
 * payload is never decoded here.
 */
const INLINE = 'data:image/png;base64,inline';
/**
 * Answers the path in place of the file's content, so an expected reference shows which file was
 * read.
 */
const readFileBase64 = async (path: string) => (path.includes('gone') ? Promise.reject(new Error('ENOENT')) : path);
/**
 * The prefix makes a reduced picture distinguishable from one that was passed on as it was read.
 * `run` uses this one fake for both ways of shrinking a picture.
 */
const makeSmall = async (url: string) => (url.includes('odd') ? Promise.reject(new Error('unknown')) : `small ${url}`);
const answering = (reply: string) => vi.fn<EngineServices['callModel']>(async () => reply);
/**
 * The record may be partial, since a test states just the fields it needs; the cast hides the rest
 * from the type checker.
 */
const generating = (record: Partial<ImageGeneration> = { status: 'done', id: 'g', result_path: 'canvas/g.png' }) =>
  vi.fn<EngineServices['generateImages']>(async () => [record as ImageGeneration]);

/** Runs one node alone, and answers what the back end then holds of it. */
async function run({ type, data, texts = [], images = [], project, fakes }: Case) {
  // `Required` lets `feed` add to nodes and edges without checking that they exist.
  const layout: Required<TestLayout> = { project: project ?? {}, nodes: { node: [type, data] }, edges: [] };
  // Wires a source to the node's first input of the given data type. The handle is looked up in
  // the type's definition, so a case need not know what the input is called.
  const feed = (dataType: string, source: TestLayout['nodes'][string]) => {
    // Each call adds one edge, so the edge count gives a fresh id: two texts and three pictures
    // become `source-0` to `source-4`.
    const id = `source-${layout.edges.length}`;
    layout.nodes[id] = source;
    layout.edges.push([
      id,
      'node',
      getNodeTypeDef(type)?.inputs.find((input) => input.dataType === dataType)?.handle ?? '',
    ]);
  };
  for (const text of texts) feed('text', ['textInput', { text }]);
  for (const image_path of images) feed('image', ['refImage', { image_path }]);
  const { open, stored } = openTestProject(layout);
  // The case's own fakes are spread last and win over the defaults. The call resolves even when
  // the node fails, so failures are read from the stored data instead of being caught.
  await executeSingleNode(
    open,
    'node',
    fakeServices({ readFileBase64, compressImage: makeSmall, reduceReference: makeSmall, ...fakes }),
  );
  return stored('node');
}

// A node without a `system_prompt` still sends a system message, so a default has to step in for
// the missing field, but not for one that was cleared.
test.each([
  { data: {}, roles: ['system', 'user'] },
  { data: { system_prompt: '' }, roles: ['user'] },
])('an AI-text node with $data sends $roles', async ({ data, roles }) => {
  const callModel = answering('长文');
  expect(await run({ type: 'aiText', data, texts: ['一', '二'], fakes: { callModel } })).toMatchObject({
    text: '一\n二',
    result: '长文',
  });
  expect(callModel.mock.lastCall?.[1].map(({ role }) => role)).toEqual(roles);
});

test("a picture is ordered with the project's model and prompt, and without references that are gone", async () => {
  const generateImages = generating();
  const data = await run({
    type: 'text2img',
    data: { model_id: 'old', size: '3:2', tier_id: '4k' },
    texts: ['壶', '柿子 '],
    images: ['odd.JPG', 'gone.png', INLINE],
    project: { system_prompt: ' 暖色 ' },
    fakes: { generateImages },
  });
  // The model set on the node loses to the project's, while its size and tier are kept. The texts
  // are joined by a line break and trimmed at the end, and the trimmed project prompt goes before
  // them above a separator. Of three pictures, `odd.JPG` can be read but not reduced and is sent
  // unreduced, `gone.png` is dropped, and the inline one is sent small: two references, one
  // failure.
  expect(generateImages.mock.lastCall?.[0]).toMatchObject({
    prompt: '暖色\n\n---\n\n壶\n柿子',
    modelId: 'painter',
    size: '3:2',
    tierId: '4k',
    canvasNodeId: 'node',
    refImages: ['data:image/jpeg;base64,/data/odd.JPG', `small ${INLINE}`],
  });
  expect(data).toMatchObject({ status: 'done', generation_id: 'g', result_path: 'canvas/g.png', ref_image_count: 2 });
  // The id sent with the order is also stored on the node. A later page needs it to ask for the
  // result, as the last test does with order `o`.
  expect(data?.order_id).toBe(generateImages.mock.lastCall?.[0].genId);
  expect(workflowRun.refImageWarnings).toEqual([{ nodeId: 'node', failed: 1, total: 3 }]);
});

// Text from upstream replaces the node's own prompt, and the project's prompt suffices when
// neither is given.
test.each([
  { texts: ['上游'], data: { prompt: '自己' }, prompt: '上游' },
  { data: { prompt: '自己' }, prompt: '自己' },
  { project: { system_prompt: '全局' }, prompt: '全局' },
])('image to image sends "$prompt"', async ({ prompt, ...given }) => {
  const generateImages = generating();
  await run({ type: 'img2img', images: ['a.png'], ...given, fakes: { generateImages } });
  expect(generateImages.mock.lastCall?.[0].prompt).toBe(prompt);
});

// The node names a provider but no model, so `mine` is kept and `viewer` is filled in. For
// `sd_tag` the English system prompt is expected although the node asks for `cn`. The second
// picture is not sent, and the reply is trimmed.
test('a vision model gets the first picture, made small; service and model fall back each on its own', async () => {
  const callModel = answering(' teapot ');
  const data = { vision_provider_id: 'mine', style_preset: 'sd_tag', output_lang: 'cn' };
  expect(await run({ type: 'reverse', data, images: [INLINE, 'b.png'], fakes: { callModel } })).toMatchObject({
    result: 'teapot',
  });
  expect(callModel).toHaveBeenCalledWith({ providerId: 'mine', modelId: 'viewer' }, [
    { role: 'system', content: getSystemPrompt('sd_tag', 'en') },
    {
      role: 'user',
      content: [
        { type: 'text', text: '请为这张图片生成提示词。' },
        { type: 'image_url', image_url: { url: `small ${INLINE}` } },
      ],
    },
  ]);
});

// With a Windows data folder, the result `D:\数据\canvas\p\node_t.png` loses its first part, has its
// backslashes turned and its leading slash removed, which leaves `canvas/p/node_t.png`.
test('a cut-out stores an inline picture first, and names its result as on every system', async () => {
  const resultPath = 'D:\\数据\\canvas\\p\\node_t.png';
  const segment = vi.fn<EngineServices['segment']>(async () => ({ taskId: 't', status: 'completed', resultPath }));
  const saveNodeImage = async () => ({ image_path: 'canvas/p/node_1.png' });
  const data = await run({
    type: 'matting',
    images: [INLINE],
    fakes: { segment, saveNodeImage, getDataDir: async () => 'D:\\数据' },
  });
  // The path sent to the service has mixed separators, because the stored relative path is
  // appended to the data folder with a forward slash.
  expect(segment.mock.lastCall?.[0]).toMatchObject({
    localPath: 'D:\\数据/canvas/p/node_1.png',
    source: 'cloud',
    addToGallery: false,
  });
  expect(data).toMatchObject({ status: 'done', result_path: 'canvas/p/node_t.png', matting_task_id: 't' });
});

/**
 * Creates the rejection when called. A promise rejected up front would count as unhandled in the
 * cases that never use it.
 */
const refusing = () => Promise.reject(new Error('不行'));

// A row states just what differs from a node with one text and one picture, and `error` may be any
// part of the message. In the row with a `result_url`, the picture was made but not downloaded, so
// its address has to appear in the error.
test.each<Case & { error: string }>([
  { type: 'aiText', project: { text_model_id: '' }, error: '请先在画布设置中配置文本模型' },
  { type: 'text2img', project: { image_provider_id: '' }, error: '请先在画布设置中配置生图模型' },
  { type: 'text2img', texts: [' \n'], error: '文生图节点需要提示词' },
  { type: 'text2img', images: ['gone', 'gone'], error: '参考图全部读取失败（2 张）' },
  { type: 'text2img', fakes: { generateImages: generating({ status: 'error', error: '被拦截' }) }, error: '被拦截' },
  {
    type: 'text2img',
    fakes: { generateImages: generating({ status: 'error', error: '图片下载失败', result_url: 'https://made/a.png' }) },
    error: 'https://made/a.png',
  },
  { type: 'img2img', texts: [], error: '图生图节点需要提示词' },
  { type: 'reverse', project: { vision_model_id: '' }, error: '请在节点上选择视觉模型' },
  { type: 'reverse', images: ['gone', 'a.png'], error: '参考图读取失败' },
  { type: 'reverse', fakes: { compressImage: refusing }, error: '参考图压缩失败：不行' },
  { type: 'imageRecognition', fakes: { callModel: answering(' ') }, error: '识图未返回结果' },
  { type: 'matting', data: { matting_source: 'custom' }, error: '自定义模式需要在节点上选择' },
  { type: 'matting', fakes: { segment: refusing }, error: '抠图调用失败：不行' },
  { type: 'matting', fakes: { segment: async () => ({ taskId: 't', status: 'failed' }) }, error: '抠图失败' },
])('$type fails with "$error", and keeps its earlier result', async ({ error, ...given }) => {
  // `given` may replace the default text and picture, but `data` is merged after it, so that
  // `result_path` is present in every row and can be checked for survival.
  const data = await run({
    texts: ['壶'],
    images: ['a.png'],
    ...given,
    data: { ...given.data, result_path: 'earlier' },
  });
  expect(data).toMatchObject({ status: 'error', error: expect.stringContaining(error), result_path: 'earlier' });
});

// The upstream text takes the place of the old description, and the project's prompt must not
// appear in the order. When storing the character fails, the picture still counts as done, but the
// old `character_id` is cleared, since it belongs to an earlier portrait.
test('a portrait is made without the global prompt, and shows although its character was not stored', async () => {
  const { open, stored } = openTestProject({
    project: { system_prompt: '暖色' },
    nodes: {
      words: ['textInput', { text: '红发骑士' }],
      hero: ['createCharacter', { description: '旧', character_id: 'old' }],
    },
    edges: [['words', 'hero', 'text-input']],
  });
  const generateImages = generating({ status: 'done', prompt: '红发骑士', result_path: 'hero.png' });
  const createCharacter = vi.fn(() => Promise.reject(new Error('磁盘已满')));
  await executeSingleNode(open, 'hero', fakeServices({ generateImages, createCharacter }));
  expect(generateImages).toHaveBeenCalledWith(expect.objectContaining({ prompt: '红发骑士', canvasNodeId: 'hero' }));
  expect(createCharacter).toHaveBeenCalledWith(open.project.id, {
    name: '角色',
    description: '红发骑士',
    ref_image_path: 'hero.png',
  });
  expect(stored('hero')).toMatchObject({ status: 'done', result_path: 'hero.png', character_id: '' });
});

const DONE = { status: 'done', result_path: 'new.png', ref_images: ['a'] };
/**
 * The path is absolute here and expected relative in the table, so a resumed cut-out goes through
 * the same shortening as a fresh one.
 */
const CUT_OUT = { id: 'o', status: 'completed', result_path: '/data/canvas/p/node_o.png' };

test.each<{ why: string; type: string; record: object | null; left: NodeData }>([
  { why: 'gets its picture', type: 'text2img', record: DONE, left: { status: 'done', result_path: 'new.png' } },
  {
    why: 'gets its failure',
    type: 'text2img',
    record: { status: 'error', error: '被拦截' },
    left: { status: 'error', error: '被拦截' },
  },
  {
    why: 'can run again where nothing was ordered',
    type: 'text2img',
    record: null,
    left: { status: 'idle', result_path: 'old.png' },
  },
  {
    why: 'gets its cut-out',
    type: 'matting',
    record: CUT_OUT,
    left: { status: 'done', matting_task_id: 'o', result_path: 'canvas/p/node_o.png' },
  },
])('a node whose page had gone $why, and no run orders again before that', async ({ type, record, left }) => {
  // This is the state a page leaves behind when it goes away during an order: still running, with
  // the order's id and the earlier picture.
  const { open, stored } = openTestProject({
    nodes: {
      words: ['textInput', { text: '壶' }],
      node: [type, { status: 'running', order_id: 'o', result_path: 'old.png' }],
    },
    edges: [['words', 'node', 'text-input']],
  });
  // `end` receives the real resolver once `awaitOrder` is called, so the order stays open until
  // the test closes it. The one mock serves pictures and cut-outs alike.
  let end = (_: never) => {};
  const awaitOrder = vi.fn(() => new Promise<never>((resolve) => (end = resolve)));
  const services = fakeServices({ awaitGeneration: awaitOrder, awaitCutOut: awaitOrder });
  expect(resumeOrders(open, services)).toEqual([open.getNode('node')]);
  // The node is already being followed, so a second call finds nothing to resume, and a whole run
  // is refused until the order has ended.
  expect(resumeOrders(open, services)).toEqual([]);
  expect((await runWorkflow(open, services)).message).toBe('有节点正在单独执行，请稍候');
  end(record as never);
  // Polling is needed because `resumeOrders` returns the nodes at once and not a promise for their
  // results.
  await expect.poll(() => stored('node')).toMatchObject(left);
  expect(awaitOrder.mock.calls).toEqual([['o']]);
  expect(anyRunning.value).toBe(false);
});
