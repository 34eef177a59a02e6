/*
 * Runs the picture tools on files made for the purpose and judges them by what reaches the
 * gallery: names, sizes, formats and pixels. The files have plain, strong colours in known places,
 * so that one pixel tells whether a picture was turned, filled, moved or put in another order; a
 * grainy one serves where every pixel has to match. A shared driver opens tools, chooses files and
 * returns the items saved, which sharp then reads from disk. Previews are taken from their canvas
 * and compared with the saved file. The last tests cover the AI dialogs and what they hand to
 * image generation.
 */
import { statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page, Route } from 'playwright-core';
import sharp, { type Sharp } from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { grainyPicture, plainPicture } from '#main/testing/pictures';
import { noticed } from '../notices';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';
import { driveToolkit } from './toolkit';

/**
 * Only the form of a date is checked, so a run across midnight does not fail.
 */
const TODAY = expect.stringMatching(/^\d{4}-\d\d-\d\d$/);
/**
 * Written as colourAt returns them, red, green, blue, opacity: 1001 is opaque red, 0000 fully
 * clear.
 */
const [RED, GREEN, BLUE, WHITE, BLACK, CLEAR] = ['1001', '0101', '0011', '1111', '0001', '0000'];

let running: SignedIn;
let page: Page;
let toolkit: ReturnType<typeof driveToolkit>;
/**
 * The paths are empty until beforeAll has written the files, so they may be read only inside
 * tests.
 */
const files = { phone: '', cutout: '', sticker: '', wide: '', noise: '', page: '', broken: '' };

/**
 * Four channels, as a clear background such as #0000 needs the one for opacity.
 */
const plain = (width: number, height: number, background: string) => plainPicture(width, height, background, 4);

/** Its left half has the first colour. */
async function halves(width: number, height: number, left: string, right: string) {
  // The width has to be even, since half of it must be a whole number of pixels. The left colour
  // is laid over a full picture of the right one.
  const input = await plain(width / 2, height, left)
    .png()
    .toBuffer();
  return plain(width, height, right).composite([{ input, left: 0, top: 0 }]);
}

beforeAll(async () => {
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  toolkit = driveToolkit(running);
  const write = async (name: string, picture?: Sharp) => {
    const path = join(running.application.userData, '..', name);
    // Without a picture a few words of text are written, which gives a file that has a picture's
    // name but cannot be read as one.
    writeFileSync(path, (await picture?.toBuffer()) ?? 'no picture');
    return path;
  };
  // Upright it is 300 by 400, red above blue.
  files.phone = await write(
    '手机 照片#1.final.JPG',
    (await halves(400, 300, 'red', 'blue')).withMetadata({ orientation: 6 }).jpeg(),
  );
  files.cutout = await write('cutout.png', (await halves(200, 100, 'lime', '#0000')).png());
  files.sticker = await write('sticker.webp', (await halves(200, 100, 'blue', '#0000')).webp({ lossless: true }));
  // Twenty times as wide as high, so fitted into another shape it leaves broad margins whose
  // colour can be checked.
  files.wide = await write('wide.jpg', plain(5000, 250, 'lime').jpeg());
  files.page = await write('detail page.png', plain(790, 16000, 'lime').png());
  // Neighbouring pixels differ here, so a cut or shift that is off by one would show, which it
  // would not in a plain picture.
  files.noise = await write('noise.png', grainyPicture(500, 350, 60).png());
  files.broken = await write('broken.jpg');
});
afterAll(() => running.stop());

/**
 * Decoded pixels are compared, not files, so format and compression play no part.
 */
const pixels = (picture: string | Buffer) => sharp(picture).ensureAlpha().raw().toBuffer();

/** Red, green, blue and opacity, each as 0 or 1 */
async function colourAt(picture: Sharp, left: number, top: number) {
  const pixel = await picture.ensureAlpha().extract({ left, top, width: 1, height: 1 }).raw().toBuffer();
  // Rounding absorbs what JPEG changes: 254 / 255 becomes 1 and 3 / 255 becomes 0.
  return [...pixel].map((value) => Math.round(value / 255)).join('');
}

