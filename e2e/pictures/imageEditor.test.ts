/*
 * Drives the image editor in the running application and judges it by pixels, both those on the
 * screen and those of the saved picture. The tests share one signed-in page and a picture of four
 * plain quarters, in which a colour tells the place it came from. Positions are mostly fractions
 * of the picture, so they hold at any zoom. Repainting goes to a simulated cloud or to a small
 * server in the test, and the model chosen in one test is recalled by later ones. Errors thrown in
 * the page fail the test during which they came.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startServer } from '#main/testing/httpServer';
import { grainyPicture, plainPicture } from '#main/testing/pictures';
import { chooseIn } from '../controls';
import { type SignedIn, startSignedIn } from '../signedIn';
import { driveEditor, readPixels } from './imageEditor';

/**
 * Colours are red, green, blue and alpha, as the raw pixels hold them.
 */
const RED = [200, 40, 40, 255];
const GREEN = [40, 160, 80, 255];
const BLUE = [40, 80, 200, 255];
const GREY = [100, 100, 100, 255];
/**
 * The colour a stroke has when none was chosen. It differs from RED, so a stroke on the red
 * quarter can be told from its ground.
 */
const INK = [255, 0, 0, 255];
const CLEAR = [0, 0, 0, 0];

let running: SignedIn;
let page: Page;
let editor: ReturnType<typeof driveEditor>;
let quarters: string;
const pageErrors: Error[] = [];

const fileNamed = (name: string) => join(running.application.userData, '..', name);

/** Red and green above, blue and grey below */
async function makeQuarters(name: string, width: number, height: number) {
  // Four pixels are enlarged without smoothing, so each quarter is one exact colour up to its
  // edge. At 1000 by 600, red takes x 0 to 499 and y 0 to 299.
  const raw = { width: 2, height: 2, channels: 4 } as const;
  const picture = sharp(Buffer.from([RED, GREEN, BLUE, GREY].flat()), { raw });
  await picture.resize(width, height, { kernel: 'nearest', fit: 'fill' }).toFile(fileNamed(name));
  return fileNamed(name);
}

/** Grain, which no PNG makes small, from a phone that was held upright */
async function makePhoto(width: number, height: number) {
  const photo = grainyPicture(width, height, 40);
  // Orientation 6 means that the stored picture must be turned clockwise to be upright: 1200 by
  // 300 opens as 300 by 1200.
  await photo.withMetadata({ orientation: 6 }).jpeg({ chromaSubsampling: '4:4:4' }).toFile(fileNamed('phone.jpg'));
  return fileNamed('phone.jpg');
}

beforeAll(async () => {
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  await page.setViewportSize({ width: 1280, height: 800 });
  page.on('pageerror', (error) => pageErrors.push(error));
  editor = driveEditor(page);
  // The blank, the Chinese letters and above all the # would break an address that did not encode
  // the path.
  quarters = await makeQuarters('四 色#1.png', 1000, 600);
});
// Taking the errors out of the list keeps those of one test from failing the next.
afterEach(() => expect(pageErrors.splice(0)).toEqual([]));
afterAll(() => running.stop());

/**
 * Nothing is awaited but the key itself, so the editor gets the next one while it may still be
 * working on the last.
 */
const press = async (key: string, times = 1) => {
  for (let time = 0; time < times; time++) await page.keyboard.press(key);
};

const choose = (list: string, option: string | RegExp) => chooseIn(page, list, option, { exact: false });
/** A sticker comes once its picture is decoded. */
const stickerSelected = () => page.getByRole('heading', { name: '已选贴图' }).waitFor();
/** The model of last time, which a page recalls while it opens */
const modelRecalled = () => editor.button(/^生图模型：/).waitFor();

async function lastSent() {
  // The list is asked for a single entry, whose id then fetches the full record with its prompt
  // and reference pictures.
  const { items } = await page.evaluate(() => api.imageGen.invoke('listAllGenerations', 1, 1));
  return page.evaluate((id) => api.imageGen.invoke('getGeneration', id), items[0]?.id ?? '');
}

