/*
 * Drives one widgets page, opened once for the whole file, by keyboard and mouse, and reads back
 * what the fields hold and what the 'events' element has logged. `show('prompt')` runs before each
 * test, and the account test then shows another view. The last two tests press nothing: they run
 * functions inside the page, taken from `window.images`, and check the encoded pictures that come
 * back. A test that fails halfway may leave its state to the next as far as `show` does not reset
 * it.
 */
import sharp from 'sharp';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { openWidgets, type WidgetsPage } from './openWidgets';

/**
 * Types only, so neither module is loaded in the test process. They describe the object that the
 * page itself holds under `window.images`.
 */
type Images = typeof import('#shell/pictures/images') & typeof import('#shell/pictures/pictureWorker');

let widgets: WidgetsPage;
beforeAll(async () => {
  widgets = await openWidgets();
});
beforeEach(() => widgets.show('prompt'));
afterAll(() => widgets.close());

/**
 * These helpers are functions because `widgets` is assigned only in `beforeAll`; a locator built
 * while the module loads would read a property of undefined.
 */
const editor = () => widgets.page.getByRole('dialog').getByRole('textbox');
const events = () => widgets.page.getByTestId('events').textContent();
const isEditorOpen = () => editor().isVisible();
const focused = () => widgets.page.evaluate(() => document.activeElement?.textContent?.trim());

test('a prompt is edited in the large editor and saved once it fits', async () => {
  const { page } = widgets;
  const box = page.getByTestId('plain').getByRole('textbox');
  await box.click();
  // One character over the limit of 60. While the text is too long, neither Control+Enter nor
  // Escape closes the editor, and the box keeps its former text.
  await editor().fill('字'.repeat(61));
  expect(await page.getByText('61/60，请删减后保存').isVisible()).toBe(true);
  await editor().press('Control+Enter');
  await page.keyboard.press('Escape');
  expect(await isEditorOpen()).toBe(true);
  expect(await box.inputValue()).toContain('青釉');

  await editor().fill('字'.repeat(60));
  await editor().press('Control+Enter');
  expect(await box.inputValue()).toHaveLength(60);
  expect(await focused()).toBe('展开'); // not the box, which would open the editor again
  // A single "change" although the editor was filled twice: the refused save of 61 characters
  // reported nothing.
  expect(await events()).toBe('blur，change，blur');

  // Going back from the button reaches the box by keyboard, which must focus it without opening
  // the editor. The second Shift+Tab shows that the focus can also leave the box again.
  await page.keyboard.press('Shift+Tab');
  expect([await box.evaluate((element) => element === document.activeElement), await isEditorOpen()]).toEqual([
    true,
    false,
  ]);
  await page.keyboard.press('Shift+Tab');
  expect(await box.evaluate((element) => element === document.activeElement)).toBe(false);
});

test('edits go out at once where the host wants them, and Enter submits', async () => {
  const { page } = widgets;
  const live = page.getByTestId('live');
  await live.getByRole('button', { name: '展开' }).click();
  // Twelve characters are typed one key at a time, and the first ten stay. The editor is then
  // closed by '关闭' and not by saving, so the box owes its text to no save.
  await editor().pressSequentially('十二个字只留下前面十个字');
  await page.getByRole('button', { name: '关闭' }).last().click();
  expect(await live.getByRole('textbox').inputValue()).toHaveLength(10);

  const message = page.getByTestId('inline').getByRole('textbox');
  await message.fill('你好');
  await message.press('Shift+Enter');
  await message.press('Enter');
  // Dispatched by hand, since `press` cannot set `isComposing`. It is the Enter that accepts a
  // candidate of an input method.
  await message.dispatchEvent('keydown', { key: 'Enter', isComposing: true });
  // The line break in the submitted text comes from Shift+Enter, which writes one where plain
  // Enter submits.
  expect(await events()).toMatch(/submit 你好\n$/);
});

test('a press beside the editor hands over its text, and closes nothing', async () => {
  const { page } = widgets;
  const box = page.getByTestId('plain').getByRole('textbox');
  await box.click();
  // Fills the editor, presses on a heading outside it and returns what the box then holds. It can
  // be called repeatedly only because such a press leaves the editor open.
  const typed = async (text: string) => {
    await editor().fill(text);
    await page.getByRole('heading', { name: '就地编辑' }).click();
    return box.inputValue();
  };
  expect(await typed('远山')).toBe('远山');
  await editor().fill('近水');
  // '近水' has not been handed over by a press beside the editor, yet the addition must join it and
  // not the older text of the box. The result is polled because it need not be there as soon as
  // the key press returns.
  await page.getByRole('button', { name: '补充' }).press('Enter');
  await expect.poll(() => editor().inputValue()).toBe('近水，留白');
  expect(await typed('远山')).toBe('远山');
  // Text over the limit is not handed over, so the box still holds '远山'. Cancelling afterwards
  // does not take back what was already handed over.
  expect(await typed('字'.repeat(61))).toBe('远山');
  await page.getByRole('button', { name: '取消' }).click();
  expect(await box.inputValue()).toBe('远山');

  for (const [opener, panel] of [
    ['在对话框里', '编辑人格'],
    ['在弹出面板里', '在弹出面板里'],
  ] as const) {
    await page.getByRole('button', { name: opener }).click();
    const beneath = page.getByRole('dialog', { name: panel });
    await beneath.getByRole('textbox').click();
    const large = page.getByRole('dialog', { name: '编辑提示词' });
    await large.getByRole('textbox').fill(panel);
    // The first press in the corner hands the text to the field beneath and must leave both layers
    // open. Only after the large editor is cancelled does the same press close the layer beneath,
    // which `waitFor` confirms.
    await page.mouse.click(5, 5);
    expect(await beneath.getByRole('textbox').inputValue()).toBe(panel);
    await large.getByRole('button', { name: '取消' }).click();
    await page.mouse.click(5, 5);
    await beneath.waitFor({ state: 'detached' });
  }
});

