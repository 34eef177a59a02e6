/*
 * Drives the canvas in the real window, from projects built by mouse and keyboard to runs, copies,
 * export and import. One signed-in application and one page serve all tests, with a test cloud
 * answering the model calls. Some tests build their project by hand, others have it laid out and
 * opened ready-made. What the page shows is then compared with the nodes and edges in storage and
 * with the files in the data folder. Native dialogs are answered from a list, which has to be set
 * before the click that opens one.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestModel } from '#main/testing/modelService';
import { plainPicture } from '#main/testing/pictures';
import { waitFor } from '../application';
import { buttonsOf, chooseIn } from '../controls';
import { noticed } from '../notices';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';
import { CLOUD_MODELS, cardOf, dragLine, layOut, openLayout, storedEdges, storedNodes } from './canvasPages';

let running: SignedIn;
let page: Page;
let photo: string;
/**
 * Gathers uncaught errors of the page from all tests. They are compared once, after the
 * application has stopped, so a failure there may stem from any test.
 */
const pageErrors: Error[] = [];

beforeAll(async () => {
  // Even an empty list matters: only an application started with `dialogs` takes the answers given
  // later.
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  page.on('pageerror', (error) => pageErrors.push(error));
  // Cards are placed by pixel, as far right as x = 940, so the window needs a known size.
  await page.setViewportSize({ width: 1280, height: 800 });
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await running.cloud.control('PATCH /timing', { image_ms: 0, matting_ms: 0, chunk_ms: 0 });
  // A space, Chinese characters and an upper-case extension in one name, to see that picking a
  // picture copes with all of them.
  photo = beside('茶壶 照片.JPG');
  await plainPicture(300, 200, 'teal').toFile(photo);
});
afterAll(async () => {
  await running.stop();
  expect(pageErrors).toEqual([]);
});

/**
 * Next to the data folder, not in it, as a file that a user picks would be.
 */
const beside = (name: string) => join(running.application.userData, '..', name);
/**
 * Stored nodes hold paths relative to the data folder; this makes them absolute.
 */
const inData = (path = '') => join(running.application.userData, path);
const { click } = buttonsOf(() => page);
/**
 * `naturalWidth` is 0 until the picture has been decoded, so polling it for the expected width
 * proves that the file was really loaded, not just that an `img` exists.
 */
const shownWidth = (card: Locator) => card.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth);

const choose = (list: string, option: string) => chooseIn(page, list, option, { exact: false });

/**
 * Right-clicks the canvas at a point of the window and picks the node type from the menu. The card
 * is found again by that same label, so the label should be on the canvas only once.
 */
async function addAt(x: number, y: number, label: string) {
  await page.mouse.click(x, y, { button: 'right' });
  await page.getByRole('menuitem', { name: label }).click();
  await cardOf(page, label).waitFor();
  return cardOf(page, label);
}

/**
 * Drags a line from one card to a handle of another and tells whether the handle accepts it. The
 * mark is read while the button is still down, since it belongs to the line being drawn; releasing
 * first would lose it.
 */
async function connect(from: Locator, to: Locator, handle: string) {
  const target = await dragLine(from, to, handle);
  const isTaken = await target.evaluate((element) => element.classList.contains('vue-flow__handle-valid'));
  await page.mouse.up();
  return isTaken;
}

