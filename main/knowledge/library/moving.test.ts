// What remains of the knowledge base on another computer, and after a change of the data directory.
import { readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { type Installation, newFolder, startInstallation, writeFiles } from '#main/backup/testing';

async function restoreElsewhere(there: Installation): Promise<Installation> {
  const { fileName } = await there.backup.full(there.window);
  const here = await startInstallation();
  // The backup file is all that is carried over from the first installation to the second.
  here.plant(fileName, readFileSync(join(there.backupDir, fileName)));
  expect(await here.backup.restore(here.window, fileName)).toMatchObject({ success: true });
  return here.startAgain();
}

async function changeDirectory(there: Installation): Promise<Installation> {
  (await import('#main/core/installation/dataDir')).setDataDir(newFolder());
  const here = await there.startAgain();
  const { migrateFiles } = await import('#main/core/migration/dataMigration');
  expect(await migrateFiles(() => {})).toMatchObject({ success: true });
  return here;
}

test.each([
  { move: restoreElsewhere, how: 'a restore on another computer' },
  { move: changeDirectory, how: 'a change of the data directory' },
])('after $how the documents in our folders are the same, and a folder elsewhere stays', async ({ move }) => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  const there = await startInstallation();
  const elsewhere = newFolder();
  // Folders of the same names, and even an identical SKILL.md, lie inside and outside the data
  // directory. Only the full path tells which of them has to move along.
  writeFiles(there.dataDir, { 'workspaces/c/报告/一.md': '一', 'skills/画图/SKILL.md': '画图', 'images/a.png': '' });
  writeFiles(elsewhere, { 'skills/画图/SKILL.md': '画图', 'images/说明.md': '说明' });
  utimesSync(join(elsewhere, 'skills/画图/SKILL.md'), 1, 1); // what was imported as a skill is a copy of it
  const inside = ['workspaces/c/报告', 'skills'];
  const outside = ['skills', 'images'].map((name) => join(elsewhere, name));

  const before = (await import('../operations')).knowledgeOperations;
  const { id } = before.createCategory({ name: '手册' });
  for (const folder of [...inside.map((name) => join(there.dataDir, name)), ...outside]) before.bindFolder(id, folder);
  expect(await before.sync(id)).toMatchObject({ added: 4 });
  const { markProcessed, markProcessing, noteFile } = await import('./documents');
  // Does what a run would leave behind: the file's time and size are noted, and the status passes
  // through "processing", because markProcessed leaves a pending document as it is.
  for (const document of before.list(id)) {
    noteFile(document.id, statSync(document.file_path));
    markProcessing(document.id);
    markProcessed(document.id, 'ready', 1);
  }
  for (const folder of [there.dataDir, elsewhere]) writeFiles(folder, { 'skills/写作/SKILL.md': '写作' });
  expect(await before.sync(id)).toMatchObject({ added: 2 }); // no run has looked at these yet

  await move(there);
  // With the old folders gone, a path that still pointed there would find no file.
  for (const name of ['workspaces', 'skills']) rmSync(join(there.dataDir, name), { recursive: true });
  const after = (await import('../operations')).knowledgeOperations;
  // Nothing added, removed or modified means that each file was recognised at its new place, the
  // four with a noted time and size as well as the two without.
  expect(await after.sync(id)).toEqual({ added: 0, removed: 0, modified: 0 });
  const { getDataDir } = await import('#main/core/installation/dataDir');
  // The two inner folders now begin with the new data directory, the two outer ones are unchanged,
  // and the order of binding is kept.
  expect(after.getCategory(id)?.watch_paths).toEqual([...inside.map((name) => join(getDataDir(), name)), ...outside]);
});
