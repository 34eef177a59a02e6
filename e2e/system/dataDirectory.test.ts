/*
 * Moves the application's data between directories through real restarts, and checks where they
 * end up. The tests share one user data folder and run in order: the first launch picks
 * `firstDir`, the next test moves on to `secondDir`, and the last returns to the default
 * directory. Each restart gives a new page, which takes the place of the old one.
 */
import { existsSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { type Application, afterRestart, newUserData, root, startApplication } from '../application';

const userData = newUserData({ isFirstLaunch: true });
const folder = join(userData, '..', 'chosen');
const firstDir = join(folder, 'trellisk');
const secondDir = join(userData, '..', 'later');
let application: Application;
afterAll(async () => {
  // The folder is removed only once this start has ended. Its parent goes, since `chosen` and
  // `later` lie beside the user data.
  await startApplication({ userData, args: ['--quit'] }).ended;
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

const restartWith = (act: (page: Page) => Promise<unknown>) => afterRestart({ application }, act);
const dataDir = (page: Page) => page.evaluate(() => api.dataDir.get());
const agents = async (page: Page) => (await page.evaluate(() => api.bot.invoke('list'))).map(({ name }) => name);

/** Makes an agent, and restarts into another directory. */
function leaveFor(dir: string, name: string): Promise<Page> {
  return restartWith((page) =>
    page.evaluate(
      async ([to, agent]) => {
        // Made before the directory changes, so the agent belongs to the data left behind and is
        // absent after the restart until they are migrated.
        await api.bot.invoke('create', { name: agent });
        await api.dataDir.set(to);
        // Not awaited, since the restart takes away the page that would get the answer.
        void api.app.relaunch();
      },
      [dir, name] as const,
    ),
  );
}

async function migrate(asking: Page) {
  await asking.getByRole('button', { name: '迁移数据' }).click();
  await asking.getByText('数据迁移完成').waitFor();
  await asking.getByLabel('同时删除旧目录中的数据').check();
}

test('a newcomer picks the data directory, and the application restarts into it without asking about old data', async () => {
  // The dialogs are answered in turn: `root` leads to a directory that is refused with an alert,
  // `folder` to one that is accepted. Both get `trellisk` appended.
  application = startApplication({ userData, dialogs: [root, folder] });
  const first = await application.page();
  const change = first.getByRole('button', { name: '更改' });
  const confirm = first.getByRole('button', { name: '确认并开始使用' });
  await change.click();
  await expect.poll(() => first.getByLabel('数据存储目录').inputValue()).toBe(join(root, 'trellisk'));
  await confirm.click();
  await first.getByRole('alert').waitFor();
  await change.click();
  await expect.poll(() => first.getByLabel('数据存储目录').inputValue()).toBe(firstDir);
  await confirm.click();

  const page = await restartWith(() => first.getByRole('button', { name: '立即重启' }).click());
  await page.getByRole('button', { name: '登录' }).waitFor();
  expect(await dataDir(page)).toBe(firstDir);
  expect(await page.getByRole('dialog').count()).toBe(0);
});

test('after a later change the data come over, and the old directory goes when asked, or is said to stay', async () => {
  const page = await leaveFor(secondDir, '我的助手');
  expect(await agents(page)).toEqual([]);
  await migrate(page);
  // Written after the migration and before the restart, so it has not come over, and the old
  // directory stays with this file named. After a second migration nothing is left behind and the
  // directory goes.
  writeFileSync(join(firstDir, '刚写好.md'), '');
  await page.getByRole('button', { name: '立即重启' }).click();
  await page.getByText('旧数据未能全部删除：旧目录中还有文件没有迁移，未删除：刚写好.md').waitFor();

  const again = await restartWith(() => page.getByRole('button', { name: '知道了' }).click());
  await migrate(again);
  const after = await restartWith(() => again.getByRole('button', { name: '立即重启' }).click());
  expect(await dataDir(after)).toBe(secondDir);
  expect(await agents(after)).toEqual(['我的助手']);
  expect(existsSync(firstDir)).toBe(false);
});

test('whoever then takes the default directory, which the first launch had left, finds everything there', async () => {
  const page = await leaveFor(userData, '新的助手');
  await migrate(page);
  const after = await restartWith(() => page.getByRole('button', { name: '立即重启' }).click());
  expect(await dataDir(after)).toBe(userData);
  // Both agents come from `secondDir`, where the second was made beside the first; sorting keeps
  // the order of the list out of the check.
  expect((await agents(after)).sort()).toEqual(['我的助手', '新的助手']);
  expect(existsSync(secondDir)).toBe(false);
});
