/*
 * Drives the matting page of the running application, signed in to a cloud whose delays, prices
 * and request log the tests control. One session and one page, opened before the first test, serve
 * the whole run, so the order counts: the queue that the first test fills is what the second looks
 * at and the third copies from, without opening the page again. After that the price, the account
 * in use and the login are changed in turn, and the last test sets a price of its own to undo the
 * one left behind.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { waitFor } from '../application';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { chooseFiles, dropFiles } from '../realFiles';
import { openAddress, type SignedIn, signInByForm, startSignedIn } from '../signedIn';

let session: SignedIn;
let page: Page;
const file = (name: string) => join(session.application.userData, name);
/**
 * The page is passed as a function because it is assigned only in beforeAll; read here, it would
 * still be undefined.
 */
const { button } = buttonsOf(() => page);
const rows = () => page.getByRole('region', { name: '任务队列' }).getByRole('listitem');
const preview = () => page.getByRole('region', { name: '覆盖对比' });

async function openPage() {
  await openAddress(page, '/ai-matting');
  await button(/点击或拖入图片/).waitFor();
}

beforeAll(async () => {
  session = await startSignedIn();
  page = session.page;
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  await session.cloud.control('PATCH /timing', { matting_ms: 0 });
  const picture = plainPicture(300, 200, 'teal');
  // The space, the # and the Chinese characters are there on purpose: in an address that is not
  // encoded, a # would cut the name off.
  for (const name of ['茶 壶#1.jpg', 'cup.webp']) await picture.toFile(file(name));
  // Text under a picture's extension: it can be chosen like the others, but its row has to end as
  // failed.
  writeFileSync(file('notes.png'), 'no picture');
});
afterAll(() => session.stop());