test('the editor moves by its header, never out of reach, and works inside a dialog', async () => {
  const { page } = widgets;
  await page.getByRole('button', { name: '在对话框里' }).click();
  await page.getByRole('dialog', { name: '编辑人格' }).getByRole('textbox').click();
  const panel = page.getByRole('dialog', { name: '编辑提示词' });
  // Polled until the panel has come to rest. In a window of 1280 by 800 it is centred: (1280 -
  // 582) / 2 = 349 and (800 - 560) / 2 = 120.
  await expect.poll(() => panel.boundingBox()).toEqual({ x: 349, y: 120, width: 582, height: 560 });
  const drag = async (x: number, y: number) => {
    const from = await panel.boundingBox();
    // Takes hold 30 pixels right of and 10 below the panel's upper left corner, which lies in the
    // header wherever the panel has been moved.
    await page.mouse.move((from?.x ?? 0) + 30, (from?.y ?? 0) + 10);
    await page.mouse.down();
    await page.mouse.move(x, y, { steps: 3 });
    await page.mouse.up();
    return panel.boundingBox();
  };
  // Two pixels inside the lower right corner. The pointer then moves by 60 and 42, so 582 by 560
  // becomes 642 by 602, and typing a letter afterwards must not reset that size.
  await page.mouse.move(349 + 580, 120 + 558); // the corner that resizes
  await page.mouse.down();
  await page.mouse.move(349 + 640, 120 + 600, { steps: 3 });
  await page.mouse.up();
  await panel.getByRole('textbox').click();
  await page.keyboard.press('a');
  expect(await panel.boundingBox()).toMatchObject({ width: 642, height: 602 });
  // The pointer goes far outside, but the panel stops 8 pixels from the left and top edges. In a
  // window of 1280 by 800 the other stops leave 1280 - 1200 = 80 pixels of its width and 800 - 752
  // = 48 of its height within reach.
  expect(await drag(-500, 2000)).toMatchObject({ x: 8, y: 752 });
  expect(await drag(3000, -500)).toMatchObject({ x: 1200, y: 8 });
  await panel.getByRole('textbox').fill('远山');
  await panel.getByRole('textbox').press('Control+Enter');
  expect(await page.getByRole('dialog', { name: '编辑人格' }).getByRole('textbox').inputValue()).toBe('远山');
});

test('Enter confirms a question once, but not in a text field or on "取消"', async () => {
  const { page } = widgets;
  const ask = page.getByRole('button', { name: '重新生成' });
  await ask.focus();
  await page.keyboard.down('Enter');
  await page.getByRole('dialog').waitFor();
  await page.keyboard.down('Enter'); // still the same press
  await page.keyboard.up('Enter');
  await page.getByTestId('inline').getByRole('textbox').press('Enter');
  await page.getByRole('tab').first().press('Enter');
  await ask.click();
  await page.getByRole('button', { name: '取消' }).press('Enter');
  await ask.click();
  await page.getByRole('button', { name: '确认' }).press('Enter');
  await ask.click();
  await page.keyboard.press('Escape');
  await page.keyboard.press('Enter');
  // The empty "submit" is Enter in the text field, which did not confirm. Enter on a tab gives the
  // first "confirm", and Enter on '取消' gives "cancel". Enter on '确认' confirms once, not once for
  // the button and once for the dialog. Escape gives the last "cancel", and the Enter after it
  // adds nothing.
  expect(await events()).toBe('submit ，confirm，cancel，confirm，cancel');
});

