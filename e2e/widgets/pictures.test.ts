/*
 * Checks the picture widgets in a real browser: the viewer with its zoom and comparison, the
 * gallery picker, the source dialog and the save dialog. One page serves every test, and before
 * each it is loaded anew on the gallery tab, which also empties the record of events. The tests
 * work the widgets by mouse and keyboard, then read what the widgets reported from that record,
 * one event to a line. Comparing the whole record shows as well that nothing was reported twice or
 * after a cancel.
 */
import type { Locator } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { openWidgets, type WidgetsPage } from './openWidgets';

let widgets: WidgetsPage;
beforeAll(async () => {
  widgets = await openWidgets();
});
beforeEach(() => widgets.show('gallery'));
afterAll(() => widgets.close());

/**
 * Exact, since some names contain others, such as "看图" and "看图与参考图".
 */
const click = (name: string) => widgets.page.getByRole('button', { name, exact: true }).click();
const press = async (key: string, times = 1) => {
  for (let time = 0; time < times; time++) await widgets.page.keyboard.press(key);
};
/**
 * An empty record gives one empty string and not an empty list, so a length of 1 alone doesn't
 * prove an event.
 */
const events = async () => (await widgets.page.getByTestId('events').textContent())?.split('\n') ?? [];
const dialog = (name: string) => widgets.page.getByRole('dialog', { name, exact: true });
const lightbox = () => dialog('图片预览');
const level = () =>
  lightbox()
    .getByText(/^\d+%$/)
    .textContent();
/** Once it is loaded and no longer moves */
async function boxOf(picture: Locator) {
  const loaded = picture.and(widgets.page.locator('.checks'));
  // Measured during an animation, the box would be somewhere between its old and new place.
  await loaded.evaluate((image) => Promise.all(image.getAnimations().map((animation) => animation.finished)));
  return (await picture.boundingBox()) ?? { x: 0, y: 0, width: 0, height: 0 };
}

test('the viewer zooms at the pointer within its bounds, and pans', async () => {
  const { page } = widgets;
  await click('看图');
  const picture = lightbox().locator('img');
  const start = await boxOf(picture);
  // A quarter of the way in and not the centre, because zooming about the centre would then fail
  // the check. The point must stay at 0.25 of the enlarged picture too.
  const point = { x: start.x + start.width / 4, y: start.y + start.height / 4 };
  await page.mouse.move(point.x, point.y);
  await page.mouse.wheel(0, -100);
  await expect.poll(level).toBe('115%');
  const zoomed = await boxOf(picture);
  expect((point.x - zoomed.x) / zoomed.width).toBeCloseTo(0.25, 3);
  expect((point.y - zoomed.y) / zoomed.height).toBeCloseTo(0.25, 3);

  await press('0');
  // Each press multiplies by 1.25: eleven give 11.64, or 1164%. One more would give 1455%, which
  // the upper bound cuts to 1200%.
  await press('+', 11);
  expect(await level()).toBe('1164%');
  await press('=', 2);
  expect(await level()).toBe('1200%');
  await press('0');
  // Eleven steps down would come to about 8.6%, below the lower bound of 10%.
  await press('-', 11);
  expect(await level()).toBe('10%');

  await press('0');
  expect(await boxOf(picture)).toEqual(start);
  await page.mouse.dblclick(point.x, point.y);
  expect(await level()).toBe('200%');
  await page.mouse.down();
  await page.mouse.move(point.x + 30, point.y + 10);
  await page.mouse.up();
  const panned = await boxOf(picture);
  // The picture moved along with the pointer, so the same quarter of it lies 30 pixels further
  // right.
  expect((point.x + 30 - panned.x) / panned.width).toBeCloseTo(0.25, 3);
  await page.mouse.dblclick(point.x, point.y);
  expect(await boxOf(picture)).toEqual(start);
  // Without references neither comparing nor stepping has anything to show, so both keys do
  // nothing.
  await press('c');
  await press('ArrowLeft');
  expect(await lightbox().getByText('参考图').count()).toBe(0);
});