test('turns, flips and crops are exact, and quick undo and redo arrive where they should', async () => {
  const original = readFileSync(quarters);
  await editor.open(quarters, { tool: 'rotate' });
  for (const name of ['右转 90', '水平翻转', '垂直翻转', '左转 90', '左转 90']) await editor.click(name);
  // Nine undos for five steps: the surplus must do nothing. Three steps forward and two back then
  // leave the first, the turn to the right.
  await press('Control+z', 9);
  await press('Control+y', 3);
  await press('Control+z', 2);
  const turned = await editor.save();
  // Turned clockwise, 1000 by 600 becomes 600 by 1000, the lower left quarter (blue) comes to the
  // upper left and red to the upper right.
  expect([turned.size, turned.at(0, 0), turned.at(1, 0)]).toEqual([[600, 1000], BLUE, RED]);
  expect(page.url()).not.toContain('_local');

  await press('Control+Shift+z', 9); // the history has outlived the change of address
  // The zoom must not influence the size of the crop.
  await editor.zoom(-400);
  await editor.tool('裁剪');
  // The crop's rectangle is no object that can be deleted; it is still there to be applied.
  await press('Delete');
  await editor.click('应用裁剪');
  await editor.toast('裁剪已应用');
  const cut = await editor.save();
  // All five steps together equal the single turn, as the two flips and the two left turns cancel
  // out. The untouched rectangle takes 80 percent of each side, and its middle is exactly where
  // blue and green meet.
  expect([cut.size, cut.pixel(239, 399), cut.pixel(240, 400)]).toEqual([[480, 800], BLUE, GREEN]);
  // Saving makes a record and leaves the user's file byte for byte as it was.
  expect(readFileSync(quarters).equals(original)).toBe(true);

  await editor.click('重置'); // to the record that the first save made of the file
  await editor.toast('已重置');
  expect(await editor.button('撤销 (Ctrl+Z)').isDisabled()).toBe(true);
  expect((await editor.save()).data.equals(turned.data)).toBe(true);

  await editor.tool('旋转/翻转');
  // Both buttons are clicked in one go inside the page. Clicks from the test would leave time
  // between them for the turn to finish.
  await page.evaluate(() => {
    const buttons = [...document.querySelectorAll('button')];
    const namesOf = (button: HTMLElement) => [button.textContent.trim(), button.ariaLabel];
    for (const name of ['左转 90', '裁剪']) buttons.find((button) => namesOf(button).includes(name))?.click();
  });
  await editor.click('应用裁剪'); // chosen while the picture was being turned
  // The turn has to be in the cropped picture: 1000 by 600, of which 80 percent is 800 by 480.
  await expect.poll(async () => (await editor.save()).size).toEqual([800, 480]);
});

test('filters reach every pixel of a very wide picture, and a drag is one step', async () => {
  await editor.open(await makeQuarters('wide.png', 4842, 300), { tool: 'filter' });
  // Brightness is added to the channels, so the grey of 100 becomes 50. The blur changes nothing
  // within an even surface.
  for (const value of [-10, -30, -50]) await editor.slide('亮度', value);
  await editor.slide('模糊', 20);
  expect(await editor.shownAt([0.9, 0.9])).toEqual([50, 50, 50, 255]);
  const saved = await editor.save();
  // The far corner shows that the filters reached the end of the width.
  expect([saved.size, saved.at(1, 1)]).toEqual([
    [4842, 300],
    [50, 50, 50, 255],
  ]);

  await editor.click('重置滤镜');
  await editor.click('反色');
  // An input event without the change event that ends a move, followed at once by the undo.
  await page.getByRole('slider', { name: '亮度' }).evaluate((slider: HTMLInputElement) => {
    slider.value = '-100';
    slider.dispatchEvent(new Event('input'));
    dispatchEvent(new KeyboardEvent('keydown', { key: 'z', ctrlKey: true })); // before the move is recorded
  });
  // The move alone was taken back. The inversion stays: 255 - 100 = 155.
  expect(await editor.shownAt([0.9, 0.9])).toEqual([155, 155, 155, 255]);
  await press('Control+y');
  // Brightness works before the inversion: 100 - 100 = 0, which inverts to 255. The other way
  // round it would be 55.
  expect(await editor.shownAt([0.9, 0.9])).toEqual([255, 255, 255, 255]);

  await editor.slide('亮度', -50);
  await editor.click('重置滤镜'); // again before the move is recorded
  await press('Control+z');
  // The reset is undone to the state with the move in it: 100 - 50 = 50, inverted 205.
  expect(await editor.shownAt([0.9, 0.9])).toEqual([205, 205, 205, 255]);
});