test('a workflow is built by hand and run, and its picture opens large and is copied', async () => {
  await openAddress(page, '/canvas');
  await page.getByText('暂无画布项目').waitFor();
  await click('+ 新建画布');
  await page.getByLabel('画布名称').fill(' 茶具 ');
  await choose('生图服务商', 'Cloud Models');
  await choose('生图模型', 'GPT Image 2');
  // More than is allowed: the project is stored with 20. The blanks around its name are dropped as
  // well.
  await page.getByLabel('并发数').fill('25');
  await click('创建');
  await page.getByText('画布还是空的').waitFor();
  const id = page.url().split('/').at(-1) as string;

  const text = await addAt(220, 120, '文本输入');
  const reference = await addAt(220, 400, '参考图');
  const picture = await addAt(560, 120, '文生图');
  const result = await addAt(940, 120, '图片结果');
  expect(await text.boundingBox()).toMatchObject({ x: 220, y: 120 });
  // Nothing is connected yet, so the run is refused with the missing input of each node that needs
  // one.
  await click('执行工作流');
  await noticed(page, '文生图 节点缺少必需输入：text-input; 图片结果 节点缺少必需输入：input');

  await text.getByRole('textbox').click();
  await page.getByRole('dialog').getByRole('textbox').fill('一把青瓷茶壶');
  await click('保存');
  running.application.answerDialogs(photo);
  await click('点击或拖入图片');
  await expect.poll(() => shownWidth(reference)).toBe(300);

  // Handles check what they are given: a picture fits neither the text input nor the result card.
  // Five lines are drawn and three accepted, hence three edges.
  expect(await connect(reference, picture, 'text-input')).toBe(false);
  expect(await connect(reference, result, 'input')).toBe(false);
  expect(await connect(text, picture, 'text-input')).toBe(true);
  expect(await connect(reference, picture, 'image-input')).toBe(true);
  expect(await connect(picture, result, 'input')).toBe(true);
  await expect.poll(() => page.locator('.edge').count()).toBe(3);

  await click('全局提示词');
  // `:focus` makes this wait until the editor has taken the focus by itself.
  await page.getByRole('textbox', { name: '编辑全局提示词' }).and(page.locator(':focus')).fill('暖色调');
  await click('执行工作流');
  await noticed(page, '4 个节点完成');
  await picture.getByText('已使用 1 张参考图').waitFor();
  const { requests } = await running.cloud.control('GET /requests?path=/api/gateway/image*');
  // The global prompt comes first, then a separator, then the text of the connected card.
  expect(requests[0].body.prompt).toBe('暖色调\n\n---\n\n一把青瓷茶壶');
  expect(await page.evaluate((id) => api.canvas.invoke('getProject', id), id)).toMatchObject({
    title: '茶具',
    concurrency: 20,
  });

  await click('查看大图', result);
  await click('复制图片');
  await noticed(page, '已复制到剪贴板');
  await page.keyboard.press('Escape');

  // Nodes come back in the order they were added, so the second is the reference picture and the
  // third the generated one.
  const [, stored, generated] = await storedNodes(page, id);
  // Takes the file away while the node still points to it; generating again must then report the
  // unreadable reference.
  rmSync(inData(stored?.data.image_path));
  await click('生成', picture);
  await picture.getByText(/^参考图全部读取失败（1 张）/).waitFor();
  await click('删除节点', picture);
  // All three edges touched the deleted node, so none is left.
  await expect.poll(() => page.locator('.edge').count()).toBe(0);
  expect(existsSync(inData(generated?.data.result_path))).toBe(true); // "图片创作" lists it
});

test('a run goes on beside another page and another project, and is stopped from the header', async () => {
  const model = await startTestModel();
  let answer: ServerResponse | undefined;
  // Keeps the response open instead of answering, so the run lasts until the test ends it, however
  // long the visits to other pages take.
  model.replies.push((response) => {
    answer = response;
  });
  const service = { name: '自建', type: 'openai', api_base: model.url, api_key: 'key', models: ['chat'] } as const;
  // `as const` makes the model list readonly; the page passes an ordinary array in its place.
  const provider = await page.evaluate((input) => api.model.invoke('create', { ...input, models: ['chat'] }), service);
  const other = await layOut(page, { project: { title: '别的' }, nodes: [['textInput', 0, 0]] });
  const id = await openLayout(page, {
    project: { title: '后台', text_provider_id: provider.id, text_model_id: 'chat' },
    nodes: [
      ['textInput', 0, 0, { text: '猫' }],
      ['aiText', 320, 0],
      ['aiText', 640, 0],
    ],
    edges: [
      [0, 1, 'input'],
      [1, 2, 'input'],
    ],
  });
  await click('执行工作流');
  // The request must have arrived before the page is left, or the run might not have reached the
  // model yet.
  await waitFor(() => answer, 'the request');

  await openAddress(page, `/canvas/${other}`);
  await page.getByText('未输入文本').waitFor();
  // While a run goes on in one project, cards of another can't be deleted.
  expect(await page.getByRole('button', { name: '删除节点' }).isDisabled()).toBe(true);
  await openAddress(page, '/gallery');
  await noticed(page, '任务在后台继续运行');
  // Stopping doesn't cut off the request under way. Its late answer is still taken and shown, and
  // only the node after it is skipped.
  await click('停止');
  await click('画布生成中');
  await cardOf(page, 'AI 文本').getByText('AI 润色中...').waitFor();

  answer?.end(`data: ${JSON.stringify({ choices: [{ delta: { content: '一只橘猫' } }] })}\n\ndata: [DONE]\n\n`);
  await cardOf(page, 'AI 文本').getByText('一只橘猫').waitFor();
  await noticed(page, '2 个节点完成');
  // The text card stores no status. It counts as completed together with the first rewrite, which
  // makes the two in the notice; the single request proves that the second rewrite never asked the
  // model.
  expect((await storedNodes(page, id)).map(({ data }) => data.status)).toEqual([undefined, 'done', 'skipped']);
  expect(model.requests).toHaveLength(1);
  model.stop();
});

