import { randomBytes } from 'node:crypto';
import { appendFileSync, existsSync, readdirSync, readFileSync, rmSync, symlinkSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openPromise } from 'yauzl';
import { newFolder, readFiles, startInstallation, writeFiles } from './testing';

type Step = 'hashFiles' | 'writeZip';
const disk = vi.hoisted(() => ({ closed: '', isOneDrive: false, before: (_step: Step): unknown => undefined }));
vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs/promises')>();
  async function readdir(path: string, options: { withFileTypes: true }) {
    if (path === disk.closed) throw new Error('EACCES: permission denied');
    const listed = await fs.readdir(path, options);
    const asLink = { isFile: () => false, isDirectory: () => false, isSymbolicLink: () => true };
    return disk.isOneDrive ? listed.map(({ name }) => ({ name, ...asLink })) : listed;
  }
  return { ...fs, readdir };
});
vi.mock('./threads', async (importOriginal) => {
  const threads = await importOriginal<typeof import('./threads')>();
  const inThreads: typeof threads.inThreads = (name, work) => {
    disk.before(name as Step);
    return threads.inThreads(name, work);
  };
  return { ...threads, inThreads };
});
beforeEach(() => {
  disk.isOneDrive = false;
  disk.before = () => {};
});

const BUSY = '已有备份或恢复任务正在进行，请先取消或等待完成';
const hoursAgo = (hours: number) => new Date(Date.now() - hours * 3_600_000);

test('a full archive holds the manifest first, then the data without what is made anew or belongs to the installation', async () => {
  const { backup, window, dataDir, backupDir, events } = await startInstallation();
  const otherDisk = newFolder();
  writeFiles(otherDisk, { '猫.png': 'cat' });
  const leftOut = [
    'device-id.txt',
    'data-path.json',
    'tmp/a',
    '.thumb-cache/a',
    'node_modules/a',
    'trellisk-damaged-1.db',
    '..\\notes.md',
  ];
  const deeper = ['skills/x.DB-WAL', 'skills/a.md.0123abcd.tmp'];
  writeFiles(dataDir, Object.fromEntries([...leftOut, ...deeper, 'skills/tmp/说明.md'].map((path) => [path, 'x'])));
  symlinkSync(otherDisk, join(dataDir, 'images'));
  symlinkSync(otherDisk, join(dataDir, 'skills/link'));
  symlinkSync(dataDir, join(dataDir, 'self'));

  const record = await backup.full(window);
  expect(record).toMatchObject({ type: 'full', format: 'v1' });
  expect(record.fileName).toMatch(/^backup-full-\d{8}-\d{6}-\d{3}\.zip$/);
  const names: string[] = [];
  for await (const entry of (await openPromise(join(backupDir, record.fileName))).eachEntry())
    names.push(entry.fileName);
  expect(names).toEqual(['manifest.json', 'data/images/猫.png', 'data/skills/tmp/说明.md', 'data/trellisk.db']);
  expect(events().map((event) => event.replace(/ \S+$/, ''))).toEqual([
    ...['snapshot 0/1', 'snapshot 1/1'],
    ...[0, 1, 2, 1, 2, 3].map((count) => `pack ${count}/3`),
  ]);
});

test('files and folders that Windows lists as links, since OneDrive keeps them, are packed like any other', async () => {
  const { backup, window, dataDir } = await startInstallation();
  writeFiles(dataDir, { 'images/2026/猫.png': 'cat' });
  disk.isOneDrive = true;
  const { fileName } = await backup.full(window);
  const { manifest } = await backup.verify(fileName);
  expect(manifest?.files.map(({ path }) => path)).toEqual(['data/images/2026/猫.png', 'data/trellisk.db']);
});