test('strokes, texts and stickers stay objects through undo, and are saved sharp at any zoom', async () => {
  await editor.open(await makeQuarters('large.png', 3000, 1800), { tool: 'draw' });
  await editor.drag([0.1, 0.1], [0.3, 0.1]);
  await editor.drag([0.1, 0.2], [0.3, 0.2]);
  await editor.tool('文字');
  await editor.click('添加文字');
  await page.mouse.dblclick(...(await editor.pointAt([0.47, 0.5])));
  await page.locator('textarea[data-fabric]').waitFor({ state: 'attached' });
  await press('Control+a');
  await page.keyboard.insertText('你好啊');
  // While a text is being edited, Backspace takes a letter and not the whole object.
  await press('Backspace');
  expect(await page.locator('textarea[data-fabric]').inputValue()).toBe('你好');

  await editor.tool('贴图');
  await editor.click('方块');
  await stickerSelected();
  await editor.drag([0.5, 0.5], [0.8, 0.75]);
  await choose('混合模式', '正片叠底');
  await editor.click('复制');
  await editor.click('删除');
  // One undo brings back the deleted copy and the next takes the copy away, which leaves the first
  // sticker with its blend mode.
  await press('Control+z', 2); // all objects are made anew
  // Takes hold of the second stroke and pulls it down, which works only if it is still an object
  // after the undo.
  await editor.drag([0.2, 0.2], [0.2, 0.3]);

  await editor.zoom(-1200); // the strokes leave the view
  const saved = await editor.save();
  expect([saved.size, saved.at(0.2, 0.1), saved.at(0.2, 0.2), saved.at(0.2, 0.3)]).toEqual([
    [3000, 1800],
    INK,
    RED,
    INK,
  ]);
  // Multiplying the sticker's 59, 130, 246 by 100/255 gives about 23, 51 and 96. The precision of
  // -0.6 allows a difference of just under 2.
  expect(saved.at(0.8, 0.75)).toEqual([23, 51, 96, 255].map((level) => expect.closeTo(level, -0.6))); // blue times grey
  // Goes down through the first stroke, whose middle is at 180, one tenth of 1800. Strokes
  // enlarged from the size of the screen would have wide blended edges; here fewer than three
  // pixels may be neither ink nor ground.
  const across = Array.from({ length: 80 }, (_, step) => saved.pixel(600, 140 + step).join());
  expect(across.filter((color) => color !== INK.join() && color !== RED.join()).length).toBeLessThan(3);
  // Sixteen bytes of 255 are four opaque white pixels, a colour that nothing else in this picture
  // has.
  expect(saved.data.includes(Buffer.alloc(16, 255))).toBe(true); // the white letters

  await editor.zoom(1200);
  // A frame drawn around both strokes selects them together; one Delete removes them and one undo
  // brings them back.
  await editor.drag([0.05, 0.05], [0.35, 0.35]);
  await press('Delete');
  expect([await editor.shownAt([0.2, 0.1]), await editor.shownAt([0.2, 0.3])]).toEqual([RED, RED]);
  await press('Control+z');
  expect(await editor.shownAt([0.2, 0.1])).toEqual(INK);
});

test('undo takes back one step: a text that was typed, a layer that was moved, and not what came before', async () => {
  await editor.open(quarters, { tool: 'draw' });
  await editor.drag([0.1, 0.1], [0.3, 0.1]);
  await editor.tool('文字');
  // Dots sit at the foot of the line and leave the measured point free of white, which the full
  // blocks typed later will cover.
  await page.getByLabel('文字内容').fill('.........');
  await editor.click('添加文字');
  await page.mouse.dblclick(...(await editor.pointAt([0.47, 0.5])));
  await page.locator('textarea[data-fabric]').waitFor({ state: 'attached' });
  await press('Control+a');
  await page.keyboard.insertText('██');
  // Changing the tool must close the text and record the typing as a step of its own, ahead of the
  // stroke that follows.
  await editor.tool('画笔'); // the text is still open
  await editor.drag([0.1, 0.9], [0.3, 0.9]);
  const typed = () => editor.shownAt([0.47, 0.5]);
  expect(await typed()).toEqual([255, 255, 255, 255]);
  // Takes the stroke and not the text. The next undo takes the typing and brings the dots back.
  await press('Control+z');
  expect([await editor.shownAt([0.2, 0.9]), await typed()]).toEqual([BLUE, [255, 255, 255, 255]]);
  await press('Control+z');
  expect(await typed()).not.toEqual([255, 255, 255, 255]);
  await press('Control+y');
  expect(await typed()).toEqual([255, 255, 255, 255]);

  await editor.tool('选择');
  await editor.drag([0.05, 0.02], [0.9, 0.7]); // takes the stroke and the text together
  // The stroke goes from 0.1 to 0.3 of the height and then to 0.2. Each move is one step, so the
  // two undos lead to 0.3 and back to 0.1.
  await editor.drag([0.2, 0.1], [0.2, 0.3]);
  expect([await editor.shownAt([0.2, 0.1]), await editor.shownAt([0.2, 0.3])]).toEqual([RED, INK]);
  await editor.drag([0.2, 0.3], [0.2, 0.2]); // they are still selected together
  expect([await editor.shownAt([0.2, 0.3]), await editor.shownAt([0.2, 0.2])]).toEqual([RED, INK]);
  await press('Control+z');
  expect([await editor.shownAt([0.2, 0.2]), await editor.shownAt([0.2, 0.3])]).toEqual([RED, INK]);
  await press('Control+z');
  expect(await editor.shownAt([0.2, 0.1])).toEqual(INK);

  await editor.tool('裁剪');
  await editor.drag([0.5, 0.5], [0.55, 0.55]); // moves the rectangle, which is no step
  await press('Control+z');
  // Had moving the rectangle been recorded, this undo would have been spent on it and the blocks
  // would still be there.
  expect(await typed()).not.toEqual([255, 255, 255, 255]);
});

