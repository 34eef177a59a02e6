import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, expect, test } from 'vitest';
import { type Application, newUserData, root, startApplication } from '../application';

const userData = newUserData({ isFirstLaunch: true });
const folder = join(userData, '..', 'chosen');
const firstDir = join(folder, 'trellisk');
const secondDir = join(userData, '..', 'later');
let application: Application;
afterAll(async () => {
  await startApplication({ userData, args: ['--quit'] }).ended;
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

async function restartWith(act: (page: Page) => Promise<unknown>): Promise<Page> {
  const before = await application.page();
  const ended = new Promise((resolve) => before.context().browser()?.on('disconnected', resolve));
  await act(before).catch((error) => {
    if (!before.isClosed()) throw error; // otherwise the window had gone before it could answer
  });
  await ended;
  return application.page();
}
const dataDir = (page: Page) => page.evaluate(() => api.dataDir.get());

test('a newcomer picks the data directory, and the application restarts into it without asking about old data', async () => {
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

test('after a later change the data come over, and the old directory goes when asked', async () => {
  const page = await restartWith((before) =>
    before.evaluate(async (dir) => {
      await api.bot.invoke('create', { name: '我的助手' });
      await api.dataDir.set(dir);
      void api.app.relaunch();
    }, secondDir),
  );
  expect(await page.evaluate(() => api.bot.invoke('list'))).toEqual([]);
  await page.getByRole('button', { name: '迁移数据' }).click();
  await page.getByText('数据迁移完成').waitFor();
  await page.getByLabel('同时删除旧目录中的数据').check();

  const after = await restartWith(() => page.getByRole('button', { name: '立即重启' }).click());
  expect(await dataDir(after)).toBe(secondDir);
  expect((await after.evaluate(() => api.bot.invoke('list'))).map(({ name }) => name)).toEqual(['我的助手']);
  expect(existsSync(firstDir)).toBe(false);
});
