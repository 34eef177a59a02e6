/*
 * Works through the settings page of a signed-in application and compares what it shows with the
 * stored settings, the database and the files on disk. The tests share one data directory and run
 * in order: the archive exported midway is the one the last test restores, and the values saved
 * before that export are the ones it expects back. The restore restarts the application and
 * replaces the shared page, so the helpers read that variable at each call.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import Database from 'better-sqlite3';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import type { SettingKey } from '#common/records/settings';
import { sendJson, startServer } from '#main/testing/httpServer';
import { afterRestart, newUserData, root, startApplication } from '../application';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { holdRequests } from '../requests';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

const userData = newUserData();
const exported = join(userData, '..', '导出.zip');
const picture = join(userData, 'images', '猫.png');
let signedIn: SignedIn;
let page: Page;

beforeAll(async () => {
  // The dialogs are answered in the order the tests open them: the project's folder as data
  // directory, the target of the export, a cancelled restore, and the same archive for the real
  // restore. A further dialog in between would shift all later answers.
  signedIn = await startSignedIn({ userData, dialogs: [root, exported, null, exported] });
  page = signedIn.page;
  await openAddress(page, '/settings');
});
afterAll(async () => {
  // A start with --quit ends the application that runs on this data directory, also the one that
  // came up after the restore. Only then is the folder deleted.
  await startApplication({ userData, args: ['--quit'] }).ended;
  await signedIn.stop();
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

const section = (name: string) => page.getByRole('region', { name });
const { button } = buttonsOf(() => page);
const setting = (key: SettingKey) => page.evaluate((name) => api.settings.invoke('get', name), key);

/**
 * Opens the database file beside the running application and closes it even if the callback
 * throws. The callback has to be synchronous, since a promise would go on after the database is
 * closed.
 */
function inStore<T>(use: (database: Database.Database) => T): T {
  const database = new Database(join(userData, 'trellisk.db'));
  try {
    return use(database);
  } finally {
    database.close();
  }
}

/**
 * The option is sought on the whole page and not inside the field, which supposes that no other
 * open list has an option of that name.
 */
async function choose(field: string, option: string) {
  await page.getByLabel(field).click();
  await page.getByRole('option', { name: option }).click();
}

/**
 * Returns only after the notice, so what follows can rely on the values being stored.
 */
async function saveIn(name: string) {
  await section(name).getByRole('button', { name: '保存' }).click();
  await noticed(page, '已保存');
}

async function backUp(kind: string) {
  await button('立即备份').click();
  await page.getByRole('menuitem', { name: kind }).click();
  await noticed(page, '备份完成');
}

test('an own embedding service is tested at the address shown, and a key that cannot be read outlasts saving', async () => {
  const foreignKey = `v1:${'0'.repeat(24)}:${'0'.repeat(32)}:00`;
  // Written past the application, straight into the table. The reload makes the page read the
  // settings again.
  inStore((store) => store.prepare("REPLACE INTO settings VALUES ('vector_api_key', ?)").run(foreignKey));
  await page.reload();
  // Only /api/v1/embeddings gets 200, so the result tells which address was really asked: the one
  // ending in /v2 fails with 404, and the one ending in /api/ works because /v1 is added. The two
  // numbers of the embedding give the dimension 2.
  const service = await startServer((request, response) =>
    sendJson(response, request.url === '/api/v1/embeddings' ? 200 : 404, { data: [{ embedding: [1, 2] }] }),
  );
  onTestFinished(service.stop);

  await page.getByLabel('API 基础地址').fill(`${service.url}/v2`);
  await button('连接测试').click();
  await noticed(page, '连接失败: 404');
  await page.getByLabel('API 基础地址').fill(`${service.url}/api/`);
  await page.getByText(`实际生效地址：${service.url}/api/v1（已自动补 /v1）`).waitFor();
  await button('连接测试').click();
  await noticed(page, '连接成功 (维度: 2)');

  await saveIn('向量服务');
  // The address is stored as it was typed; the added /v1 belongs to its use.
  expect(await setting('vector_api_base')).toBe(`${service.url}/api/`);
  // Looks at the stored value itself, which must be the same text as before. pluck makes get
  // return the bare column instead of a row object.
  const key = inStore((store) =>
    store.prepare("SELECT value FROM settings WHERE key = 'vector_api_key'").pluck().get(),
  );
  expect(key).toBe(foreignKey);
});