test('a folder that cannot be listed, or lies on a drive that is away, fails a full backup, which names it', async () => {
  const { backup, window, dataDir, names } = await startInstallation();
  writeFiles(dataDir, { 'skills/closed/a': '', 'skills/open': '' });
  disk.closed = join(dataDir, 'skills/closed');
  await expect(backup.full(window)).rejects.toThrow(`无法读取 ${disk.closed}，没有生成备份：EACCES`);
  disk.closed = '';

  symlinkSync(join(dataDir, 'nowhere'), join(dataDir, 'skills/link'));
  await backup.full(window);
  symlinkSync(join(dataDir, 'nowhere'), join(dataDir, 'videos'));
  await expect(backup.full(window)).rejects.toThrow(/videos，没有生成备份：.*磁盘可能没有连接/);
  expect(names()).toHaveLength(1);
});

test('a drive that goes away before its files are hashed fails the backup', async () => {
  const { backup, window, dataDir } = await startInstallation();
  const drive = newFolder();
  writeFiles(drive, { 'a.png': '' });
  symlinkSync(drive, join(dataDir, 'images'));
  disk.before = () => rmSync(drive, { recursive: true, force: true });
  await expect(backup.full(window)).rejects.toThrow('ENOENT');
});

test('between hashing and packing a small file may be written anew; a large one may grow, but not change', async () => {
  const { backup, window, dataDir, names, leftovers } = await startInstallation();
  const size = 2_000_000;
  writeFiles(dataDir, { 'a.log': randomBytes(size), 'notes.md': 'first' });
  disk.before = (step) => {
    if (step !== 'writeZip') return;
    appendFileSync(join(dataDir, 'a.log'), 'more');
    writeFiles(dataDir, { 'notes.md': 'second' });
  };
  const { fileName } = await backup.full(window);

  disk.before = (step) => step === 'writeZip' && writeFiles(dataDir, { 'a.log': randomBytes(size + 4) });
  await expect(backup.full(window)).rejects.toThrow('文件在备份期间被修改，请重试：a.log');
  expect([names(), leftovers()]).toEqual([[fileName], []]);
  disk.before = () => {};
  expect(await backup.restore(window, fileName)).toMatchObject({ success: true });
  expect(readFiles(dataDir)['notes.md']).toBe('second');
});

test('files that go before they are hashed or packed are left out, of the manifest too, and leave nothing', async () => {
  const { backup, window, dataDir, backupDir, events } = await startInstallation();
  const going = { hashFiles: ['c'], writeZip: ['a-large', 'a-small'] };
  writeFiles(dataDir, { 'a-large': randomBytes(2_000_000), 'a-small': 'a', b: 'b', c: 'c' });
  disk.before = (step) => {
    for (const name of going[step] ?? []) rmSync(join(dataDir, name));
  };
  const { fileName } = await backup.full(window);
  expect(events().at(-1)).toBe('pack 5/5 trellisk.db');
  expect((await backup.verify(fileName)).manifest?.files.map(({ path }) => path)).toEqual([
    'data/b',
    'data/trellisk.db',
  ]);
  const archive = readFileSync(join(backupDir, fileName), 'latin1');
  expect(archive.match(/manifest\.json|a-large/g)).toEqual(Array(2).fill('manifest.json')); // its header, and the directory
  disk.before = () => {};
  expect(await backup.restore(window, fileName)).toMatchObject({ success: true });
  expect(readFiles(dataDir)).toEqual({ b: 'b' });
});

test('a damaged database fails every backup, and no sound archive gives way; a restore still works', async () => {
  const sound = await startInstallation();
  sound.backup.setSettings('daily', 1);
  const { fileName } = await sound.backup.db(sound.window);
  const database = sound.getDatabase();
  const page = database.prepare("SELECT rootpage FROM sqlite_schema WHERE name = 'canvas_edges'").pluck().get();
  const start = (Number(page) - 1) * Number(database.pragma('page_size', { simple: true }));
  sound.closeDatabase();
  const bytes = readFileSync(sound.getDatabasePath()).fill(0xff, start, start + 100);
  writeFiles(sound.dataDir, { 'trellisk.db': bytes });

  const { backup, window, names, leftovers, startAgain, ...damaged } = await sound.startAgain();
  await expect(backup.db(window)).rejects.toThrow(/数据库已损坏.*（Tree/);
  await damaged.runStartupTasks();
  expect(await backup.autoBackupFailure()).toContain('数据库已损坏');
  expect([names(), leftovers()]).toEqual([[fileName], []]);
  expect(await backup.restore(window, fileName)).toMatchObject({ success: true });
  const restored = await startAgain();
  await restored.runStartupTasks();
  expect(await restored.backup.autoBackupFailure()).toBeUndefined();
});

