// The canvas's plans, stories and videos, its handle menu and its layout.

import { copyFileSync, existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { root, waitFor } from '../application';
import { buttonsOf, chooseIn } from '../controls';
import { noticed } from '../notices';
import { writeRecording } from '../realFiles';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';
import { CLOUD_MODELS, cardOf, type Layout, layOut, openLayout, storedEdges, storedNodes } from './canvasPages';

let running: SignedIn;
let page: Page;
let image_data: string;
/**
 * Filled by the listener set in `beforeAll` and checked after the last test, so an uncaught error
 * in the page fails the run even when the test that caused it passed.
 */
const pageErrors: Error[] = [];

beforeAll(async () => {
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  page.on('pageerror', (error) => pageErrors.push(error));
  await page.setViewportSize({ width: 1280, height: 800 });
  // Pictures and text come without delay, but a video takes an hour (3,600,000 ms). It therefore
  // stays unfinished until a test sets its task to completed.
  await running.cloud.control('PATCH /timing', { image_ms: 0, chunk_ms: 0, matting_ms: 0, video_ms: 3_600_000 });
  const photo = plainPicture(300, 200, 'teal');
  image_data = `data:image/png;base64,${(await photo.png().toBuffer()).toString('base64')}`;
});
afterAll(async () => {
  // The application is stopped before the errors are compared, because a failed expectation would
  // skip whatever follows it.
  await running.stop();
  expect(pageErrors).toEqual([]);
});

/**
 * Without a path this is the user data folder itself, and a path starting with `../` lies beside
 * it.
 */
const inData = (path = '') => join(running.application.userData, path);
/**
 * Takes a function, since `page` has no value yet when this line runs.
 */
const { button } = buttonsOf(() => page);
const lines = () => page.locator('.edge');
const open = (title: string, nodes: Layout['nodes'], edges?: Layout['edges']) =>
  openLayout(page, { project: { title, ...CLOUD_MODELS, concurrency: 4 }, nodes, edges });
/**
 * Answers for the first stored node of that type, and undefined if there is none. It reads what is
 * stored, not what the cards show.
 */
const dataOf = async (id: string, type: string) =>
  (await storedNodes(page, id)).find((node) => node.type === type)?.data;

test('outputs make and connect nodes by keyboard and mouse, and a selected line is deleted in its middle', async () => {
  const id = await open('连线', [
    ['textInput', 0, 0, { text: '茶壶' }],
    ['aiText', 400, 300],
  ]);
  const output = button('文本输出', cardOf(page, '文本输入'));
  await output.press('Enter');
  const wanted = page.getByRole('menuitem', { name: '文生图' });
  const hasFocus = () => wanted.evaluate((entry) => entry === document.activeElement);
  // Steps through the menu until the wanted entry has the focus, so the test does not depend on
  // how many entries come before it.
  while (!(await hasFocus())) await page.keyboard.press('ArrowDown');
  await page.keyboard.press('Enter');
  await page.locator('.vue-flow__node.selected:focus').getByText('文生图').waitFor();
  // The new node is the last one stored. Its source lies at 0, 0, so it was put 320 to the right
  // at the same height.
  expect((await storedNodes(page, id)).at(-1)).toMatchObject({ position_x: 320, position_y: 0 });

  await output.click();
  const menu = page.getByRole('menu', { name: '文本输出' });
  // The entries must be menu items throughout, with no plain buttons or headings among them.
  expect([await menu.getByRole('button').count(), await menu.getByRole('heading').count()]).toEqual([0, 0]);
  const entry = menu.getByRole('menuitemcheckbox', { name: 'AI 文本 #1' });
  await entry.hover();
  const lit = page.locator('.spotlight', { hasText: 'AI 文本' });
  expect(await lit.evaluate((card) => getComputedStyle(card).outlineStyle)).toBe('solid');
  await entry.click();
  await entry.getByText('点击断开').waitFor();
  // This node was connected when the menu made it, so choosing its checked entry takes that line
  // away again.
  await page.getByRole('menuitemcheckbox', { name: '文生图 #1' }).click();
  // The array must match in length too, so exactly one line is left: the one to the AI text node.
  await expect.poll(() => storedEdges(page, id)).toMatchObject([{ target_handle: 'input' }]);
  await page.keyboard.press('Escape');
  await page.locator('.spotlight').waitFor({ state: 'detached' });

  await cardOf(page, '文本输入').getByRole('heading').click();
  await page.locator('.edge-flow-downstream').waitFor();
  // The line is selected by keyboard first. Selecting a card must then take its delete button
  // away, before the same is done by mouse.
  await page.locator('.edge').press('Enter');
  await button('删除连线').waitFor();
  await cardOf(page, 'AI 文本').getByRole('heading').click();
  await button('删除连线').waitFor({ state: 'detached' });
  // `force` skips the check that nothing covers the line at the point of the click, which would
  // otherwise hold the click up.
  await page.locator('.edge').click({ force: true }); // its middle lies on it
  await button('删除连线').click();
  await expect.poll(() => storedEdges(page, id)).toEqual([]);
});

test('a photo and a demand become a set of pictures, which is tidied and untidied', async () => {
  const id = await open(
    '商品图',
    [
      ['refImage', 0, 0, { image_data }],
      ['imageRecognition', 0, 330],
      ['reverse', -300, 330],
      ['quickOrchestrator', 340, 0],
    ],
    [
      [0, 1, 'image-input'],
      [0, 2, 'image-input'],
      [1, 3, 'text-input'],
    ],
  );
  const plan = cardOf(page, '快捷编排');
  // The plan has only its text input so far, from the recognition node. The next step connects the
  // photo to it as well.
  await plan.getByText('此模式需要先连接参考图节点或上游图片结果').waitFor();
  await button('图像输出', cardOf(page, '参考图')).click();
  await page.getByRole('menuitemcheckbox', { name: '快捷编排' }).click();
  await page.keyboard.press('Escape');
  await chooseIn(cardOf(page, '图片反推'), '风格', 'SD 标签');
  await plan.getByRole('spinbutton', { name: '主图数量' }).fill('1');
  await plan.getByRole('spinbutton', { name: '详情图数量' }).fill('1');
  await button('生成方案并展开').click();
  // One main and one detail picture expand into four nodes. With the four laid out at the start
  // that makes eight, the number the workflow later reports as done.
  await plan.getByText('已展开 4 个节点，避免重复创建').waitFor();
  expect(await dataOf(id, 'textInput')).toMatchObject({ text: expect.not.stringMatching(/根据参考图|详情图，分别/) });
  // Expanding only lays the nodes out. The pictures are not made until the workflow runs.
  expect(await dataOf(id, 'text2img')).toMatchObject({ status: 'idle' });

  await button('执行工作流').click();
  await noticed(page, '8 个节点完成');
  // Choosing the SD tag style on the card is stored as `sd_tag`, and the output language stands at
  // English with it.
  expect(await dataOf(id, 'reverse')).toMatchObject({ style_preset: 'sd_tag', output_lang: 'en', status: 'done' });
  const [upper, lower] = await Promise.all([1, 2].map((number) => cardOf(page, '文生图', number).boundingBox()));
  // A card grows when its picture arrives, so the lower edge of the first is measured against the
  // top of the second after the run.
  expect((upper?.y ?? 0) + (upper?.height ?? 0)).toBeLessThan(lower?.y ?? 0); // the finished cards have room

  const tops = async () => (await storedNodes(page, id)).map(({ position_y }) => position_y);
  const before = await tops();
  // A handle to this one element, not a locator, which would also find a card drawn anew. At the
  // end it tells whether tidying and undoing kept the element in the page.
  const card = await plan.elementHandle();
  await page.clock.install(); // the offer to undo must outlast a busy machine
  // The page's clock stands still from here until `resume`, so the offer to undo cannot run out
  // between the steps. The moment must lie ahead of the page's present time, hence the added
  // minute.
  await page.clock.pauseAt(Date.now() + 60_000);
  await button('整理布局').press('Enter');
  await page.getByRole('menuitem', { name: '上到下整理' }).press('Enter');
  await button(/^撤销/).waitFor();
  // The tops come in the order in which the nodes were laid out: photo, recognition, reverse
  // (skipped here) and plan. Going from top to bottom, each of the three must lie lower than the
  // one that feeds it.
  const [photo = 0, seen = 0, , planned = 0] = await tops();
  expect([photo < seen, seen < planned]).toEqual([true, true]);
  // Waits until the card on the page has reached its stored height, so that undoing starts from a
  // finished move.
  await page.locator(`.vue-flow__node[style*="${planned}px)"]`).getByText('快捷编排').waitFor();
  await button(/^撤销/).press('Enter');
  await page.getByText('已撤销布局整理').waitFor();
  await page.clock.resume();
  // Undoing brings every height back, while the direction chosen for the layout stays `TB`, as the
  // next check shows.
  expect([await tops(), await card?.evaluate((element) => element.isConnected)]).toEqual([before, true]);
  expect(await page.evaluate((id) => api.canvas.invoke('getProject', id), id)).toMatchObject({
    layout_direction: 'TB',
  });
});

test('a picture has its place before it is loaded, also where another card shows it or what was cut from it', async () => {
  // Uses `layOut` without opening the editor, because the result paths have to be stored before
  // the cards are first drawn.
  const id = await layOut(page, {
    project: { title: '竖图' },
    nodes: [
      ['text2img', 0, 0, { size: '9:16' }],
      ['imageResult', 400, 0],
      ['matting', 800, 0, { status: 'done' }],
    ],
    edges: [[0, 2, 'image-input']],
  });
  const [maker, shown, cut] = await storedNodes(page, id);
  // Each pair holds a node and the node whose id names its picture. The result card has no line
  // but shares the maker's path, while the cut-out has a path of its own and a line from the
  // maker.
  for (const [node, from] of [
    [maker, maker],
    [shown, maker],
    [cut, cut],
  ]) {
    const data = { ...node?.data, result_path: `canvas/${id}/${from?.id}_1.png` };
    await page.evaluate(([id, data]) => api.canvas.invoke('updateNode', id, { data }), [node?.id ?? '', data] as const);
  }
  // The handler neither answers nor passes the request on, so the pictures stay without a size of
  // their own. The cards can only take the ratio from the maker's `9:16`.
  await page.route('**/file?*', () => {}); // never answered
  await openAddress(page, `/canvas/${id}`);
  const pictures = page.locator('.node-card img');
  await expect.poll(() => pictures.count()).toBe(3);
  const ratios = await pictures.evaluateAll((all) => all.map((image) => image.clientWidth / image.clientHeight));
  // One decimal place allows a difference of just under 0.05, so about 0.51 to 0.61 passes for
  // 0.5625. That leaves room for sizes rounded to whole pixels.
  for (const ratio of ratios) expect(ratio).toBeCloseTo(9 / 16, 1);
  await page.unroute('**/file?*');
});

test('rows and shots feed nodes one by one, and a character outlives its node', async () => {
  const id = await open(
    '故事',
    [
      ['promptSlice', 0, 0],
      ['storyboard', 340, 0, { text: '清晨出门。走进森林。遇见小鹿。' }],
      ['createCharacter', 720, 0],
      ['characterRef', 1040, 0],
    ],
    [[1, 2, 'text-input', 'output-s2']],
  );
  await button('AI', cardOf(page, '提示词切片')).click();
  await page.getByRole('textbox', { name: '描述', exact: true }).click();
  await page.getByRole('dialog', { name: '编辑 AI 切片描述' }).getByRole('textbox').fill('四季的茶山');
  await button('保存').click();
  await page.getByRole('spinbutton', { name: '切片数' }).fill('2');
  // Holding the answer keeps the slicing under way long enough to see that no row can be added.
  // Deleting the rules lets it go on.
  await running.cloud.hold({ path: '*/chat/completions' });
  await button('生成').click();
  await button('添加一行').and(page.locator(':disabled')).waitFor(); // the answer replaces all rows
  await running.cloud.control('DELETE /rules');
  await page.getByText('2/20').waitFor();
  expect(await lines().count()).toBe(0); // the shot of the stored line is not there yet

  await page.getByRole('textbox', { name: '角色名' }).fill('小鹿');
  await button('执行工作流').click();
  await page.getByText('已入库').waitFor();
  // The stored line leaves from a shot, so it can be drawn only when the run has given the
  // storyboard its shots.
  await expect.poll(() => lines().count()).toBe(1);
  // The node that made the character is removed first. The reference card must then find it in the
  // character list alone.
  await button('删除节点', cardOf(page, '创建角色')).click();
  await cardOf(page, '创建角色').waitFor({ state: 'detached' });
  const reference = cardOf(page, '角色引用');
  await button('刷新', reference).click();
  await chooseIn(reference, '选择角色', '小鹿');
  // Without the fallback `none`, an empty or absent path would lead to the user data folder, which
  // exists, and the poll would pass before any picture was there.
  await expect
    .poll(async () => existsSync(inData((await dataOf(id, 'characterRef'))?.image_path || 'none')))
    .toBe(true);
  const [character] = await page.evaluate((id) => api.canvas.invoke('listCharacters', id), id);
  // Handles count from zero: `output-s2` carries the third shot, whose sentence is the one about
  // meeting the deer.
  expect(character?.description).toContain('遇见小鹿');
});

test('a video is refused, made, taken up after a restart, played from disk, and deleted in the library', async () => {
  const id = await open(
    '视频',
    [
      ['aiVideo', 0, 0, { prompt: '海浪' }],
      ['videoResult', 360, 0],
      ['videoFrames', 360, 300],
    ],
    [
      [0, 1, 'input'],
      [0, 2, 'video-input'],
    ],
  );
  const card = cardOf(page, 'AI 视频');
  await chooseIn(card, '模式', '首尾帧');
  await card.getByText('当前规格暂无可用计费档').waitFor();
  await chooseIn(card, '模型', 'Grok Clip');
  await card.getByText('计费：8 积分 / 次').waitFor();
  const match = { method: 'POST', path: '/api/client/videos/tasks' };
  // The rule holds for one request only, so the first click is refused and the second, with the
  // same settings, creates the task.
  await running.cloud.control('POST /rules', { match, times: 1, then: { status: 403, body: { error: '额度已用完' } } });
  await button('生成视频').click();
  await card.getByText('额度已用完').waitFor();
  await button('生成视频').click();
  // The id must be stored before the page is left, since it is all that ties the node to its task
  // after the reload.
  const taskId = await waitFor(async () => (await dataOf(id, 'aiVideo'))?.cloud_task_id, 'the task');

  // Leaves the editor and reloads, so nothing in the page still follows the task when it is
  // completed. Opening the project again has to pick it up.
  await openAddress(page, '/canvas');
  await page.reload();
  await running.cloud.control(`POST /tasks/${taskId}`, { status: 'completed' });
  // The list of models fails while the finished video is fetched. The result must appear all the
  // same, with the card merely saying that it has no model to offer.
  await running.cloud.control('POST /rules', { match: { path: '/api/client/videos/catalog' }, then: { status: 503 } });
  await openAddress(page, `/canvas/${id}`);
  // A source that starts with `/file?` is the copy on this computer, not the cloud's address.
  await cardOf(page, '视频结果').locator('video[src^="/file?"]').waitFor();
  await card.getByText('（无可用视频模型）').waitFor();

  // The cloud's address has expired.
  await running.cloud.control('POST /rules', { match: { path: `/files/videos/${taskId}*` }, then: { status: 404 } });
  // The cloud now answers 404 for this video, so the four frames can only come from the copy on
  // disk.
  await button('抽取关键帧').click();
  await page.getByText('4 帧').waitFor();

  await page.evaluate((taskId) => api.videoGen.invoke('delete', taskId, true), taskId);
  await page.getByText('等待上游视频输入').waitFor();
  const before = await dataOf(id, 'aiVideo');
  // Deleting the video empties the task but keeps the chosen model, which the rest of the test
  // relies on.
  expect(before).toMatchObject({ status: 'idle', cloud_task_id: '', model_id: 'grok-clip' });
  await running.cloud.control('DELETE /rules');

  // Here the list arrives but is empty, unlike the failed request above. The stored choice must
  // survive that too.
  await running.cloud.control('PATCH /data', { video_catalog: { enabled: true, models: [] } });
  await page.reload();
  await cardOf(page, 'AI 视频').waitFor();
  // Waits for the requests to settle, so that a change made in answer to the empty list would
  // already show in the comparison below.
  await page.waitForLoadState('networkidle');
  expect(await dataOf(id, 'aiVideo')).toEqual(before);
});

test('a video of the computer gives its own frames, each with an output, and a prompt', async () => {
  const id = await open(
    '拆视频',
    [
      ['videoInput', 0, 0],
      ['videoFrames', 320, 0],
      ['imageResult', 680, 0],
      ['videoReverse', 320, 400],
    ],
    [
      [0, 1, 'video-input'],
      [1, 2, 'input', 'output-f3'],
      [0, 3, 'video-input'],
    ],
  );
  // The file lies outside the user data folder, and its name holds a blank and Chinese. The same
  // path is written three times with different contents.
  const path = inData('../我的 视频.mp4');
  const frames = cardOf(page, '关键帧抽取');
  writeFileSync(path, 'no video');
  // The answer is set before the click, because the click opens the file dialog that takes it.
  running.application.answerDialogs(path);
  await button('点击或拖入视频').click();
  await cardOf(page, '视频输入').getByText('无法加载视频').waitFor();
  await button('抽取关键帧').click();
  await frames.getByText('无法加载视频（格式不支持或文件损坏）').waitFor();

  // As of a video whose picture the browser cannot decode, only sound comes of this one.
  await button('清除视频').click();
  writeRecording(path, 2);
  running.application.answerDialogs(path);
  await button('点击或拖入视频').click();
  // The button to clear shows that the file was taken as a video. It is the reverse prompt, which
  // needs a picture, that then fails.
  await button('清除视频').waitFor();
  await button('反推提示词').click();
  await cardOf(page, '视频反推').getByText('无法加载视频（格式不支持或文件损坏）').waitFor();

  await button('清除视频').click();
  copyFileSync(join(root, 'cloud-standin/files/video.mp4'), path);
  running.application.answerDialogs(path);
  await button('点击或拖入视频').click();
  await button('清除视频').waitFor();
  await button('执行工作流').click();
  await noticed(page, '4 个节点完成');
  const stills = (await dataOf(id, 'videoFrames'))?.frames ?? [];
  const pixels = await Promise.all(stills.map(({ path }) => sharp(inData(path)).raw().toBuffer()));
  // The decoded pixels are compared, not the paths, so four different names for one and the same
  // frame would not pass.
  expect(new Set(pixels.map((picture) => picture.toString('base64'))).size).toBe(4);
  // `output-f3` counts from zero as well, so it hands on `stills[3]`, the last of four.
  expect((await dataOf(id, 'imageResult'))?.result_path).toBe(stills[3]?.path);
  expect((await dataOf(id, 'videoReverse'))?.result).toBeTruthy();

  // The fourth of five frames has the file name of the fourth of four.
  const shownResult = () =>
    page.getByRole('img', { name: '图片结果' }).evaluate(async (picture: HTMLImageElement) => {
      // Waits until the picture can be drawn, then shrinks it to 32 by 32 and joins its colour
      // values. Two such strings differ when the picture does, even under an unchanged address.
      await picture.decode();
      const context = new OffscreenCanvas(32, 32).getContext('2d');
      context?.drawImage(picture, 0, 0, 32, 32);
      return context?.getImageData(0, 0, 32, 32).data.join();
    });
  const oldFrame = await shownResult();
  await frames.getByLabel('帧数').fill('5');
  await button('抽取关键帧').click();
  await frames.getByText('5 帧').waitFor();
  await expect.poll(shownResult).not.toBe(oldFrame);

  await chooseIn(frames, '抽帧方式', '仅首尾帧');
  await button('抽取关键帧').click();
  await frames.getByText('2 帧').waitFor();
  // With two frames there is no `output-f3`, so its line is not drawn. All three stay stored, and
  // it can return with the frame.
  await expect.poll(() => lines().count()).toBe(2);
  expect(await storedEdges(page, id)).toHaveLength(3);
});

test('a subject is cut out through the cloud, on a transparent ground', async () => {
  const id = await open('抠图', [['refImage', 0, 0, { image_data }]]);
  await button('图像输出').click();
  await page.getByRole('menuitem', { name: 'AI 抠图' }).click();
  await button('开始抠图').click();
  await page.getByRole('img', { name: '抠图结果' }).waitFor();
  const data = await dataOf(id, 'matting');
  expect(data?.matting_source).toBe('cloud');
  // Not opaque means that at least some of the picture is see-through. A picture without an alpha
  // channel would count as opaque.
  expect((await sharp(inData(data?.result_path)).stats()).isOpaque).toBe(false);
});