test('nodes snap, move by keys and run; edges go by keys; opening alone changes nothing', async () => {
  const id = await openLayout(page, {
    project: { title: '键盘', ...CLOUD_MODELS },
    nodes: [
      ['textInput', 0, 0, { text: '猫' }],
      ['aiText', 320, 100],
      ['text2img', 640, 200],
    ],
    edges: [
      [0, 1, 'input'],
      [0, 2, 'image-input'],
    ], // the second would be refused today, and is shown all the same
  });
  const changedAt = () => page.evaluate(async (id) => (await api.canvas.invoke('getProject', id))?.updated_at, id);
  const positions = async () => (await storedNodes(page, id)).map((node) => [node.position_x, node.position_y]);
  // Compared again after the moves below: a new position is stored without counting as a change of
  // the project.
  const before = await changedAt();
  const [text, rewrite] = [cardOf(page, '文本输入'), cardOf(page, 'AI 文本')];

  await rewrite.getByRole('heading').hover();
  const [from, to] = [await rewrite.getByRole('heading').boundingBox(), await text.getByRole('heading').boundingBox()];
  if (!from || !to) throw new Error('No cards');
  await page.mouse.down();
  // Aims two pixels below the other card's height. Snapping closes that gap, so the stored y goes
  // from 100 to 0, not to about 2. The many small steps give the drag its intermediate moves.
  await page.mouse.move(from.x + from.width / 2, to.y + to.height / 2 + 2, { steps: 40 });
  // The guide belongs to the drag, so it is awaited before the button is released.
  await page.locator('.align-guide').waitFor({ state: 'attached' });
  await page.mouse.up();
  await expect.poll(async () => (await positions())[1]?.[1]).toBe(0);

  // Enter selects the card and the arrow key moves it down by 5. Delete must leave it alone: the
  // node is still stored, at [0, 5].
  await page.getByRole('group', { name: '文本输入', exact: true }).press('Enter');
  await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Delete');
  await expect.poll(async () => (await positions())[0]).toEqual([0, 5]);
  expect(await changedAt()).toBe(before);

  await page.getByRole('group', { name: '连线：文本输入 到 文生图' }).press('Enter');
  await page.keyboard.press('Delete');
  await expect.poll(async () => (await storedEdges(page, id)).length).toBe(1);
  await rewrite.getByRole('button', { name: 'AI 润色' }).press('Enter');
  await rewrite.getByText('完成', { exact: true }).waitFor();

  await click('画布设置');
  // A blank name is not taken over; the title is still the old one after saving.
  await page.getByLabel('画布名称').fill(' ');
  // Without a text provider the rewrite has to say what is missing on its card.
  await choose('文本处理服务商', '-- 请选择 --');
  await click('保存');
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await click('AI 润色');
  await rewrite.getByText('请先在画布设置中配置文本模型').waitFor();
  await page.getByRole('button', { name: '键盘', exact: true }).waitFor();

  await click('清空画布');
  await click('清空');
  await page.getByText('画布还是空的').waitFor();
  expect(await storedNodes(page, id)).toEqual([]);
});

test('a dropped drawing becomes a picture that models describe and cut out, and a duplicate has its own', async () => {
  // Three nodes depend on the same picture, and a concurrency of 3 leaves room for all of them at
  // once.
  const id = await openLayout(page, {
    project: { title: '识别', concurrency: 3, ...CLOUD_MODELS },
    nodes: [
      ['refImage', 0, 0],
      ['reverse', 320, 0],
      ['imageRecognition', 320, 400],
      ['matting', 640, 200],
    ],
    edges: [
      [0, 1, 'image-input'],
      [0, 2, 'image-input'],
      [0, 3, 'image-input'],
    ],
  });
  // A `DataTransfer` can't be serialised, so it is made in the page and passed on as a handle.
  const dataTransfer = await page.evaluateHandle(() => {
    const svg = '<svg xmlns="http://www.w3.org/2000/svg" width="80" height="60"><circle cx="40" cy="30" r="20"/></svg>';
    const transfer = new DataTransfer();
    transfer.items.add(new File([svg], '圆.svg', { type: 'image/svg+xml' }));
    return transfer;
  });
  await page.getByRole('button', { name: '点击或拖入图片' }).dispatchEvent('drop', { dataTransfer });
  await expect.poll(() => shownWidth(cardOf(page, '参考图'))).toBe(80);
  await click('执行工作流');
  const finished = async () => (await storedNodes(page, id)).filter(({ data }) => data.status === 'done').length;
  // Three of the four nodes reach `done`; the reference picture isn't among them.
  await expect.poll(finished).toBe(3);
  const [original, reverse, recognition, cutOut] = (await storedNodes(page, id)).map(({ data }) => data);
  for (const data of [reverse, recognition])
    expect(data).toMatchObject({ status: 'done', result: expect.stringMatching(/./) });
  expect(cutOut?.result_path).toMatch(new RegExp(`^canvas/${id}/`));
  expect(existsSync(inData(cutOut?.result_path))).toBe(true);

  await click('返回画布列表');
  await click('复制', page.getByRole('article').filter({ hasText: '识别' }));
  // The copy's own button is enabled only once copying is over. Deleting the original earlier
  // could take away files still being copied.
  await page.getByRole('article').filter({ hasText: '识别-副本' }).locator('[aria-label="复制"]:enabled').waitFor();
  // An exact match, because the name of the copy contains that of the original.
  const first = page.getByRole('article').filter({ has: page.getByText('识别', { exact: true }) });
  await click('删除', first);
  await click('确认删除');
  await first.waitFor({ state: 'detached' });
  // The original's picture goes with its project, while the copy still shows one 80 pixels wide,
  // so the copy has a file of its own.
  expect(existsSync(inData(original?.image_path))).toBe(false);
  await click('识别-副本');
  await expect.poll(() => shownWidth(cardOf(page, '参考图'))).toBe(80);

  await openAddress(page, `/canvas/${id}`);
  await page.getByText('画布不存在或已被删除').waitFor();
  expect(await page.locator('.node-card').count()).toBe(0);
});

