/*
 * Drives the gallery page of the running application with real files in a folder outside its data.
 * The tests share one page and one library and build on each other: the first makes a category and
 * fills it with 40 pictures, and the later ones count on those entries, on the category's name and
 * on what has been removed since. Dialogs of the system are answered in advance through the
 * application, and the outcome is read from the messages and cards on the page.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

/**
 * More than one page of 30 cards, so that paging has something to do.
 */
const PICTURES = 40;

let running: SignedIn;
let page: Page;
let folder: string;
/**
 * The paths in the order of their numbers. A test that deletes a file takes its path out, so the
 * rest can be checked for existence.
 */
const pictures: string[] = [];

beforeAll(async () => {
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  // Without these the copying of a picture could be refused by the browser.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  folder = join(running.application.userData, '..', 'photos');
  mkdirSync(join(folder, 'inner'), { recursive: true });
  const bytes = await plainPicture(600, 400, 'teal').png().toBuffer();
  for (let index = 0; index < PICTURES; index++) {
    // Five pictures lie in the inner folder and 35 beside it. The padded numbers make 'photo-1'
    // match just ten names, 10 to 19.
    const path = join(folder, index < 5 ? 'inner' : '.', `photo-${String(index).padStart(2, '0')}.png`);
    writeFileSync(path, bytes);
    pictures.push(path);
  }
  await openAddress(page, '/gallery');
});
afterAll(() => running.stop());
// A test may start only when the gallery is on show again.
beforeEach(() => page.getByRole('heading', { name: '本地图库' }).waitFor());

const { click } = buttonsOf(() => page);
const cards = () => page.locator('figure');
const message = () => page.getByRole('alertdialog').getByRole('paragraph').textContent();
const count = () => page.getByText(/^共 \d+ 条$/).textContent();

async function added() {
  const result = await page
    .getByRole('status')
    .getByText(/^(已添加|扫描完成)/)
    .textContent();
  return result?.trim();
}

async function add(answer: unknown, by = '选择图片文件') {
  // The answer has to be ready before the click that asks for it.
  running.application.answerDialogs(answer);
  await click(by);
  return added();
}

test('a category is made, renamed, and takes files and folders where they lie', async () => {
  await page.getByText('暂无图片').waitFor();
  await click('分类管理');
  // The built-in categories offer neither editing nor deleting.
  expect(await page.getByRole('listitem').filter({ hasText: '系统' }).getByRole('button').count()).toBe(0);
  await click('+ 新建');
  await page.getByLabel('分类名称').fill('旅行');
  await page.getByLabel('分类名称').press('Enter');
  const row = page.getByRole('listitem').filter({ hasText: '旅行' });
  await row.getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('分类名称').fill('秋天的旅行');
  await click('更新');
  await row.getByText('秋天的旅行').waitFor();
  await click('关闭');

  await page.getByRole('tab', { name: '秋天的旅行' }).click();
  await click('添加图片');
  // With no answer prepared the dialog fails, and the page has to say so.
  running.application.answerDialogs();
  await click('选择图片文件');
  await page.getByText('添加失败：无法显示对话框').waitFor();
  // The first click gets null, as from a cancelled dialog, and the second gets two paths. The
  // cancelled one must add nothing and leave the button usable.
  running.application.answerDialogs(null, pictures.slice(5, 7));
  await click('选择图片文件');
  await click('选择图片文件');
  expect(await added()).toBe('已添加 2 张图片');
  expect(await add(pictures.slice(5, 8))).toBe('已添加 1 张图片，2 张已存在');
  await page.getByLabel('包含子文件夹').uncheck();
  // Of the 35 files directly in the folder three are known already, which leaves 32.
  expect(await add(folder, '选择文件夹')).toBe('扫描完成：添加 32 张，跳过 3 张已存在');
  await page.getByLabel('包含子文件夹').check();
  // With the inner folder it is 40 files: 35 known and 5 new.
  expect(await add(folder, '选择文件夹')).toBe('扫描完成：添加 5 张，跳过 35 张已存在');
  await click('关闭');
  await expect.poll(async () => [await cards().count(), await count()]).toEqual([30, '共 40 条']);
  // Waiting for the last picture of the page shows that the whole page was filled.
  await cards().locator('img').nth(29).waitFor();
});

test('a search is typed, waits for the pause, and stays when the page is left', async () => {
  const search = page.getByPlaceholder('搜索图片名称...');
  await search.fill('photo-1');
  await expect.poll(() => cards().count()).toBe(10);
  await openAddress(page, '/settings');
  await page.getByRole('heading', { name: '设置', level: 1 }).waitFor();
  await openAddress(page, '/gallery');
  expect(await search.inputValue()).toBe('photo-1');
  // A blank is no search, so the first page is full again.
  await search.fill(' ');
  await expect.poll(() => cards().count()).toBe(30);
});