/** Name, type, size, and the colour in the upper right corner */
function described(items: { name: string; file_path: string }[]) {
  // The files are read side by side, but Promise.all keeps the order of the items, so the result
  // can be compared with a list.
  return Promise.all(
    items.map(async ({ name, file_path }) => {
      const { format, width, height } = await sharp(file_path).metadata();
      return `${name} ${format} ${width}×${height} ${await colourAt(sharp(file_path), width - 1, 0)}`;
    }),
  );
}

/**
 * A data URI has its base64 text behind the first comma.
 */
const bytesOf = (dataUri: string) => Buffer.from(dataUri.slice(dataUri.indexOf(',') + 1), 'base64');

async function previewPixels() {
  const preview = await toolkit.settledPreview();
  // toDataURL gives a PNG unless told otherwise, so nothing is lost between the canvas and the
  // comparison.
  return pixels(bytesOf(await preview.evaluate((canvas: HTMLCanvasElement) => canvas.toDataURL())));
}

/** Moves the pointer to a share of the element's width and height. */
async function pointAt(element: Locator, across: number, down: number) {
  // Shares above 1 lie outside the element, which a drag past its edge makes use of. An element
  // without a box counts as one of no size at 0, 0.
  const { x = 0, y = 0, width = 0, height = 0 } = (await element.boundingBox()) ?? {};
  await page.mouse.move(x + width * across, y + height * down);
}

const toast = (text: string | RegExp) => noticed(page, text);

test('the hub asks for as many pictures as a tool needs, and a tool opened bare asks for some', async () => {
  await toolkit.clickCard('拼图拼接');
  await page.getByText('请选择至少 2 张图片（最多 9 张）').waitFor();
  await toolkit.choose([files.phone]);
  await toast('至少需要 2 张图片');
  // Ten are given and the tenth is dropped. The nine together are too high to save, so the button
  // has to be disabled.
  await toolkit.openTool('拼图拼接', Array(10).fill(files.wide));
  await toast('已截取前 9 张');
  await page.getByText('9 张', { exact: true }).waitFor();
  await page.getByText('拼图高度超过 65535 像素').waitFor();
  expect(await page.getByRole('button', { name: '保存到图库' }).isDisabled()).toBe(true);

  await toolkit.click('返回');
  await page.getByPlaceholder('搜索功能').waitFor();
  // Going forward restores the tool's address but not the pictures it was opened with, so it must
  // ask for them again.
  await page.goForward();
  await toast('未传入图片，请重新选择');
  await page.getByRole('heading', { name: '请先添加图片' }).waitFor();

  await toolkit.clickCard('AI 消除');
  await toolkit.choose([files.broken]);
  // The file is no picture, yet its path is handed on: the address is checked here, not what the
  // editor makes of it.
  await page.waitForURL(/image-edit\/_local\?path=.*broken\.jpg&tool=inpaint&template=remove$/);
});

test('conversion keeps the order, stands photos upright, and treats transparency as each format can', async () => {
  await toolkit.openTool('格式转换', [files.wide, files.broken, files.phone, files.cutout]);
  await toolkit.click('添加图片');
  await toolkit.choose([files.sticker]);
  await page.getByText('WEBP → JPEG').waitFor();
  await page.getByLabel('背景色', { exact: true }).fill('#0000ff');
  // The unreadable file is left out and the rest keep their order. The phone's photo comes out as
  // 300×400 with red on top. The corner looked at is clear in cutout.png, so it shows the blue
  // fill, while that of the sticker is white.
  expect(await described(await toolkit.save(''))).toEqual([
    `wide.jpg jpeg 5000×250 ${GREEN}`,
    `手机 照片#1.final.jpg jpeg 300×400 ${RED}`,
    `cutout.jpg jpeg 200×100 ${BLUE}`,
    `sticker.jpg jpeg 200×100 ${WHITE}`,
  ]);
  await toast('已保存 4 张到图库');

  // Each removal moves the later rows up. Of wide, phone, cutout and sticker, index 3 takes the
  // sticker, then 0 the wide one and 0 again the phone's, which leaves the cutout.
  for (const index of [3, 0, 0]) await page.getByRole('button', { name: '移除' }).nth(index).click();
  await page.getByLabel('透明区域填充背景色').uncheck();
  // JPEG has no transparency, so without a fill the clear half turns black.
  expect(await described(await toolkit.save('黑'))).toEqual([`黑-1.jpg jpeg 200×100 ${BLACK}`]);
  await page.getByText('WebP', { exact: true }).click();
  const [webp = ''] = await described(await toolkit.save());
  // Saved without a name given, the file takes the proposed one with the date, whereas an empty
  // name above led to the source's own. The final 0 says that WebP kept the corner clear.
  expect(/^转换_(.*)-1\.webp webp 200×100 ...0$/.exec(webp)?.[1]).toEqual(TODAY);
});