test('a text grows by its handle and goes by its cross', async () => {
  await editor.open(quarters, { tool: 'text' });
  await page.getByLabel('文字内容').fill('█');
  await editor.click('添加文字');
  const [x, y] = await editor.pointAt([0.5, 0.5]);
  // The assumed upper left corner of the text's box, in pixels of the window, which the searches
  // below start from.
  const [left, top] = [x - 50, y - 20];
  // The canvas draws its own handles, so there is no element to look for; the cursor tells what
  // lies under the mouse.
  const cursorAt = async (across: number, down: number) => {
    await page.mouse.move(across, down);
    return page.locator('canvas.upper-canvas').evaluate(({ style }) => style.cursor);
  };
  // Tries every third pixel to the right. The mouse stays where the cursor matched, so the caller
  // can press at once.
  async function find(cursor: string, down: number) {
    for (let across = left + 8; across < left + 300; across += 3)
      if ((await cursorAt(across, down)) === cursor) return across;
    throw new Error(`No handle with the cursor ${cursor}`);
  }
  const right = await find('se-resize', top + 37);
  await page.mouse.down();
  // Three more widths to the right and four heights of 37 down pull the box to about four times
  // its size in both directions.
  await page.mouse.move(right + 3 * (right - left), top + 4 * 37, { steps: 5 });
  await page.mouse.up();
  // Below the original text, but covered once it has grown.
  expect(await editor.shownAt([0.48, 0.65])).toEqual([255, 255, 255, 255]);
  await find('pointer', top - 16);
  await page.mouse.down();
  await page.mouse.up();
  expect(await editor.shownAt([0.48, 0.65])).toEqual(BLUE);
});

test('a sticker that is no picture is left out of several, and told when alone', async () => {
  const broken = fileNamed('broken.png');
  writeFileSync(broken, 'no picture');
  // One answer for each of the two clicks: the broken file alone, then the same file with a good
  // one.
  running.application.answerDialogs([broken], [broken, quarters]);
  await editor.open(quarters, { tool: 'sticker' });
  await page.getByRole('tab', { name: '上传' }).click();
  await editor.click('+ 选择本地图片');
  await editor.toast('贴图加载失败: 所选文件不是可用的图片');
  await editor.click('+ 选择本地图片');
  await stickerSelected();
  // One picture can be removed, so the broken file left no entry behind.
  expect(await editor.button('移除').count()).toBe(1);
});

test('a drawing with text in it can be saved, and an icon becomes a sharp sticker without a ground', async () => {
  const svg = (size: string, inner: string) => `<svg xmlns="http://www.w3.org/2000/svg" ${size}>${inner}</svg>`;
  // Chromium may refuse to read back a canvas on which such embedded HTML was drawn, and without
  // reading there is no saving.
  const label = '<foreignObject width="99" height="30"><p xmlns="http://www.w3.org/1999/xhtml">图</p></foreignObject>';
  const [diagram, icon] = [fileNamed('diagram.svg'), fileNamed('icon.SVG')];
  writeFileSync(diagram, svg('width="1000" height="1000"', `<path d="M0 0h1000v1000H0z" fill="#646464"/>${label}`));
  // Only the left half of the icon is painted. The name's ending is in capitals on purpose to be
  // accepted as well.
  writeFileSync(icon, svg('width="8" height="8"', `<path d="M0 0h4v8H0z" fill="red"/>`));
  running.application.answerDialogs([icon]);
  await editor.open(diagram, { tool: 'sticker' });
  await page.getByRole('tab', { name: '上传' }).click();
  await editor.click('+ 选择本地图片');
  await stickerSelected();
  const saved = await editor.save();
  // Five pixels either side of the middle, red must already have given way to the grey below.
  // Enlarging an 8 pixel bitmap would blur that edge, and a ground would hide the grey.
  expect([saved.at(0.495, 0.5), saved.at(0.505, 0.5), saved.at(0.6, 0.5)]).toEqual([INK, GREY, GREY]);
});