test('references are stepped through, and compared with the result behind the divider', async () => {
  const { page } = widgets;
  await click('看图与参考图');
  await press('ArrowRight');
  await lightbox().getByText('参考图 1/2').waitFor();
  await press('ArrowLeft');
  expect(await lightbox().getByText('参考图').count()).toBe(0);
  // Left from the result wraps round to the last reference, and the comparison that "c" opens
  // keeps that one.
  await press('ArrowLeft');
  await press('c');
  await lightbox().getByText('参考图 2/2').waitFor();
  // While comparing, the step from 2/2 goes straight to 1/2 and passes over the result.
  await press('ArrowRight');
  await lightbox().getByText('参考图 1/2').waitFor();

  await press('+');
  const [reference, result] = await lightbox().locator('img[style]').all();
  // Both pictures must zoom as one, or the divider would compare different places.
  expect(await boxOf(reference as Locator)).toEqual(await boxOf(result as Locator));
  const layer = (reference as Locator).locator('..');
  expect(await layer.getAttribute('style')).toContain('50%');
  await lightbox().getByRole('slider', { name: '拖动对比' }).hover();
  await page.mouse.down();
  // The last column of a viewport 1280 wide. With the divider at the right edge nothing is clipped
  // from the reference.
  await page.mouse.move(1279, 300);
  await page.mouse.up();
  expect(await layer.getAttribute('style')).toContain('inset(0px 0% 0px 0px)');
  await lightbox().getByRole('slider').focus();
  // Each press moves the divider by 5%, so two clip 10% from the right.
  await press('ArrowLeft', 2);
  expect(await layer.getAttribute('style')).toContain('inset(0px 10% 0px 0px)');
  await lightbox().getByRole('button', { name: '退出对比，查看结果图' }).click();
  // Leaving the comparison undoes the zoom, and entering it again puts the divider back in the
  // middle.
  expect(await level()).toBe('100%');
  await press('c');
  expect(await layer.getAttribute('style')).toContain('50%');
});

test('the viewer closes by itself alone, over whatever dialog it stands', async () => {
  const { page } = widgets;
  await click('在对话框里');
  await click('放大');
  await press('Escape');
  await lightbox().waitFor({ state: 'detached' });
  await click('放大');
  // Beside the picture, where a press closes the viewer. It must not count for the dialog beneath
  // as well, whose button "放大" is needed next.
  await page.mouse.click(5, 400);
  await lightbox().waitFor({ state: 'detached' });
  await click('放大');
  await click('关闭预览');
  await dialog('换装').getByRole('button', { name: '取图' }).click();
  await dialog('从图库选择').waitFor();
});

test('pictures are gathered across categories, pages and searches, in the order of choosing', async () => {
  await click('在对话框里');
  await click('取图');
  const picker = dialog('从图库选择');
  const choose = (name: string) => picker.getByAltText(name, { exact: true }).first().click();
  expect(await picker.getByRole('button', { name: '确定' }).isDisabled()).toBe(true);
  await picker.getByRole('tab', { name: '素材库' }).click();
  await choose('图片 88.png');
  await picker.getByRole('tab', { name: '全部' }).click();
  await expect.poll(() => picker.getByRole('button', { pressed: true }).count()).toBe(2); // one file in two categories
  await picker.getByRole('button', { name: '下一页' }).click();
  await choose('图片 60.png');
  await choose('图片 64.png');
  // The second click on a chosen picture takes it out again, so 88, 64 and 7 remain.
  await choose('图片 60.png');
  await picker.getByPlaceholder('搜索...').fill('图片 7.');
  await choose('图片 7.png');
  await picker.getByText('已选 3 张').waitFor();
  // The double click must still report the choice only once.
  await picker.getByRole('button', { name: '确定' }).dblclick();
  expect(await events()).toEqual(['picked /pictures/图片 88.png,/pictures/图片 64.png,/pictures/图片 7.png']);

  await click('取图');
  expect(await picker.getByPlaceholder('搜索...').inputValue()).toBe('');
  await choose('图片 89.png');
  // Outside the picker a press discards the choice: picture 89 is never reported, and the dialog
  // beneath stays open.
  await widgets.page.mouse.click(5, 5);
  await picker.waitFor({ state: 'detached' });
  expect(await events()).toHaveLength(1);
  expect(await dialog('换装').isVisible()).toBe(true);
});

