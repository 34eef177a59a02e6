/*
 * Starts the application twice on one user data folder. The first run creates an assistant and
 * names another data directory; the second finds the move pending, carries it out and must list
 * the same assistant. The first has to be stopped before the second starts, as the change takes
 * effect only with a relaunch. Both are kept in a shared list, so they are stopped even if the
 * test breaks off.
 */
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, expect, test } from 'vitest';
import { type Application, newUserData, startApplication } from './application.js';

const userData = newUserData();
const chosen = join(userData, '..', 'chosen');
const started: Application[] = [];
afterAll(async () => {
  await Promise.all(started.map((application) => application.stop()));
  // Removes the parent folder, since the chosen directory lies beside the user data and not inside
  // it.
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

function start(): Application {
  const application = startApplication({ userData });
  started.push(application);
  return application;
}

test('after a change of directory the user finds the same agents', async () => {
  const before = start();
  const firstPage = await before.page();
  const answers = await firstPage.evaluate(async (dir) => {
    const bot = await api.bot.invoke('create', { name: '我的助手' });
    const conversation = await api.chat.invoke('createConversation', bot.id);
    return [await api.dataDir.set(dir), conversation.title];
  }, chosen);
  expect(answers).toEqual([{ ok: true, needsRelaunch: true }, 'New Chat']);
  await before.stop();

  const after = start();
  const page = await after.page();
  const found = await page.evaluate(async () => {
    const check = await api.migration.check();
    const progress: string[] = [];
    // Listens before the move starts, or its only report could be missed.
    api.migration.onProgress(({ current, total, fileName }) => progress.push(`${current}/${total} ${fileName}`));
    const moved = await api.migration.start({ conflictStrategy: 'keep-existing' });
    const bots = (await api.bot.invoke('list')).map(({ name }) => name);
    return { check, progress, moved, bots, deleted: await api.migration.deleteOld() };
  });
  expect(found).toMatchObject({
    check: { needed: true, oldDir: userData, newDir: chosen, conflictCount: 0 },
    progress: ['1/1 trellisk.db'],
    moved: { success: true, copied: 1 },
    bots: ['我的助手'],
    deleted: { success: true },
  });
  // Nothing but this file may remain in the old folder once the move is cleaned up.
  expect(readdirSync(userData)).toEqual(['data-path.json']);
});