test('a picture that is opened after the window has moved to a denser screen is drawn in all its pixels', async () => {
  // The first opening happens at the old density, so an editor that kept this value would draw the
  // second one too coarsely.
  await editor.open(quarters);
  const screen = await page.context().newCDPSession(page);
  const metrics = { width: 1280, height: 800, mobile: false };
  await screen.send('Emulation.setDeviceMetricsOverride', { ...metrics, deviceScaleFactor: 2 });
  // The page is shared, so the density must go back even if the test fails.
  onTestFinished(async () => {
    await screen.send('Emulation.setDeviceMetricsOverride', { ...metrics, deviceScaleFactor: 1 });
  });
  await editor.open(quarters, { tool: 'draw' });
  await editor.drag([0.1, 0.1], [0.3, 0.1]);
  const canvas = page.locator('canvas.lower-canvas');
  // Two pixels of the canvas for each pixel of the layout. The saved picture keeps its own 1000 by
  // 600 regardless.
  expect(await canvas.evaluate(({ width, clientWidth }: HTMLCanvasElement) => width / clientWidth)).toBe(2);
  expect([await editor.shownAt([0.2, 0.1]), await editor.shownAt([0.99, 0.99])]).toEqual([INK, GREY]);
  const saved = await editor.save();
  expect([saved.size, saved.at(0.2, 0.1)]).toEqual([[1000, 600], INK]);
});

test('the corner preview is what every tool saves, and a turn leaves the corners unapplied', async () => {
  await editor.open(quarters, { tool: 'corner' });
  await editor.slide('关联圆角', 200);
  await page.getByRole('spinbutton', { name: '左边距' }).fill('20');
  await page.getByLabel('颜色填充').check();
  // A margin of 20 percent squeezes the picture into x 200 to 1000, which moves its middle to 600.
  // So 0.55 is red and 0.65 green, while the first two places and the last lie in the margin or
  // outside a round corner.
  const places: [number, number][] = [
    [0.1, 0.4],
    [0.21, 0.02],
    [0.55, 0.3],
    [0.65, 0.3],
    [0.99, 0.98],
  ];
  const shown = [];
  for (const place of places) shown.push(await editor.shownAt(place));
  const WHITE = [255, 255, 255, 255];
  expect(shown).toEqual([WHITE, WHITE, RED, GREEN, WHITE]);

  await editor.tool('旋转/翻转');
  // This tool shows the bare picture without margin or corners, though saving from here includes
  // them.
  expect(await editor.shownAt([0.1, 0.4])).toEqual(RED);
  // Two equal flips cancel out, so the saved pixels can be compared with the preview.
  await editor.click('水平翻转');
  await editor.click('水平翻转');
  const saved = await editor.save();
  expect([saved.size, places.map((place) => saved.at(...place))]).toEqual([[1000, 600], shown]);

  await editor.tool('边角');
  await page.getByLabel('透明背景').check();
  await editor.click('应用边角');
  await editor.toast('边角已应用');
  const applied = await editor.save();
  // 20 percent of 1000 is 200: pixel 199 is the last of the margin and 200 the first of the
  // picture.
  expect([applied.pixel(199, 250), applied.pixel(200, 250)]).toEqual([CLEAR, RED]);
});