test('a save that fails half-way keeps what was filed, and can be tried again', async () => {
  await toolkit.openTool('格式转换', [files.phone, files.cutout, files.sticker]);
  await page.evaluate(() => {
    // The real function has to be kept before it is replaced, or the new one would call itself.
    const invoke = api.gallery.invoke as (...input: unknown[]) => unknown;
    let filings = 0;
    const refuseSecond = (...input: unknown[]) =>
      input[0] === 'addFromDataUri' && ++filings === 2 ? null : invoke(...input);
    // The counter rises only for addFromDataUri, and just the second such call gets null. The
    // first save therefore files one picture and stops; the second starts at the third call and
    // files all three.
    Object.assign(api.gallery, { invoke: refuseSecond });
  });
  expect(await toolkit.save('一')).toMatchObject([{ name: '一-1.jpg' }]);
  await toast('保存失败：未知错误');
  expect(await toolkit.save('二')).toHaveLength(3);
});

test('compression brings what its estimate told', async () => {
  await toolkit.openTool('图片压缩', [files.noise, files.wide]);
  await page.getByText('WEBP', { exact: true }).click();
  await page.getByLabel('同时缩放').check();
  await toolkit.click('预估大小');
  // Read before saving, as the estimate has to be compared with files that do not exist yet.
  const told = await page.getByText('压缩约').textContent();
  const saved = await toolkit.save('');
  // The width is limited to 2048, and the height follows: 250 × 2048 / 5000 = 102.4, so 102.
  expect((await described(saved))[1]).toBe(`wide_compressed.webp webp 2048×102 ${GREEN}`);
  const total = (paths: string[]) => paths.reduce((sum, path) => sum + statSync(path).size, 0);
  const share = total(saved.map(({ file_path }) => file_path)) / total([files.noise, files.wide]);
  // The share is taken over both files together: if 30% of the bytes remain, 70% must have been
  // told.
  expect(told).toBe(`压缩约 ${Math.round((1 - share) * 100)}%`);
});

test('a watermark is filed as the preview shows it', async () => {
  await toolkit.openTool('加水印', [files.phone, files.noise, files.cutout]);
  await toolkit.click('noise.png');
  await page.getByLabel('平铺整张图').check();
  await page.getByLabel('间距').fill('60');
  const shown = await previewPixels();
  const saved = await toolkit.save('w');
  expect(saved.map(({ name }) => name)).toEqual(['w-1.jpg', 'w-2.png', 'w-3.png']);
  expect(shown.equals(await pixels(saved[1]?.file_path ?? ''))).toBe(true);
  // Without this, a preview that shows no watermark at all would pass the comparison above.
  expect(shown.equals(await pixels(files.noise))).toBe(false);
  expect((await sharp(saved[2]?.file_path).stats()).isOpaque).toBe(false);
});