test('a check that cannot run fails the backup, and calls nothing damaged', async () => {
  const application = '#main/core/installation/application';
  vi.doMock(application, async (original) => ({ ...(await original<object>()), workerFile: () => '/replaced.js' }));
  onTestFinished(() => void vi.doUnmock(application));
  const { backup, window } = await startInstallation();
  await expect(backup.db(window)).rejects.toThrow('无法检查数据库，没有生成备份：Cannot find module');
});

test('a backup whose database goes meanwhile fails', async () => {
  const { backup, window, backupDir, names } = await startInstallation();
  const staging = join(backupDir, '.staging');
  disk.before = () => {
    for (const name of readdirSync(staging)) rmSync(join(staging, name));
  };
  await expect(backup.db(window)).rejects.toThrow('ENOENT');
  expect(names()).toEqual([]);
});

test('one task at a time; a cancel ends it until the writing begins, and a move of the files even then', async () => {
  const { backup, window, names, leftovers, whileOthersWait } = await startInstallation();
  const terminate = vi.spyOn(Worker.prototype, 'terminate');
  const first = backup.db(window);
  await expect(backup.full(window)).rejects.toThrow(BUSY);
  await expect(backup.restore(window, 'a.zip')).rejects.toThrow(BUSY);
  expect(backup.cancel()).toBe(true);
  await expect(first).rejects.toThrow('操作已取消');
  expect([backup.cancel(), names(), leftovers()]).toEqual([false, [], []]);

  disk.before = (step) => step === 'hashFiles' && setImmediate(backup.cancel);
  await expect(backup.db(window)).rejects.toThrow('操作已取消');
  disk.before = (step) => step === 'writeZip' && backup.cancel();
  const { fileName } = await backup.db(window);

  let foundByMove: Promise<string[]> | undefined;
  disk.before = (step) => {
    if (step === 'writeZip') foundByMove = whileOthersWait(async () => leftovers());
  };
  await expect(backup.db(window)).rejects.toThrow('操作已取消');
  expect([await foundByMove, names()]).toEqual([[], [fileName]]);
  expect(terminate).not.toHaveBeenCalled(); // met at the wrong moment, a thread would take the application with it
});

test('pruning takes the oldest of one type, counts vanished archives, and never the new one or a foreign path', async () => {
  const { backup, window, backupDir, dataDir, names } = await startInstallation();
  const records = [
    { fileName: 'future.zip', type: 'auto', createdAt: '2999' },
    { fileName: 'undated.zip', type: 'auto', createdAt: 5 },
    { fileName: 'vanished.zip', type: 'auto', createdAt: '2020' },
    { fileName: '../notes.md', type: 'auto' },
    { fileName: 'full.zip', type: 'full' },
    null,
  ];
  const present = { 'future.zip': '', 'undated.zip': '', 'full.zip': '', '../notes.md': '' };
  writeFiles(backupDir, { ...present, 'backup-records.json': JSON.stringify(records) });
  backup.setSettings(undefined, 3);
  const first = await backup.db(window);
  expect(names()).toEqual([first.fileName, 'full.zip', 'future.zip']);

  backup.setSettings(undefined, 1);
  const second = await backup.db(window);
  await backup.delete('../notes.md');
  await backup.delete('full.zip');
  expect(readdirSync(backupDir)).toEqual(['.staging', second.fileName, 'backup-records.json']);
  expect(existsSync(join(dataDir, 'notes.md'))).toBe(true);
});