test('every opening of the source dialog ends in exactly one outcome', async () => {
  const { page } = widgets;
  await page.evaluate(() => {
    // The promise stays open until the test calls answer, as a system dialog does until the user
    // replies. Each opening replaces the answer of the one before.
    const openFile = () => new Promise((answer) => Object.assign(window, { answer }));
    Object.assign(api, { dialog: { openFile } });
  });
  const answerSystem = (...filePaths: string[]) =>
    page.evaluate((paths) => {
      const { answer } = window as unknown as { answer: (reply: object) => void };
      answer({ canceled: paths.length === 0, filePaths: paths });
    }, filePaths);

  await click('拼图来源');
  await click('本地添加');
  await press('Escape');
  // The source dialog was cancelled while the system's was still open, so this late reply must not
  // add a "select" after the "cancel".
  await answerSystem('/late.png');
  expect(await events()).toEqual(['cancel']);

  await click('来源');
  expect(await dialog('选择图片').getByText('请选择至少').count()).toBe(0);
  await click('本地添加');
  // No paths means that the system dialog was cancelled. That ends only the attempt, like
  // cancelling the gallery below: the source dialog stays, and nothing is reported.
  await answerSystem();
  await dialog('选择图片').getByRole('button', { name: '从图库选择' }).click();
  await click('取消');
  await click('本地添加');
  // This dialog takes a single picture, so only the first of the two paths is reported.
  await answerSystem('/a.png', '/b.png');
  await dialog('选择图片').waitFor({ state: 'detached' });
  expect(await events()).toEqual(['cancel', 'select /a.png']);

  await click('拼图来源');
  await dialog('选择图片 - 拼图').getByRole('button', { name: '从图库选择' }).click();
  await page.getByAltText('图片 89.png').first().click();
  await click('确定');
  await dialog('选择图片 - 拼图').waitFor({ state: 'detached' });
  expect((await events()).slice(2)).toEqual(['select /pictures/图片 89.png']);
});

test('the save dialog asks for a name and a category, makes one on the spot and remembers it', async () => {
  const { page } = widgets;
  const save = dialog('保存到图库');
  await click('保存三张');
  await save.getByText('将按 原文件名 - 序号 方式').waitFor();
  await save.getByLabel('文件名').fill(' 秋 ');
  // Neither Escape nor a press outside closes this dialog; the name typed above is still there
  // when it is saved.
  await press('Escape');
  await page.mouse.click(5, 400);
  await save.getByRole('button', { name: '+ 新建分类' }).click();
  await save.getByPlaceholder('分类名称').fill(' 新品 ');
  await press('Enter');
  // Waits for the radio to be in the page, not for it to be visible.
  await save.getByRole('radio', { name: '新品', checked: true }).waitFor({ state: 'attached' });
  await save.getByRole('button', { name: '保存' }).click();

  await click('保存一张');
  expect(await save.getByLabel('文件名').inputValue()).toBe('拼图');
  await save.getByRole('button', { name: '+ 新建分类' }).click();
  await save.getByPlaceholder('分类名称').fill('不要了');
  // Cancelling reports nothing, so neither this category nor an empty event turns up in the list
  // at the end.
  await save.getByRole('button', { name: '取消' }).last().click();

  await click('保存一张');
  await save.getByLabel('文件名').fill(' ');
  await save.getByRole('button', { name: '+ 新建分类' }).click();
  await save.getByPlaceholder('分类名称').fill('也不要了');
  // Choosing an existing category drops the one being typed, and a name of blanks is reported as
  // an empty one.
  await save.getByText('新品').click();
  await save.getByRole('button', { name: '保存' }).click();

  await click('保存一张');
  await save.getByRole('button', { name: '+ 新建分类' }).click();
  await save.getByPlaceholder('分类名称').fill('没有确定');
  // A category typed but not confirmed counts when saving, as nothing else was chosen after it.
  await save.getByRole('button', { name: '保存' }).click();
  await save.waitFor({ state: 'detached' });
  const choices = (await events()).map((event) => JSON.parse(event.replace('save ', '')));
  expect(choices).toEqual([
    { categoryId: '新品', filename: '秋' },
    { categoryId: '新品', filename: '' },
    { categoryId: '没有确定', filename: '拼图' },
  ]);
});