test('chosen and dropped pictures are cut out one after the other, also when the page is left', async () => {
  // Holding the file requests keeps the first picture at 下载中, so the run is surely unfinished
  // while the page is left and opened again.
  await session.cloud.hold({ path: '/files/*' });
  await openPage();
  await page.getByText('按 0.5000 积分 / 张计费').waitFor();
  await chooseFiles(page, [file('cup.webp'), file('notes.png')]);
  await button('开始抠图（2 张）').waitFor();
  // notes.png is in the list already, so one of the two is ignored as a duplicate. That makes 2 +
  // 1 = 3 pictures, at 0.5 each the 1.50 told below.
  await dropFiles(button(/点击或拖入图片/), [file('notes.png'), file('茶 壶#1.jpg')]);
  await noticed(page, '已忽略 1 张重复图片。');
  await page.getByText('预计消耗 1.50 积分').waitFor();

  await button('开始抠图（3 张）').click();
  await button('处理中…（1/3）').waitFor();
  await rows().getByText('下载中').waitFor();
  await openAddress(page, '/gallery');
  await preview().waitFor({ state: 'detached' });
  await openPage();
  // Any count will do here; what matters is that the page, built anew, still knows the run over
  // three pictures.
  await button(/^处理中…（\d\/3）$/).waitFor();
  await button('取消（已开始的会跑完）').waitFor();
  await session.cloud.control('DELETE /rules');
  // The rows stand in reverse order of choosing, the last one on top. The failed picture does not
  // stop the ones around it.
  await expect
    .poll(() => rows().allInnerTexts())
    .toEqual(
      [/茶 壶#1.jpg\s+完成/, /notes.png\s+失败\s+\S+/, /cup.webp\s+完成/].map((row) => expect.stringMatching(row)),
    );
  // Two of the three succeeded, so the failed one must leave nothing in the gallery.
  const filed = await page.evaluate(() => api.gallery.invoke('listItemsPaged', '__sys_matting__', '', 1, 10));
  expect(filed.total).toBe(2);
});

test('source and result lie on each other; the divider moves, and only a click beside it opens the lightbox', async () => {
  const [source, result] = [preview().getByRole('img').first(), preview().getByRole('img').last()];
  const areAlike = async () => isDeepStrictEqual(await source.boundingBox(), await result.boundingBox());
  await expect.poll(areAlike).toBe(true);

  const handle = page.getByRole('slider', { name: '按住拖动对比' });
  await handle.hover();
  await page.mouse.down();
  // This is almost at the window's left edge, so the divider ends at its lowest value, 0. The
  // release after a drag must not count as a click, hence no dialog below.
  await page.mouse.move(5, 300);
  await page.mouse.up();
  expect(await handle.getAttribute('aria-valuenow')).toBe('0');
  expect(await page.getByRole('dialog').count()).toBe(0);

  await button('点击查看大图').click();
  await button('查看参考图 1').waitFor();
  await page.keyboard.press('Escape');
  // The next test goes on with this page, and an open lightbox would lie over its buttons.
  await page.getByRole('dialog').waitFor({ state: 'detached' });
});

test('a result is copied and handed to the slicing tool; without credit it is not made again', async () => {
  await button('复制图片').click();
  // Reading the clipboard can reject; an empty list then lets the poll try again instead of ending
  // the test.
  const copied = () => page.evaluate(async () => (await navigator.clipboard.read())[0]?.types).catch(() => []);
  await expect.poll(copied).toContain('image/png');
  await button('去切图').click();
  await page
    .getByText(/300\s*×\s*200/)
    .first()
    .waitFor();

  // A price beyond the account's credit: 重做 then leads to an offer that is put off, the picture
  // stays chosen, and the queue keeps its three rows.
  await session.cloud.control('PATCH /data', { matting: { enabled: true, credit_per_call: 1_000_000 } });
  await openPage();
  await page.getByText('按 1000000.0000 积分').waitFor();
  await button('重做').click();
  await button('稍后再说').click();
  await button('开始抠图（1 张）').waitFor();
  expect(await rows().count()).toBe(3);
});

// The vendor cannot be reached from a test: a WebP file, which only its client refuses, shows where a picture went.
test('an own account is added, tested, used in place of the cloud, and deleted', async () => {
  const refusal = '不支持的格式 .webp';
  const card = page.getByRole('list', { name: '抠图接口' }).getByRole('listitem');
  await openAddress(page, '/models?tab=matting');
  await button('添加接口').click();
  await button('保存').click(); // the browser's own check is told below the first empty field
  await page.getByRole('dialog').getByRole('alert').waitFor();
  // A single space satisfies the browser's check for an empty field, so the application's own
  // check has to refuse it.
  await page.getByLabel('名称').and(page.locator('[aria-invalid]:focus')).fill(' ');
  await page.getByLabel('AccessKey ID').fill('LTAI56789');
  await page.getByLabel('AccessKey Secret').fill('hush');
  await button('保存').click();
  await page.getByText('名称不能为空').waitFor();
  await page.getByRole('tab', { name: '通用模型' }).click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByRole('tab', { name: '抠图接口' }).click();
  // Nothing opens the dialog again: it comes back with its tab and still holds both key fields, so
  // only the name is filled in.
  await page.getByLabel('名称').fill('主账号');
  await button('保存').click();

  await button('编辑').click();
  await page.getByLabel('设为默认接口').check();
  await button('保存').click();
  await card.getByText('默认').waitFor();
  // The first and last four characters stay readable; the one between them becomes four stars.
  expect(await card.innerText()).toContain('LTAI****6789');

  await button('测试').click();
  await button('选择图片').waitFor();
  await chooseFiles(page, [file('cup.webp')]);
  await page.getByRole('dialog').getByText(refusal).waitFor();
  await card.getByText(refusal).waitFor();

  await openPage();
  await chooseFiles(page, [file('cup.webp')]);
  await button('开始抠图（1 张）').click();
  // The cloud finished this same file in the first test, so the refusal shows that the default
  // account was used instead.
  await preview().getByText(refusal).waitFor();

  await openAddress(page, '/models?tab=matting');
  await button('删除').click();
  await page.getByText('确认删除「主账号」？').waitFor();
  // The confirmation has a button of the same name, which comes after the one on the card.
  await button('删除').last().click();
  await page.getByText('尚未配置任何抠图接口。').waitFor();
});

test('a cut-out that its lost login had failed shows as soon as it comes', async () => {
  const { cloud } = session;
  await cloud.control('PATCH /data', { matting: { enabled: true, credit_per_call: 0 } });
  // An hour keeps the task pending until the test completes it by hand.
  await cloud.control('PATCH /timing', { matting_ms: 3_600_000 });
  await openPage();
  await page.getByText('按 0.0000 积分').waitFor(); // before, nobody could pay for it
  await button('清空').click();
  await chooseFiles(page, [file('茶 壶#1.jpg')]);
  await button('开始抠图（1 张）').click();
  const asked = async () => (await cloud.control('GET /requests?path=/api/gateway/matting/status/*')).requests.at(-1);
  const before = await asked();
  const { path } = await waitFor(async () => {
    // A new entry number marks a request made after the start. With no earlier entry, the first
    // one counts; false makes waitFor ask again.
    const latest = await asked();
    return latest?.n !== before?.n && latest;
  }, 'the first look at the task');

  await cloud.control('POST /tokens', { expire: true, refresh: 'refuse' });
  await page.waitForURL(/login/);
  const latestTask = () => page.evaluate(() => api.matting.invoke('listTasks', 1));
  await expect.poll(latestTask).toMatchObject([{ status: 'failed' }]); // an earlier sign-in would save it
  await cloud.control('POST /tokens', { refresh: 'ok' });
  await signInByForm(page);
  await openPage();
  await rows().getByText('失败').waitFor();
  // The last part of the status path is the task's id. Nothing is clicked afterwards: the failed
  // row has to turn to 完成 by itself.
  await cloud.control(`POST /tasks/${path.split('/').at(-1)}`, { status: 'completed' });
  await rows().getByText('完成').waitFor();
  await preview().getByRole('img').nth(1).waitFor();
});