test('what a restore has saved takes no place, and goes with a backup that was made after it', async () => {
  const { backup, window, backupDir, names } = await startInstallation();
  const saved = (createdAt: string) => ({ fileName: `${createdAt}.zip`, type: 'auto', createdAt, isFormerStore: true });
  const made = (createdAt: string) => ({ fileName: `${createdAt}.zip`, type: 'auto', createdAt });
  const records = [saved('2020'), made('2021'), saved('2022'), made('2023'), saved('2024')];
  const files = Object.fromEntries(records.map(({ fileName }) => [fileName, '']));
  writeFiles(backupDir, { ...files, 'backup-records.json': JSON.stringify(records) });
  backup.setSettings(undefined, 2);
  const { fileName } = await backup.db(window);
  expect(names()).toEqual([fileName, '2024.zip', '2023.zip', '2022.zip']);
});

test.each(['{"a": 1}', '[{"fileName'])('the records file %s costs only the list', async (broken) => {
  const { backup, window, backupDir, names } = await startInstallation();
  const old = await backup.db(window);
  writeFiles(backupDir, { 'backup-records.json': broken });
  expect(names()).toEqual([]);
  const { fileName } = await backup.db(window);
  expect(names()).toEqual([fileName]);
  const aside = readdirSync(backupDir).find((name) => name.startsWith('backup-records.corrupt-')) ?? '';
  expect(readFileSync(join(backupDir, aside), 'utf8')).toBe(broken);
  expect(existsSync(join(backupDir, old.fileName))).toBe(true);
});

test('settings are read leniently and written strictly', async () => {
  const { backup, setSetting, getSetting } = await startInstallation();
  for (const [stored, maxCount] of Object.entries({ '': 5, 0: 5, abc: 5, '12abc': 12, 3.7: 3, 250: 100 })) {
    setSetting('backup_max_count', stored);
    setSetting('backup_auto_interval', stored);
    expect(backup.getSettings()).toEqual({ interval: 'off', maxCount });
  }
  expect(backup.setSettings('toString' as never).error).toBe('Invalid backup interval: toString');
  expect(backup.setSettings('daily', '5' as never)).toEqual({ success: false, error: 'Invalid maxCount: 5' });
  expect(backup.setSettings(undefined, 3.9)).toEqual({ success: true });
  expect([getSetting('backup_auto_interval'), getSetting('backup_max_count')]).toEqual(['daily', '3']);
});

test.each([
  { interval: 'off', last: '', isDue: false },
  { interval: 'daily', last: 'never', isDue: true },
  { interval: 'daily', last: hoursAgo(23).toISOString(), isDue: false },
  { interval: 'daily', last: hoursAgo(23.99).toISOString(), isDue: true },
  { interval: 'weekly', last: hoursAgo(167).toISOString(), isDue: false },
  { interval: 'weekly', last: hoursAgo(168).toISOString(), isDue: true },
  { interval: 'weekly', last: hoursAgo(-2).toISOString(), isDue: true },
] as const)('$interval after $last: two starts make one backup, $isDue', async ({ interval, last, isDue }) => {
  const { backup, setSetting, runStartupTasks, names } = await startInstallation();
  backup.setSettings(interval);
  setSetting('backup_last_auto', last);
  await runStartupTasks();
  await runStartupTasks();
  expect(names()).toHaveLength(isDue ? 1 : 0);
});

test('a backup that becomes due while another one is being made leaves it alone, and is made at the next look', async () => {
  const { backup, window, backUpWhenDue, names } = await startInstallation();
  backup.setSettings('daily');
  const byHand = backup.full(window);
  await backUpWhenDue();
  const { fileName } = await byHand;
  expect([backup.autoBackupFailure(), names()]).toEqual([undefined, [fileName]]);
  await backUpWhenDue();
  expect(names()).toHaveLength(2);
});

test('a start removes what was half-written, and what has lain aside for seven days', async () => {
  const { backupDir, runStartupTasks, leftovers } = await startInstallation();
  const ages = { '.restore-previous-old': 169, '.restore-staging-old': 169, '.restore-previous-new': 167 };
  writeFiles(backupDir, { '.staging/a.zip.partial': '' });
  for (const [name, hours] of Object.entries(ages)) {
    writeFiles(backupDir, { [`${name}/a`]: '' });
    utimesSync(join(backupDir, name), hoursAgo(hours), hoursAgo(hours));
  }
  await runStartupTasks();
  expect(leftovers()).toEqual(['.restore-previous-new', '.restore-previous-new/a']);
});