test('nothing can be changed before it shows what is stored', async () => {
  await page.evaluate(() => api.settings.invoke('set', 'temperature', '1.5'));
  // Reloading on another page makes sure that the settings page has loaded nothing before its
  // requests are held.
  await openAddress(page, '/user-center');
  await page.reload();
  // Stretches the moment between opening the page and the arrival of its data until release is
  // called.
  const release = await holdRequests(page, 'settings', 'backup');
  await openAddress(page, '/settings');
  await section('数据备份').waitFor();
  const fields = ['自定义配置', '默认温度', '自动备份'].map((name) => page.getByLabel(name, { exact: true }));
  // isVisible answers at once without waiting. That suffices because the section is already on the
  // page, so only the fields can be missing.
  expect(await Promise.all(fields.map((field) => field.isVisible()))).toEqual([false, false, false]);
  await release();
  for (const field of fields) await field.waitFor();
  expect([await fields[0]?.isChecked(), await fields[1]?.inputValue()]).toEqual([true, '1.5']);
});

test('a list closes also where the system wants no animations', async () => {
  await page.emulateMedia({ reducedMotion: 'reduce' });
  onTestFinished(() => page.emulateMedia({ reducedMotion: null }));
  await page.reload(); // only a page's first list stayed open
  await choose('点击关闭按钮时', '关闭窗口');
  await page.getByRole('listbox').waitFor({ state: 'detached' });
});

test('a change of the source says what it costs, and the rights overrule it without losing what was typed', async () => {
  // One chunk with the source local is what the warning counts. Foreign keys are off because no
  // knowledge base with the id k exists.
  inStore((store) =>
    store.exec(`PRAGMA foreign_keys = OFF;
      INSERT INTO vector_chunks (id, knowledge_base_id, chunk_index, content, embedding, embedding_dim, embedding_source)
      VALUES ('1', 'k', 0, 'text', x'00000000', 1, 'local')`),
  );
  // The clock has to be in place before the reload, so that it governs the timers the page sets
  // while loading.
  await page.clock.install();
  await page.reload();
  await page.getByLabel('嵌入模型').fill('未完成');
  await page.getByText('云端模型', { exact: true }).click();
  await page.getByText('当前已有 1 个分块使用「').waitFor();
  await button('取消').click();
  expect(await page.getByRole('radio', { name: '自定义配置' }).isChecked()).toBe(true);
  // Null means that no source was ever written: custom is what the page shows by default, and
  // cancelling has stored nothing.
  expect(await setting('vector_source')).toBeNull();

  // Changes the right in the cloud, moves the page's clock on until it is fetched, and waits for
  // the hint of the cloud's configuration to come or go.
  async function allowCustom(isAllowed: boolean) {
    await signedIn.cloud.control('PATCH /account', { rights: { allow_custom_embedding: isAllowed } });
    await page.clock.fastForward(61_000); // the rights come with the balances
    await page.getByText('由云端统一配置').waitFor({ state: isAllowed ? 'detached' : 'visible' });
  }
  await allowCustom(false);
  await page.getByLabel('云端向量模型').waitFor();
  expect(await setting('vector_source')).toBe('cloud');
  // Taking the right away stored cloud without a question. Giving it back does not restore the old
  // source; the user has to choose and confirm it, and finds the typed model name still there.
  await allowCustom(true);
  await page.getByText('自定义配置', { exact: true }).click();
  await button('确认切换').click();
  expect(await page.getByLabel('嵌入模型').inputValue()).toBe('未完成');
  expect(await setting('vector_source')).toBe('local');
});