test('a collage is filed as the preview shows it, with each picture where the pointer left it', async () => {
  await toolkit.openTool('拼图拼接', [files.noise, files.wide, files.phone]);
  await toolkit.click('2×2');
  const preview = await toolkit.settledPreview();
  // With three pictures in a 2×2 grid, this point lies in the lower left slot, that of the phone's
  // photo, which is moved to the right. The wheel then turns over the upper right slot, that of
  // the wide picture.
  await pointAt(preview, 0.1, 0.6);
  await page.mouse.down();
  await pointAt(preview, 0.35, 0.6);
  await page.mouse.up();
  await pointAt(preview, 0.75, 0.25);
  await page.mouse.wheel(0, 700);
  const rows = page.getByRole('main').getByRole('listitem');
  await rows.nth(0).getByRole('button', { name: '移除' }).click(); // the others keep their adjustments
  await rows.nth(1).scrollIntoViewIfNeeded(); // scrolling in mid-drag would lose the row
  await rows.nth(0).dragTo(rows.nth(1)); // the slots keep theirs

  const shown = await previewPixels();
  const [{ name = '', file_path = '' } = {}] = await toolkit.save('');
  expect(/^拼图_(.*)\.png$/.exec(name)?.[1]).toEqual(TODAY);
  expect(shown.equals(await pixels(file_path))).toBe(true);
  const at = ([left = 0, top = 0]: number[]) => colourAt(sharp(file_path), left, top);
  const places = [
    [100, 300],
    [400, 300],
    [400, 500],
    [1200, 400],
    [400, 1200],
  ];
  // After the removal and the swap, the phone's photo comes first and the wide one second. The
  // upper left slot has a white gap where the photo was moved away, then red above blue; the upper
  // right one is green, and the lower left one is empty.
  expect(await Promise.all(places.map(at))).toEqual([WHITE, RED, BLUE, GREEN, WHITE]);
});

test('slices follow the lines, and together are the picture', async () => {
  await toolkit.openTool('切图', [files.cutout]);
  await toolkit.click('2×2');
  // Half of 200 by half of 100 makes 100×50, and the second piece lies in the clear half.
  expect((await described(await toolkit.save()))[1]).toBe(`切图_cutout_r1c2.png png 100×50 ${CLEAR}`);
  // However a name of 200 characters is treated, row and column must still stand at its end.
  expect((await toolkit.save('长'.repeat(200)))[1]?.name).toMatch(/^长+_r1c2\.png$/);

  for (const [file, size] of [
    [files.page, '790 × 16000'],
    [files.noise, '500 × 350'],
  ] as const) {
    await toolkit.click('更换图片');
    await toolkit.choose([file]);
    await page.getByText(size).waitFor();
  }
  await toolkit.click('自由');
  await toolkit.click('添加竖线');
  const line = (name: string) => page.getByRole('slider', { name });
  // The right button takes the line away, so the names below know a single row.
  await line('横线 1').click({ button: 'right', position: { x: 10, y: 7 } });
  await line('竖线 1').hover();
  await page.mouse.down();
  // The pointer leaves the picture at the bottom, and its aim is 0.9 × 500 = 450. The widths below
  // put this cut at 230 and the other at 260, so a line cannot be pulled past its neighbour.
  await pointAt(await toolkit.settledPreview(), 0.9, 1.1);
  await page.mouse.up();
  await line('竖线 2').press('Shift+ArrowRight');
  const saved = await toolkit.save('');
  expect(saved.map(({ name, width }) => `${name} ${width}`)).toEqual([
    'noise_r1c1.png 230',
    'noise_r1c2.png 30',
    'noise_r1c3.png 240',
  ]);
  // Each piece starts where those before it end: 0, 230 and 230 + 30 = 260. Laid side by side,
  // they must give the source back without a pixel lost or doubled.
  const pieces = saved.map(({ file_path }, index) => ({ input: file_path, left: [0, 230, 260][index], top: 0 }));
  const joined = await plain(500, 350, '#0000').composite(pieces).raw().toBuffer();
  expect(joined.equals(await pixels(files.noise))).toBe(true);
});

test('a GIF has the frames, delay and repetition that were chosen', async () => {
  await toolkit.openTool('GIF 制作', [files.wide, files.phone, files.sticker]);
  // This puts the phone's photo ahead of the wide picture, and the GIF takes its size, 300×400,
  // from that first frame.
  await page.getByRole('button', { name: '拖动或按上下键排序' }).nth(1).press('ArrowUp');
  await toolkit.click('播放预览');
  await toast('第 3 / 3 帧');
  const [endless] = await toolkit.save('转圈');
  await toast(/^已保存到图库（\d+ KB）$/);
  expect(endless?.name).toBe('转圈.gif');
  expect(await sharp(endless?.file_path).metadata()).toMatchObject({
    width: 300,
    height: 400,
    loop: 0,
    delay: [200, 200, 200],
  });

  await toolkit.click('反向播放');
  await toolkit.click('慢');
  await page.getByLabel('循环播放').uncheck();
  const [{ name = '', file_path = '' } = {}] = await toolkit.save('');
  expect(name).toMatch(/^gif_\d{13}\.gif$/);
  // loop 0 above means without end, 1 means played once; the delays are in milliseconds.
  expect(await sharp(file_path).metadata()).toMatchObject({ width: 300, height: 400, loop: 1, delay: [500, 500, 500] });
  // Reversed, the order is sticker, wide, phone. The wide picture fitted to 300 is 15 pixels high
  // and lies in the middle, from about 192 to 208, so row 196 meets it, and is still in the red
  // upper half of the photo. Row 50 lies above the strip and is white.
  const frames = [0, 1, 2].map((frame) => colourAt(sharp(file_path, { page: frame }), 50, 196));
  expect(await Promise.all(frames)).toEqual([BLUE, GREEN, RED]);
  expect(await colourAt(sharp(file_path, { page: 1 }), 50, 50)).toBe(WHITE);
});