test('repainting asks for what is missing, and changes the marked region alone', async () => {
  await editor.open(quarters, { tool: 'inpaint', presetPrompt: '一只猫' });
  // The model is asked for before the region, so each message appears only when the need before it
  // is met.
  await editor.click('开始重绘');
  await editor.toast('请先选择生图模型');
  await choose('服务商', 'Cloud Models');
  await choose('模型', /GPT Image 1/);
  await editor.click('保存');
  await editor.click('开始重绘');
  await editor.toast('请先涂抹需要重绘的区域');

  // Without feathering the marked region ends sharply, which the comparison of pixels at the end
  // relies on.
  await editor.slide('边缘羽化', 0);
  await editor.slide('候选数', 3);
  await editor.click('矩形');
  // Drawn from the lower right to the upper left, it has to cover x 100 to 400 and y 60 to 240
  // just the same.
  await editor.drag([0.4, 0.4], [0.1, 0.1]);
  // The key switches the eraser on, and the second press switches it off. The stroke between them
  // cuts a band out of the rectangle along y 150.
  await press('e');
  await editor.drag([0.05, 0.25], [0.45, 0.25]);
  await press('e');
  await editor.drag([0.7, 0.7], [0.9, 0.9]);
  await press('Control+z');
  // Inverting twice restores the mask.
  await press('i', 2);
  await editor.tool('选择');
  await editor.drag([0.2, 0.13], [0.7, 0.13]); // the rectangle leaves its eraser behind
  await editor.tool('AI 局部重绘');
  await editor.drag([0.5, 0.25], [0.95, 0.25]);
  await press('Control+z'); // back to before the move
  await editor.tool('画笔');
  await editor.drag([0.6, 0.8], [0.9, 0.8]);
  await editor.tool('AI 局部重绘');

  const refusal = { status: 400, body: { error: 'mask is invalid' } };
  const refuse = (times: number) =>
    running.cloud.control('POST /rules', { match: { path: '*/images/edits' }, times, then: refusal });
  // Each of the three candidates is a request of its own. The first order uses up three refusals
  // and fails, the second meets the one that is left and keeps two pictures.
  await refuse(4);
  await editor.click('开始重绘');
  await editor.toast('重绘失败：mask 参数无效或模型不支持 mask');
  await editor.click('开始重绘');
  await editor.toast('生成 2/3 张成功，1 张失败');
  expect(await lastSent()).toMatchObject({
    size: '16:9',
    prompt: expect.stringContaining('masked region with: 一只猫.'),
  });
  await editor.click('开始重绘');
  await editor.toast('请先确认或取消当前对比');
  await editor.click('覆盖保存'); // the file would get a record without the repaint
  // The button is back under its name and the address is still that of the local file, so nothing
  // was saved.
  await editor.button('覆盖保存').waitFor();
  expect(page.url()).toContain('_local');

  await editor.click('2');
  await editor.click('应用');
  await editor.toast('已应用重绘结果');
  await page.getByRole('heading', { name: '重绘历史' }).waitFor();
  expect(await editor.button('撤销').isDisabled()).toBe(true);
  const after = await editor.save();
  await press('Control+z');
  const before = await editor.save();
  // Undoing the repaint uncovers the red again but keeps the stroke that was drawn before it.
  expect([after.size, before.at(0.2, 0.15), before.at(0.7, 0.8)]).toEqual([[1000, 600], RED, INK]);
  expect(after.at(0.2, 0.15)).not.toEqual(RED);
  const changed = [];
  for (let y = 0; y < 600; y++) {
    for (let x = 0; x < 1000; x++) {
      // The rectangle with three pixels of tolerance on each side, less the erased band of 15
      // pixels above and below y 150. The band counts as unmarked and must not have changed.
      const isMarked = x >= 97 && x <= 403 && y >= 57 && y <= 243 && Math.abs(y - 150) > 15;
      const start = (y * 1000 + x) * 4;
      // Reads the four channels as one number, which is quicker than comparing them singly over
      // 600,000 pixels.
      if (!isMarked && after.data.readUInt32BE(start) !== before.data.readUInt32BE(start)) changed.push([x, y]);
    }
  }
  // Five places are enough to see where it went wrong; a full list could be enormous.
  expect(changed.slice(0, 5)).toEqual([]);
});

test('a photo opens upright, and is sent small with an inverted mask', async () => {
  await editor.open(await makePhoto(1200, 300), { tool: 'inpaint', template: 'remove' });
  await editor.click('椭圆');
  await editor.drag([0.2, 0.2], [0.6, 0.6]);
  await editor.click('反转');
  // An order sent before the model is recalled would only ask for one.
  await modelRecalled();
  await editor.click('开始重绘');
  await editor.panel('重绘对比').waitFor();
  const { requests } = await running.cloud.control('GET /requests?path=*/images/edits');
  const mask = await readPixels(Buffer.from(requests.at(-1)?.body.mask, 'base64'));
  // White is what shall be repainted. Inverted, the middle of the ellipse is black, while the
  // corner of its box and the rest of the picture are white.
  expect([mask.at(0.4, 0.4)[0], mask.at(0.2, 0.2)[0], mask.at(0.8, 0.8)[0]]).toEqual([0, 255, 255]);
  const source = await readPixels(Buffer.from((await lastSent())?.ref_images[0] ?? '', 'base64'));
  // Upright it is 300 by 1200. Reduced to a longer side of 1024, the shorter becomes 300 × 1024 /
  // 1200 = 256.
  expect(source.size).toEqual([256, 1024]);
  await page.getByRole('slider', { name: /原图/ }).press('Escape');
  await editor.toast('已取消应用');
});