test('the details lead to the neighbours and to the full view, which closes alone', async () => {
  // The second card has a neighbour on either side; one step back reaches the first, where the
  // button is disabled.
  await cards().nth(1).click();
  const details = page.getByRole('dialog');
  const name = await details.getByRole('heading').textContent();
  await details.getByText('600 x 400').waitFor();
  await click('上一张');
  await expect.poll(() => details.getByRole('button', { name: '上一张' }).isDisabled()).toBe(true);
  await click('下一张');
  await expect.poll(() => details.getByRole('heading').textContent()).toBe(name);
  await click('查看大图');
  await page.getByRole('dialog', { name: '图片预览' }).locator('img').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('dialog', { name: '图片预览' }).waitFor({ state: 'detached' });
  // Escape took the full view alone, and the details beneath it are still open. The click in the
  // window's corner then closes them.
  await details.getByText('600 x 400').waitFor();
  await page.mouse.click(5, 5);
  await details.waitFor({ state: 'detached' });
});

test('the keyboard reaches what a card offers, and a copied picture says so', async () => {
  const card = cards().first();
  await page.getByRole('button', { name: '添加图片' }).focus();
  await page.keyboard.press('Tab');
  await page.keyboard.press('Tab');
  const copy = card.getByRole('button', { name: '复制图片' });
  // The actions are transparent until the focus is within them, and they may fade in, hence the
  // poll.
  await expect.poll(() => copy.locator('..').evaluate((actions) => getComputedStyle(actions).opacity)).toBe('1');
  await page.keyboard.press('Enter');
  await noticed(page, '已复制');
  await card.getByText('已复制').waitFor({ state: 'detached' });
});

test('a lost file shows as missing until the sweep takes its entry; removal leaves the files', async () => {
  await page.getByRole('tab', { name: '全部' }).click();
  // The last path leaves the list together with its file, so the checks below cover the 39 that
  // remain.
  const [lost = ''] = pictures.splice(39, 1);
  rmSync(lost);
  await page.reload();
  await page.getByPlaceholder('搜索图片名称...').fill('photo-39');
  await page.getByText('图片丢失或损坏').waitFor();
  await click('同步检测');
  expect(await message()).toBe('检测完成：检查 40 项，移除 1 条失效记录');
  await click('知道了');
  await page.getByPlaceholder('搜索图片名称...').fill('');
  await expect.poll(count).toBe('共 39 条');

  await click('选择');
  await click('本页全选');
  // The 39 entries fill pages of 30 and 9. A number that is too high leads to the last page, and
  // text that is no number to the first.
  for (const [typed, pictures] of [
    ['99', 9],
    ['x', 30],
    ['2', 9],
  ] as const) {
    await page.getByLabel('页码').fill(typed);
    await page.getByLabel('页码').press('Enter');
    await expect.poll(() => cards().count()).toBe(pictures);
  }
  // The 30 chosen on the first page stay chosen on the second, where this click adds one. Removing
  // 31 of 39 leaves 8.
  await cards().first().click();
  await click('移除 (31)');
  await expect.poll(() => cards().count()).toBe(8); // the second page is gone
  expect(pictures.every(existsSync)).toBe(true);
});

test('a category that cannot be saved says why and keeps the form; a deleted one goes with its entries', async () => {
  await click('分类管理');
  const row = page.getByRole('listitem').filter({ hasText: '秋天的旅行' });
  await row.getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('描述').fill('山里');
  await page.evaluate(() => {
    const { invoke } = api.gallery;
    // The real function is put back before the error is thrown, so one call fails and the second
    // attempt goes through.
    const refuse = async () => {
      api.gallery.invoke = invoke;
      throw new Error('磁盘已满');
    };
    api.gallery.invoke = refuse;
  });
  await click('更新');
  expect(await message()).toBe('保存失败: 磁盘已满');
  await click('知道了');
  // What was typed is still in the form after the failure.
  expect(await page.getByLabel('描述').inputValue()).toBe('山里');
  await click('更新');
  await row.getByRole('button', { name: '删除' }).click();
  await expect.poll(message).toContain('确定要删除分类「秋天的旅行」吗？');
  await click('确认删除');
  await row.waitFor({ state: 'detached' });
  await click('关闭');
  // The eight entries left were all in this category and go with it, but their files stay.
  await page.getByText('暂无图片').waitFor();
  expect(pictures.every(existsSync)).toBe(true);
});

test('a drawing shows no size, which nobody has measured', async () => {
  const drawing = join(folder, 'teapot.svg');
  writeFileSync(drawing, '<svg xmlns="http://www.w3.org/2000/svg"><circle r="9"/></svg>');
  await click('添加图片');
  expect(await add([drawing])).toBe('已添加 1 张图片');
  await click('关闭');
  await cards().first().click();
  const details = page.getByRole('dialog');
  // Once the type is shown the details are drawn, so a size would be there as well.
  await details.getByText('类型').waitFor();
  expect(await details.getByText('尺寸').count()).toBe(0);
});