test('composers keep their choices, but the style dialog starts anew', async () => {
  await openAddress(page, '/chat');
  await toolkit.clickCard('AI 证件照');
  await toolkit.click('蓝底');
  await toolkit.click('展开');
  await page.keyboard.press('Control+Enter');
  await toolkit.click('选择照片');
  await toolkit.choose([files.broken]);
  await toast('图片加载失败');
  await toolkit.clickCard('AI 证件照');
  // The failed load closed the dialog, but size, background and clothing are still chosen when it
  // is opened again.
  await page.getByText('已选：一寸照（标准） · 蓝底 · 保留原图服装').waitFor();
  await toolkit.click('取消');

  await toolkit.clickCard('风格迁移');
  await toolkit.click('人像');
  await toolkit.click('上传风格图');
  await toolkit.choose([files.cutout]);
  await page.getByText('已选：已上传风格图 / 人像 / 风格均衡 / 保持高').waitFor();
  await toolkit.click('选择内容图');
  await page.getByRole('dialog', { name: '选择内容图 - 风格迁移' }).getByRole('button', { name: '关闭' }).click();
  await toolkit.clickCard('风格迁移');
  // Both the uploaded style and 人像 are gone, unlike the choices for the ID photo above.
  await page.getByText('已选：请先上传风格图 / 风格均衡 / 保持高').waitFor();
  await toolkit.click('取消');
});

test('image generation gets prompt, size and references, and nothing once the hub was left', async () => {
  await toolkit.clickCard('AI 换装');
  await page.getByText('参考服装图').click();
  expect(await page.getByRole('button', { name: '选择照片' }).isDisabled()).toBe(true);
  await toolkit.click('上传服装图');
  await toolkit.choose([files.cutout]);
  await toolkit.click('选择照片');
  await toolkit.choose([files.phone]);
  const references = page.getByRole('region', { name: '参考图' }).locator('img');
  const widths = () =>
    references.evaluateAll((images: HTMLImageElement[]) => images.map((image) => image.naturalWidth));
  // The person's photo, 300 wide, has to come first although the clothing was chosen before it,
  // because the prompt speaks of a first and a second picture.
  await expect.poll(widths).toEqual([300, 200]);
  const prompt = () => page.getByRole('main').locator('textarea').first().inputValue();
  expect(await prompt()).toMatch(/^将第一张图中人物身上的服装替换为第二张图中/);
  // The ratio follows the photo of the person: 300 by 400 is 3:4.
  await page.getByRole('button', { name: /3:4/, pressed: true }).waitFor();

  // The handler only hands its route to the promise, so the request stays open until continue is
  // called, and the page can be left in the middle of loading.
  const held = new Promise<Route>((hold) => page.route(/\/file\?.*wide/, hold));
  await toolkit.clickCard('AI 扩图');
  await toolkit.choose([files.wide]);
  await page.getByText('正在加载图片...').waitFor();
  await openAddress(page, '/gallery');
  await page.getByText('分类管理').waitFor();
  await (await held).continue();
  await page.unrouteAll();
  await toolkit.openTool('切图', [files.wide]); // a longer way through the workers than the first load has
  await openAddress(page, '/image-gen');
  await references.first().waitFor();
  // The prompt is still the one for changing clothes: the load that ended after the hub was left
  // handed nothing on.
  expect(await prompt()).toContain('服装');
});