test('a repainting that is cancelled while its pictures are made ready is never ordered', async () => {
  const ordered = async () => (await running.cloud.control('GET /requests?path=*/images/edits')).requests.length;
  const before = await ordered();
  await editor.open(quarters, { tool: 'inpaint', template: 'remove' });
  await editor.drag([0.2, 0.2], [0.6, 0.2]);
  await modelRecalled();
  await page.evaluate(async () => {
    for (const name of ['开始重绘', '取消']) {
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === name)?.click();
      await null; // the page has drawn the other button, and no worker has answered yet
    }
  });
  await editor.toast('已取消重绘');
  // The service counts requests over all tests, so the number before is what to compare with.
  expect(await ordered()).toBe(before);
});

test('a photo too large for the short-lived storage is filed and handed on whole', async () => {
  // Grain keeps the PNG large, however well it is packed.
  await editor.open(await makePhoto(1400, 1100));
  await editor.click('另存到图库');
  await page.getByLabel('文件名').fill('春天');
  await editor.click('保存');
  await editor.toast('已保存到图库');
  const { items } = await page.evaluate(() => api.gallery.invoke('listItemsPaged', null, '春天', 1, 5));
  expect(items).toMatchObject([{ name: '春天.png', width: 1100, height: 1400 }]);

  await editor.tool('用作参考图重新生成');
  await page.waitForURL(/#\/image-gen\?prompt=$/);
  const widths = () =>
    page.locator('main img').evaluateAll((all: HTMLImageElement[]) => all.map((each) => each.naturalWidth));
  // The natural width is that of the file and not of its display, so 1100 means that the picture
  // was not reduced on the way.
  await expect.poll(widths).toContain(1100);
});

test('a copy for the gallery that is confirmed during a save is filed after it', async () => {
  await editor.open(quarters);
  const save = await page.evaluateHandle(() => {
    const invoke = api.imageGen.invoke as (...input: unknown[]) => unknown;
    let finish = () => {};
    const finished = new Promise<void>((resolve) => {
      finish = resolve;
    });
    // Holds back the saving alone; other calls pass through at once. The test lets it go through
    // the returned handle.
    const holdSave = async (...input: unknown[]) => {
      if (input[0] === 'saveLocalEdited') await finished;
      return invoke(...input);
    };
    Object.assign(api.imageGen, { invoke: holdSave });
    // Opens the form for the copy and starts the save in one go, before the page can react to
    // either.
    for (const name of ['另存到图库', '覆盖保存']) {
      [...document.querySelectorAll('button')].find(({ textContent }) => textContent?.trim() === name)?.click();
    }
    return { finish };
  });
  await page.getByLabel('文件名').fill('夏天');
  await editor.click('保存');
  await save.evaluate(({ finish }) => finish());
  const filed = () => page.evaluate(async () => (await api.gallery.invoke('listItemsPaged', null, '夏天', 1, 5)).items);
  // Exactly one entry: the waiting copy was neither lost nor filed twice.
  await expect.poll(filed).toHaveLength(1);
});

test('a record is repainted by an own service, whatever the user does meanwhile', async () => {
  const waiting: ServerResponse[] = [];
  // Answers nothing by itself. The body is drained so that its end is noticed, and the open
  // response is kept until the test completes it.
  const service = await startServer((request, response) => request.resume().on('end', () => waiting.push(response)));
  onTestFinished(service.stop);
  const ink = await plainPicture(300, 300, 'red').png().toBuffer();
  const drawn = { b64_json: ink.toString('base64') };
  // Holds a repaint open while `meanwhile` runs and then answers it. Taking the response off the
  // list lets the next round wait for exactly one again.
  async function repaint(meanwhile: () => Promise<void>, result: object = drawn) {
    await editor.click('开始重绘');
    await expect.poll(() => waiting.length).toBe(1);
    await editor.button('生成中 1/1').waitFor();
    await meanwhile();
    waiting.pop()?.end(JSON.stringify({ data: [result] }));
  }

  const api_base = `${service.url}/v1`;
  const own = { name: '我的服务', type: 'openai' as const, api_base, api_key: 'key', models: [] };
  await page.evaluate((provider) => api.model.invoke('create', provider), own);
  const picture = readFileSync(quarters, 'base64');
  const { id } = await page.evaluate((data) => api.imageGen.invoke('saveLocalEdited', 'a.png', data), picture);
  await editor.visit(`/image-edit/${id}?tool=inpaint&template=remove`);
  await editor.click(/生图模型/);
  await choose('服务商', '我的服务');
  await page.getByPlaceholder('输入模型名称').fill('painter');
  await editor.click('保存');
  await editor.drag([0.6, 0.25], [0.9, 0.25]);
  await repaint(() => editor.click('取消'));
  await editor.toast('已取消重绘');
  // The answer that arrives after the cancelling must not open a comparison.
  expect(await editor.panel('重绘对比').count()).toBe(0);

  // Nothing is expected to listen on port 1, so the download fails and the address has to be shown
  // for the user to copy.
  const url = 'http://127.0.0.1:1/lost.png';
  await repaint(async () => {}, { url });
  const loss = page.getByRole('dialog', { name: '重绘结果未能保存' });
  await loss.getByText(url, { exact: true }).waitFor();
  await loss.getByText('图片下载失败，URL 已保留可手动复制访问').waitFor();
  await loss.getByRole('button', { name: '关闭' }).last().click();

  await repaint(async () => {
    await editor.tool('旋转/翻转');
    await editor.click('右转 90');
  });
  await editor.click('应用');
  await editor.panel('重绘对比').waitFor({ state: 'detached' });
  const blended = await editor.save();
  // The result belongs to the picture as it was sent, so the size is 1000 by 600 and not that of
  // the turned one. Ink fills the marked stroke, and the green above it is untouched.
  expect([blended.size, blended.at(0.75, 0.25), blended.at(0.75, 0.05)]).toEqual([[1000, 600], INK, GREEN]);

  await editor.tool('贴图');
  await editor.click('方块');
  await stickerSelected();
  await editor.tool('AI 局部重绘');
  await editor.drag([0.1, 0.1], [0.2, 0.1]);
  await page.getByLabel('保留文字/画笔图层').check();
  // Without blending, the answer replaces the whole picture and not just the marked region.
  await page.getByLabel('合成模式').uncheck();
  await repaint(async () => {});
  await editor.panel('重绘对比').waitFor();
  const source = await readPixels(Buffer.from((await lastSent())?.ref_images[0] ?? '', 'base64'));
  // The sticker lies over the middle, yet grey was sent: layers that are kept do not go to the
  // service.
  expect(source.at(0.52, 0.52)).toEqual(GREY);
  await editor.click('应用');
  await editor.panel('重绘对比').waitFor({ state: 'detached' });
  const whole = await editor.save();
  // The picture now has the size of the answer, with the blue sticker still on top.
  expect([whole.size, whole.at(0, 0), whole.at(0.5, 0.5)]).toEqual([[300, 300], INK, [59, 130, 246, 255]]);
  await editor.click('重置'); // saving over a record leaves what it was opened with
  await editor.toast('已重置');
  expect(await editor.shownAt([0.75, 0.25])).toEqual(GREEN);
});

test('what cannot be opened or saved says why, and leaves a way on', async () => {
  await editor.visit('/image-edit/gone');
  await editor.toast('图片数据不存在');
  await page.waitForURL(/#\/gallery$/);
  await editor.visit('/image-edit/_local?path=/nowhere.png');
  await page.getByRole('heading', { name: '加载失败: Failed to load image' }).waitFor();
  await editor.click('返回');
  await page.waitForURL(/#\/gallery$/);

  const passing = await makeQuarters('passing.png', 200, 100);
  await editor.open(passing, { tool: 'draw' });
  await editor.drag([0.1, 0.2], [0.4, 0.2]);
  // The file goes while the editor still holds its picture, so the reset fails but saving does
  // not.
  rmSync(passing);
  await editor.click('重置');
  await editor.toast('重置失败: load failed');
  await editor.save();
  // After the first save the address ends with the id of the new record.
  const id = page.url().split('/').at(-1) ?? '';
  await page.evaluate((gone) => api.imageGen.invoke('deleteGeneration', gone), id);
  await editor.click('覆盖保存');
  await editor.toast(`保存失败: Generation not found: ${id}`);
  // A failed save costs no work: the stroke and the step that undoes it are both still there.
  expect([await editor.shownAt([0.2, 0.2]), await editor.button('撤销 (Ctrl+Z)').isEnabled()]).toEqual([INK, true]);
});