test('a directory is refused with its reason, the theme acts at once, the sources look for no update, and the change log closes from outside', async () => {
  await button('更改').click();
  await section('数据目录').getByRole('alert').getByText('应用安装目录内').waitFor();
  await button('检查更新').click();
  await noticed(page, '从源码启动的程序不检查更新');
  await button('更新日志').click();
  await page.getByRole('dialog', { name: '更新日志' }).getByText('当前', { exact: true }).waitFor();
  // The link lies outside the dialog and leads to the page that is already open, so it is the
  // click that closes the dialog and not a change of page.
  await page.getByRole('navigation', { name: '账号与设置' }).getByText('设置').click();
  await page.getByRole('dialog').waitFor({ state: 'detached' });
  await page.getByText('深色', { exact: true }).click();
  await page.locator('html.dark').waitFor();
});

test('an archive is made and exported; a damaged one cannot be confirmed, and deleting it empties the list', async () => {
  // Temperature and close behaviour are saved before the backup and so belong to the archive. The
  // last test expects both back.
  await page.getByLabel('默认温度').fill('1.2');
  await choose('点击关闭按钮时', '最小化窗口');
  await saveIn('常规');
  await choose('自动备份', '每日');
  mkdirSync(join(picture, '..'), { recursive: true });
  writeFileSync(picture, 'then');
  await backUp('完整备份');
  // Once the menu is gone the focus must return to the button that opened it. It is polled, as
  // this may take a moment.
  await expect.poll(() => page.locator(':focus').innerText()).toBe('立即备份');
  await button('导出').click();
  await noticed(page, '已导出');

  const [record] = await page.evaluate(() => api.backup.invoke('list'));
  // Only the file in the backups folder is damaged. The exported copy lies outside the data
  // directory and stays whole for the last test.
  writeFileSync(join(userData, 'backups', record?.fileName ?? ''), 'damaged');
  await button('恢复').click();
  await page.getByText('备份不可恢复').waitFor();
  expect(await button('确认恢复').isDisabled()).toBe(true);
  await page.keyboard.press('Escape');
  await button('删除').click();
  await page.getByText('暂无备份记录').waitFor();
});

test('a backup outlasts the page: it is found running, and its failure is told wherever the user is', async () => {
  // A sparse file with a length of 2 to the power of 40 bytes, one tebibyte, keeps the backup busy
  // until it is cancelled.
  const endless = join(userData, 'endless');
  writeFileSync(endless, '');
  truncateSync(endless, 2 ** 40); // takes no room
  onTestFinished(() => rmSync(endless));
  async function leave() {
    await openAddress(page, '/user-center');
    // Waits until the section is gone, so that opening the settings again has to find the running
    // backup afresh.
    await section('数据备份').waitFor({ state: 'detached' });
  }
  await button('立即备份').click();
  await page.getByRole('menuitem', { name: '完整备份' }).click();
  await leave();
  await openAddress(page, '/settings');
  await section('数据备份').getByRole('button', { name: '取消' }).waitFor();
  await leave();
  // Cancelled through the API because the page with the button has been left. The notice must
  // therefore appear on another page.
  await page.evaluate(() => api.backup.invoke('cancel'));
  await noticed(page, '备份失败: 操作已取消');
  await openAddress(page, '/settings');
});

test('after a restore from a file the application comes back signed in and as it was, with no backup due', async () => {
  // Makes three changes after the export that the restore must undo: the temperature goes from 2
  // back to 1.2, the picture from "now" back to "then", and later.txt disappears.
  await page.evaluate(() => api.settings.invoke('set', 'temperature', '2'));
  writeFileSync(picture, 'now');
  writeFileSync(join(userData, 'later.txt'), '');
  await button('从文件恢复...').click(); // this dialog is cancelled
  // The old page ends with the restart, so the variable takes the page that comes up afterwards.
  page = await afterRestart(signedIn, () => button('从文件恢复...').click());
  await page.getByRole('navigation', { name: '账号与设置' }).getByText('设置').click();
  await expect.poll(() => page.getByLabel('默认温度').inputValue()).toBe('1.2');
  expect(await page.getByLabel('点击关闭按钮时').textContent()).toContain('最小化窗口');
  expect([readFileSync(picture, 'utf8'), existsSync(join(userData, 'later.txt'))]).toEqual(['then', false]);
  const list = await page.evaluate(() => api.backup.invoke('list'));
  expect([await setting('backup_last_auto'), list.map(({ type }) => type)]).toEqual([
    expect.any(String),
    ['auto', 'full'],
  ]);
});