test('a registration gift is told once, and costs are measured against the balance', async () => {
  const { page, show } = widgets;
  // Installed before the view is shown, so that the timers the view starts run on this clock and
  // stand still once it is paused.
  await page.clock.install();
  await show('account');
  await page.clock.pauseAt(Date.now() + 60_000); // the notice goes by itself
  const notice = page.getByRole('region', { name: '注册成功' });
  await page.getByRole('button', { name: '已发放' }).click();
  expect(await notice.textContent()).toMatch(/金币\+ 10.*积分\+ 0\.50.*套餐已开通/);
  await page.getByRole('button', { name: '待处理' }).click();
  expect(await notice.textContent()).toMatch(/赠送套餐待后台处理$/);
  await page.getByRole('button', { name: '无套餐' }).click();
  // The end of the pattern matters: nothing about points or a plan may follow the coins.
  expect(await notice.textContent()).toMatch(/赠送金币\+ 10$/);
  await notice.getByRole('button', { name: '关闭' }).click();
  await page.getByRole('button', { name: '不显示' }).click();
  expect(await page.getByTestId('pending').textContent()).toBe('待领取');
  expect(await notice.count()).toBe(0);
  await page.clock.resume();

  expect(await page.getByText('余额不足，请先购买套餐或充值').count()).toBe(1);
  await page.getByRole('button', { name: '开始生成' }).click();
  await page.getByRole('button', { name: '前往套餐商城' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('pictures load upright, within the limits and without what cannot be read', async () => {
  // Stored as 400 by 300, but orientation 6 means a quarter turn, so upright it is 300 by 400.
  // With `maxSize` 200 that becomes 150 by 200.
  const photo = plainPicture(400, 300, '#f00');
  const clear = plainPicture(40, 30, '#0000', 4);
  const files: Record<string, Buffer | string> = {
    '/照片/a.JPG': await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer(),
    'C:\\broken.png': 'AAAA',
    '/clear.png': await clear.png().toBuffer(),
    '/drawing.svg': '<svg xmlns="http://www.w3.org/2000/svg" width="20" height="10"/>',
  };
  // Answers the page's picture requests from `files`. All but the SVG are sent as plain bytes, so
  // the response header does not tell what kind of picture it is.
  await widgets.page.route(/\/file\?/, (route) => {
    const path = new URL(route.request().url()).searchParams.get('p') ?? '';
    const contentType = path.endsWith('.svg') ? 'image/svg+xml' : 'application/octet-stream';
    return route.fulfill({ status: path in files ? 200 : 404, body: files[path], contentType });
  });
  const result = await widgets.page.evaluate(async (paths) => {
    const { loadAsDataUri, dataUriToBlob, compressImage } = Reflect.get(window, 'images') as Images;
    const images = await loadAsDataUri([...paths, '/missing.png'], { maxSize: 200 });
    // Reduces the upper left pixel to four digits, red, green, blue and alpha, each rounded to 0
    // or 1: opaque red is "1001", fully transparent "0000", opaque white "1111".
    const corner = async (uri: string) => {
      const bitmap = await createImageBitmap(dataUriToBlob(uri));
      const context = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;
      context.drawImage(bitmap, 0, 0);
      return [...context.getImageData(0, 0, 1, 1).data].map((value) => Math.round(value / 255)).join('');
    };
    const shown = [];
    for (const { name, ext, width, height, dataUri } of images) {
      shown.push([name, ext, width, height, dataUri.slice(5, dataUri.indexOf(';')), await corner(dataUri)].join(' '));
    }
    // Index 1 is 'clear.png', because the broken file before it has been left out of the result.
    return [...shown, await corner(await compressImage(images[1]?.dataUri ?? ''))];
  }, Object.keys(files));
  expect(result).toEqual([
    'a.JPG jpg 150 200 image/jpeg 1001',
    'clear.png png 40 30 image/png 0000',
    'drawing.svg svg 20 10 image/jpeg 1111',
    '1111', // a JPEG knows no transparency
  ]);
});

test('a canvas is encoded as it was at the call, and a broken picture beside it fails alone', async () => {
  const { bytes, dataUri, failure } = await widgets.page.evaluate(async () => {
    const { encodeAsBlob, encodeAsDataUri, blobToDataUri, compressImage } = Reflect.get(window, 'images') as Images;
    const canvas = Object.assign(document.createElement('canvas'), { width: 2, height: 1 });
    const context = canvas.getContext('2d') as CanvasRenderingContext2D;
    context.fillStyle = '#f00';
    context.fillRect(0, 0, 1, 1);
    // Started without waiting, so that it is under way beside the two encodings. `catch` is
    // attached at once, which turns the failure into text and keeps it from surfacing as an
    // unhandled rejection.
    const failure = compressImage('data:image/png;base64,AAAA').catch(String);
    const [blob, dataUri] = [encodeAsBlob(canvas), encodeAsDataUri(canvas)];
    // Paints both pixels red after the calls but before their results are awaited. Had the canvas
    // been read late, the second pixel would be red too, not the four zeros expected below.
    context.fillRect(0, 0, 2, 1);
    return { bytes: await blobToDataUri(await blob), dataUri: await dataUri, failure: await failure };
  });
  expect(failure).toBe('Error: Failed to load image for compression');
  expect(dataUri).toBe(bytes);
  const png = Buffer.from(dataUri.replace('data:image/png;base64,', ''), 'base64');
  expect([...(await sharp(png).raw().toBuffer())]).toEqual([255, 0, 0, 255, 0, 0, 0, 0]);
});