test('projects are renamed, go into a file and come back; a damaged file tells why not', async () => {
  await layOut(page, { project: { title: '外借' }, nodes: [['text2img', 0, 0, { tier_id: '4k' }]] });
  await openAddress(page, '/canvas');
  await click('重命名', page.getByRole('article').filter({ hasText: '外借' }));
  // Goes to whatever has the focus, so renaming must focus the field and select the old name for
  // the new one to replace it.
  await page.keyboard.insertText('外借 Two');
  await page.keyboard.press('Enter');
  // Lower case finds "Two", so the search ignores case.
  await page.getByLabel('搜索画布').fill('two');
  await click('批量勾选');
  await click('外借 Two');
  const file = beside('一个.tkcanvas.json');
  running.application.answerDialogs(file);
  await click('导出选中');
  await page.getByRole('button', { name: '批量勾选' }).waitFor();

  const exported = readFileSync(file, 'utf8');
  // Gives the file a provider that isn't known here, which the import must name in its report. The
  // replacement relies on the exact spacing of the exported JSON; with another format it would
  // silently change nothing.
  writeFileSync(file, exported.replace('"image_provider_name": ""', '"image_provider_name": "别处的服务"'));
  running.application.answerDialogs(file);
  await click('导入');
  await page.getByText('外借 Two · 生图服务商: 别处的服务').waitFor();
  await click('知道了');
  await click('外借 Two (导入)');
  await cardOf(page, '文生图').waitFor();
  expect((await storedNodes(page, page.url().split('/').at(-1) as string))[0]?.data.tier_id).toBe('4k'); // no model yet
  await click('返回画布列表');

  // Without its last 20 characters the JSON is no longer complete, and the import has to say so.
  writeFileSync(file, exported.slice(0, -20));
  running.application.answerDialogs(file);
  await click('导入');
  await page.getByText(/^导入失败: 文件格式错误/).waitFor();
});

test('a reply that is sent to the canvas becomes the first card of a new project, once', async () => {
  await page.reload();
  await page.evaluate(() => api.bot.invoke('create', { name: '助手' }));
  await openAddress(page, '/bots');
  await click('开始对话');
  await click('新建对话');
  // The reply opens with a picture, but only the words after it are to arrive in the text card.
  await running.cloud.control('POST /replies', [{ content: '![花](https://a.cn/花.png)\n\n春天来了' }]);
  await page.getByRole('textbox', { name: '编辑消息' }).fill('写一句文案');
  await page.keyboard.press('Enter');
  await page.getByRole('article', { name: '回复' }).getByText('春天来了').waitFor();
  await click('发送到');
  await page.getByRole('menuitem', { name: '流式画布' }).click();
  await page.getByRole('dialog', { name: '新建流式画布' }).getByLabel('画布名称').fill('文案');
  await page.keyboard.press('Enter');
  const text = cardOf(page, '文本输入').getByRole('textbox');
  await expect.poll(() => text.inputValue()).toBe('春天来了');
  await click('返回画布列表');
  await page.getByRole('button', { name: '文案', exact: true }).waitFor();
  // Back on the list, the dialog for a new project must not open a second time for the same reply.
  expect(await page.getByRole('dialog').count()).toBe(0);
});
