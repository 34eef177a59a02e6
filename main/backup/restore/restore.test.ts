import { randomBytes } from 'node:crypto';
import { chmodSync, cpSync, readdirSync, readFileSync, rmSync, statSync, utimesSync } from 'node:fs';
import { join } from 'node:path';
import { deflateSync } from 'node:zlib';
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest';
import { applicationVersion } from '#main/core/installation/application';
import {
  type Files,
  type Installation,
  manifestFor,
  newFolder,
  readFiles,
  startInstallation,
  writeFiles,
  zipOf,
} from '../testing';
import { checkCompat } from './verify';

const disk = vi.hoisted(() => ({ beforeRename: (_from: string, _to: string) => {} }));
vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  function renameSync(from: string, to: string) {
    disk.beforeRename(from, to);
    fs.renameSync(from, to);
  }
  return { ...fs, renameSync };
});
beforeEach(() => {
  disk.beforeRename = () => {};
});

const THEN = { 'images/猫.png': 'then', 'gone/a.txt': 'then' };
const NOW = { 'images/猫.png': 'now', 'videos/b.mp4': 'now' };

/** An installation that has gone on since its backup. */
async function afterBackup(operation: 'db' | 'full' = 'full') {
  const here = await startInstallation();
  writeFiles(here.dataDir, THEN);
  here.setSetting('temperature', 'then');
  const { fileName } = await here.backup[operation](here.window);
  rmSync(join(here.dataDir, 'gone'), { recursive: true });
  writeFiles(here.dataDir, NOW);
  here.setSetting('temperature', 'now');
  here.window.pushed.length = 0;
  return { ...here, fileName };
}

const stateOf = (here: Installation) => [here.getSetting('temperature'), readFiles(here.dataDir)];

async function expectAsBefore(here: Installation) {
  expect(await here.passGate(() => stateOf(here))).toEqual(['now', NOW]);
  expect(here.leftovers()).toEqual([]);
}

test('a full archive brings everything back and lays the rest aside; then nothing writes until the restart', async () => {
  const here = await afterBackup();
  const damaged = { 'trellisk-damaged-1.db': '', 'trellisk-damaged-1.db-wal': 'newest work' };
  writeFiles(here.dataDir, damaged);
  expect(await here.backup.restore(here.window, here.fileName)).toEqual({ success: true, needsRelaunch: true });
  const late = vi.fn();
  void here.passGate(late);
  void here.writeBehindGate(late);
  await expect.poll(() => here.restart).toHaveBeenCalledOnce();
  expect(late).not.toHaveBeenCalled();

  const previous = readdirSync(here.backupDir).filter((name) => name.startsWith('.restore-'));
  expect(previous.map((name) => readFiles(join(here.backupDir, name)))).toEqual([NOW]);
  expect(stateOf(await here.startAgain())).toEqual(['then', { ...THEN, ...damaged }]);
});

test('a database archive changes the database alone, and its restore prunes nothing', async () => {
  const here = await afterBackup('db');
  const older = 'older.zip';
  const records = [{ fileName: older, type: 'auto', createdAt: '2020' }, ...here.backup.list()];
  writeFiles(here.backupDir, { [older]: '', 'backup-records.json': JSON.stringify(records) });
  here.backup.setSettings(undefined, 1);
  await here.backup.restore(here.window, here.fileName);
  expect(here.events()).toEqual([
    ...[0, 1, 0, 1].map((count) => `snapshot ${count}/1 trellisk.db`),
    'extract 1/1 trellisk.db',
    'apply 1/1 归档当前数据：trellisk.db',
    'apply 1/1 应用新数据：trellisk.db',
  ]);
  expect(here.names()).toEqual([expect.stringMatching(/^backup-db-/), here.fileName, older]);
  expect(stateOf(await here.startAgain())).toEqual(['then', NOW]);
});

test('the former data come back with the files that the restore had laid aside, and replace none', async () => {
  const here = await afterBackup();
  await here.backup.restore(here.window, here.fileName);
  const restored = await here.startAgain();
  const [former = ''] = restored.names();
  expect(await restored.backup.restore(restored.window, former)).toMatchObject({ success: true });
  expect(stateOf(await restored.startAgain())).toEqual(['now', { ...NOW, ...THEN }]);
});

test('the start after a restore deletes no archive: neither a due backup nor a smaller number takes one away', async () => {
  const here = await startInstallation();
  here.backup.setSettings('daily', 1);
  const { fileName } = await here.backup.db(here.window);
  here.backup.setSettings('daily', 3);
  const later = await here.backup.db(here.window);
  await here.backup.restore(here.window, fileName);

  const { backup, names, runStartupTasks } = await here.startAgain();
  await runStartupTasks();
  expect(names()).toEqual([expect.stringMatching(/^backup-db-/), later.fileName, fileName]);
  expect(backup.getSettings()).toEqual({ interval: 'daily', maxCount: 3 });
});

test('on another computer files keep name, date and permission, pictures are found, and keys are empty', async () => {
  const there = await startInstallation();
  const files = { 'images/a.png': 'a', 'w/run.sh': 'x'.repeat(3e6), 'w/a\\b ': '', '..notes': 'n' };
  writeFiles(there.dataDir, files);
  chmodSync(join(there.dataDir, 'w/run.sh'), 0o755);
  utimesSync(join(there.dataDir, 'w/run.sh'), 1_600_000_001, 1_600_000_001);
  there.setSetting('vector_api_key', 'secret');
  there
    .getDatabase()
    .prepare("INSERT INTO matting_tasks (id, result_path) VALUES ('1', ?)")
    .run('D:\\t\\images\\a.png');
  const exportedPath = join(newFolder(), '我的.ZIP');
  there.pick(exportedPath);
  const { fileName } = await there.backup.full(there.window);
  expect(await there.backup.exportTo(there.window, fileName)).toEqual({ success: true, exportedPath });

  const here = await startInstallation();
  writeFiles(here.dataDir, { 'device-id.txt': 'here' });
  here.pick(exportedPath);
  expect(await here.backup.restoreFromExternal(here.window)).toMatchObject({ success: true });
  const after = await here.startAgain();
  expect(after.names()[1]).toMatch(/^imported-我的-\d/);
  expect(readFiles(after.dataDir)).toEqual({ ...files, 'device-id.txt': 'here' });
  const { mode, mtimeMs } = statSync(join(after.dataDir, 'w/run.sh'));
  expect([mode & 0o100, mtimeMs]).toEqual([0o100, 1_600_000_001_000]);
  expect(after.getSetting('vector_api_key')).toBe('');
  const picture = after.getDatabase().prepare('SELECT result_path FROM matting_tasks').pluck().get();
  expect(picture).toBe(join(after.dataDir, 'images/a.png'));
});

async function oldDatabase(): Promise<Buffer> {
  const old = await startInstallation();
  old.setSetting('temperature', 'then');
  old.closeDatabase();
  return readFileSync(old.getDatabasePath());
}

test('no archive reaches the backups or the installation, under any spelling, or brings what it does not declare', async () => {
  const foreign = { 'data/Backups/a': '', 'data/DEVICE-ID.txt': '', 'data/./data-path.json': '' };
  const declared = { ...foreign, 'data/a': 'a', 'data/trellisk.db': await oldDatabase() };
  const here = await afterBackup();
  here.plant('a.zip', await zipOf({ ...declared, 'data/extra': '' }, manifestFor(declared, { type: 7 })));
  expect(await here.backup.restore(here.window, 'a.zip')).toMatchObject({ success: true });
  expect(readFiles(here.dataDir)).toEqual({ ...NOW, a: 'a' });
});

test.each([
  {
    platform: 'win32',
    given: ['为什么?.md', 'Readme.md', 'README.md', 'a/b', 'A/b', 'con.txt', 'a.b. ', '甲\tb'],
    kept: ['为什么？.md', 'Readme.md', 'README (2).md', 'a/b', 'A (2)/b', '_con.txt', 'a.b. _', '甲_b'],
  },
  {
    platform: 'linux',
    given: [1, 2].map((number) => `${'长'.repeat(90)}${number}.md`),
    kept: ['', ' (2)'].map((number) => `${'长'.repeat(50)}${number}.md`),
  },
])('files whose names $platform does not take are kept under others', async ({ platform, given, kept }) => {
  const contents = given.map((name) => [`data/${name}`, name]);
  const archive = await zipOf({ ...Object.fromEntries(contents), 'data/trellisk.db': await oldDatabase() });
  const here = await startInstallation();
  here.plant('a.zip', archive);
  const asFolder: Files = platform === 'win32' ? { BACKUPS: '' } : {}; // where such a disk finds "backups"
  writeFiles(here.dataDir, asFolder);
  vi.spyOn(process, 'platform', 'get').mockReturnValue(platform as NodeJS.Platform);
  onTestFinished(() => void vi.restoreAllMocks());
  expect(await here.backup.restore(here.window, 'a.zip')).toMatchObject({ success: true });
  const restored = Object.fromEntries(kept.map((name, index) => [name, given[index]]));
  expect(readFiles(here.dataDir)).toEqual({ ...asFolder, ...restored });
});

describe('a bad archive is refused and changes nothing', () => {
  const good = { 'data/a': 'a' };
  const two = { ...good, 'data/b': 'a' };
  const doubled = async () =>
    Buffer.from(
      (await zipOf({ ...good, 'data/Z': 'a' }, manifestFor(two))).toString('latin1').replaceAll('data/Z', 'data/a'),
      'latin1',
    );
  const LENGTH = 0x12345; // more than is inflated in one piece
  /** Its headers say 1 in place of LENGTH. */
  async function understated(content: Buffer) {
    const archive = (await zipOf({ 'data/a': content }, undefined, 9)).toString('latin1');
    return Buffer.from(archive.replaceAll('\x45\x23\x01\0', '\x01\0\0\0'), 'latin1');
  }
  const unsafe = ['a', 'data/../a', 'data/a\\..\\..\\b', 'data//etc/a', 'data/C:\\a', 'data/\\\\host\\a'];

  test.each([
    { error: 'End of central directory', make: async () => (await zipOf(good)).subarray(0, 200) },
    { error: 'manifest 大得不合理', make: () => zipOf(good, manifestFor(good) + ' '.repeat(1 << 20), 9) },
    { error: 'larger than 65536 bytes', make: () => understated(Buffer.alloc(LENGTH)) },
    { error: '无法读取 data/a', make: () => understated(randomBytes(LENGTH)) },
    { error: '备份文件中没有 manifest.json', make: () => zipOf(good, null) },
    { error: 'manifest 格式不合法', make: () => zipOf(good, manifestFor(good, { formatVersion: '1' })) },
    { error: '备份来自更新版本 v99.0.0', make: () => zipOf(good, manifestFor(good, { appVersion: '99.0.0' })) },
    { error: '校验失败: data/a\n期望 ca97', make: () => zipOf({ 'data/a': 'altered' }, manifestFor(good)) },
    { error: '声明 2 个文件，实际解压 1 个', make: doubled },
    { error: 'zip 路径解析后越界: data/.', make: () => zipOf({ 'data/.': '' }) },
    ...unsafe.map((name) => ({ error: `非法 zip 路径: ${name}`, make: () => zipOf({ [name]: '' }) })),
    { error: '备份文件中没有数据库', make: () => zipOf(good) },
    { error: '备份文件中没有数据库', make: () => zipOf({ ...good, 'data/trellisk.db': '' }) },
    { error: 'file is not a database', make: () => zipOf({ ...good, 'data/trellisk.db': 'text'.repeat(99) }) },
  ])('$error', async ({ error, make }) => {
    const here = await afterBackup('db');
    here.plant('a.zip', await make());
    expect(await here.backup.restore(here.window, 'a.zip')).toEqual({
      success: false,
      error: expect.stringContaining(error),
    });
    await expectAsBefore(here);
  });

  test('also when its deflated bytes are damaged', async () => {
    const here = await afterBackup('db');
    here.plant('a.zip', readFileSync(join(here.backupDir, here.fileName)).fill(0xff, 900, 3000));
    expect(await here.backup.restore(here.window, 'a.zip')).toMatchObject({ success: false });
    await expectAsBefore(here);
  });
});

test('a cancel lets the snapshot finish and stops the extraction', async () => {
  const here = await afterBackup();
  here.onProgress(here.backup.cancel);
  expect(await here.backup.restore(here.window, here.fileName)).toEqual({ success: false, error: '恢复已取消' });
  expect(here.names()).toHaveLength(2);
  await expectAsBefore(here);
});

test.each([
  { why: 'moving aside', fails: /previous-.*videos$/ },
  { why: 'moving in', fails: /staging-.*trellisk\.db$/ },
])('a rename that fails while $why takes all moves back', async ({ fails }) => {
  const here = await afterBackup();
  disk.beforeRename = (from, to) => {
    if (fails.test(from) || fails.test(to)) throw new Error('EBUSY');
  };
  expect(await here.backup.restore(here.window, here.fileName)).toEqual({ success: false, error: 'EBUSY' });
  await expectAsBefore(here);
});

/** As it is when `backups` is a link to another drive */
function refuseAcrossDrives(from: string, to: string) {
  const [isThere, willBeThere] = [from, to].map((path) => path.includes('/backups/'));
  if (isThere !== willBeThere) throw Object.assign(new Error('EXDEV'), { code: 'EXDEV' });
}

test.each([
  { where: 'beside them', onDrive: () => {} },
  { where: 'on another drive', onDrive: refuseAcrossDrives },
])(
  'what cannot go back at once, with backups $where, comes back with a start, or that refuses to go on',
  async ({ onDrive }) => {
    const here = await afterBackup();
    disk.beforeRename = (from, to) => {
      onDrive(from, to);
      if (/staging-.*trellisk\.db$|previous-.*(images|trellisk\.db)$/.test(from)) throw new Error('EBUSY');
    };
    expect((await here.backup.restore(here.window, here.fileName)).error).toBe('EBUSY');
    await expect(here.startAgain()).rejects.toThrow('上次恢复未完成');
    const { getDatabase } = await import('#main/core/store/database');
    getDatabase(); // somebody asks meanwhile, and gets an empty store
    disk.beforeRename = onDrive;
    await (await import('./swap')).undoInterruptedRestore();
    const { getSetting } = await import('#main/core/store/settings');
    expect(getSetting('temperature')).toBe('now');
    expect(readFiles(here.dataDir)).toMatchObject(NOW);
  },
);

test('with backups on another drive, what a restore lays aside is in no backup, outlasts the next one and expires', async () => {
  const here = await afterBackup();
  disk.beforeRename = refuseAcrossDrives;
  expect(await here.backup.restore(here.window, here.fileName)).toMatchObject({ success: true });

  const restored = await here.startAgain();
  const aside = () => readdirSync(join(here.dataDir, '.restore'));
  const { fileName } = await restored.backup.full(restored.window);
  const { manifest } = await restored.backup.verify(fileName);
  expect(manifest?.files.map(({ path }) => path).sort()).toEqual(
    [...Object.keys(THEN), 'trellisk.db'].map((path) => `data/${path}`).sort(),
  );
  expect(await restored.backup.restore(restored.window, fileName)).toMatchObject({ success: true });
  expect(aside()).toHaveLength(2);
  const [oldest = ''] = aside();
  const eightDaysAgo = Date.now() / 1000 - 8 * 24 * 3600;
  utimesSync(join(here.dataDir, '.restore', oldest), eightDaysAgo, eightDaysAgo);
  await (await restored.startAgain()).runStartupTasks();
  expect(aside()).toHaveLength(1);
});

test('a power cut before any move, or before any move back, leaves the old data at the next start', async () => {
  const here = await afterBackup();
  const cuts: string[] = [];
  function cutPower() {
    cuts.push(newFolder());
    cpSync(here.dataDir, cuts.at(-1) as string, { recursive: true, filter: () => true });
  }
  disk.beforeRename = (from, to) => (from + to).includes('.restore-') && cutPower();
  here.onProgress(({ fileName }) => {
    if (fileName === '应用新数据：trellisk.db') throw new Error('after the last move');
  });
  await here.backup.restore(here.window, here.fileName);
  disk.beforeRename = () => {};
  expect(cuts).toHaveLength(12);
  for (const dataDir of cuts) await expectAsBefore(await startInstallation(dataDir));
});

test('a picked file is checked before it is copied, and stays listed when the slot is taken', async () => {
  const { backup, window, pick, names, plant } = await startInstallation();
  const folder = newFolder();
  writeFiles(folder, { 'a.bak': '', 'text.zip': 'text', 'good.zip': await zipOf({}) });
  const errors = { 'none.zip': '所选文件不存在', 'a.bak': '仅支持 .zip 备份文件', 'text.zip': '备份文件无效: ' };
  expect(await backup.restoreFromExternal(window)).toEqual({ success: false, error: 'cancelled' });
  for (const [name, error] of Object.entries(errors)) {
    pick(join(folder, name));
    expect((await backup.restoreFromExternal(window)).error).toContain(error);
  }
  expect(names()).toEqual([]);

  plant('a.tar', '');
  expect((await backup.verify('a.tar')).error).toBe('未知的备份文件格式');
  expect((await backup.verify('../trellisk.db')).error).toBe('备份文件不存在');
  expect((await backup.exportTo(window, '../trellisk.db')).error).toBe('源文件不存在');

  void (await import('../task')).runInSlot('backup', () => new Promise(() => {}));
  pick(join(folder, 'good.zip'));
  await expect(backup.restoreFromExternal(window)).rejects.toThrow('已有备份或恢复任务正在进行');
  expect(names()[0]).toMatch(/^imported-good-/);
});

test.each([
  { appVersion: ` v${applicationVersion()}-beta`, platform: process.platform, says: undefined },
  { appVersion: applicationVersion(), platform: 'other', says: '备份创建于 other' },
  { appVersion: undefined, platform: 'other', says: '备份来自旧版本 v0.0.0' },
  { appVersion: applicationVersion().replace(/\d+$/, '1000'), platform: 'other', says: '备份来自更新版本' },
])('version $appVersion of $platform: $says', ({ says, ...manifest }) => {
  expect(checkCompat(manifest).reason?.slice(0, says?.length)).toBe(says);
});

describe('the old formats', () => {
  function packed(list: unknown, ...bodies: Files[string][]): Buffer {
    const manifest = Buffer.from(typeof list === 'string' ? list : JSON.stringify(list));
    const length = Buffer.alloc(4);
    length.writeUInt32LE(manifest.length);
    return deflateSync(Buffer.concat([length, manifest, ...bodies.map((body) => Buffer.from(body))]));
  }

  test('a copy of the database replaces the database alone', async () => {
    const database = await oldDatabase();
    const here = await afterBackup();
    here.plant('old.SQLITE', database);
    expect(await here.backup.verify('old.SQLITE')).toEqual({ ok: true, legacy: true });
    expect(await here.backup.restore(here.window, 'old.SQLITE')).toMatchObject({ success: true });
    expect(here.names()).toHaveLength(2);
    expect(stateOf(await here.startAgain())).toEqual(['then', NOW]);
  });

  test('a packed archive is written over what is there, except the installation', async () => {
    const files = { 'trellisk.db': await oldDatabase(), 'device-id.txt': 'foreign', 'skills\\a.md': 'a', empty: '' };
    const here = await afterBackup();
    const list = Object.entries(files).map(([path, { length }]) => ({ path, size: length }));
    here.plant('old.bak', packed(list, ...Object.values(files), 'trailing'));
    expect(await here.backup.restore(here.window, 'old.bak')).toMatchObject({ success: true });
    expect(here.events().at(-1)).toBe('apply 4/4 empty');
    expect(stateOf(await here.startAgain())).toEqual(['then', { ...NOW, 'skills/a.md': 'a', empty: '' }]);
  });

  const first = { path: 'a', size: 1 };
  test.each([
    { name: 'a.sqlite', content: '', error: '不是有效的数据库' },
    { name: 'a.sqlite', content: `SQLite format 3\0${'x'.repeat(999)}`, error: 'not a database' },
    { name: 'a.bak', content: 'text', error: 'incorrect header check' },
    { name: 'a.bak', content: deflateSync('abc'), error: 'archive 太短' },
    { name: 'a.bak', content: packed(''), error: 'manifest 长度非法' },
    { name: 'a.bak', content: packed('['), error: 'manifest 解析失败 ' },
    { name: 'a.bak', content: packed({}), error: 'manifest 非数组' },
    { name: 'a.bak', content: packed([first, { path: 'b', size: 2 }], 'ab'), error: 'b 数据越界' },
    { name: 'a.bak', content: packed([first, { path: '../b', size: 1 }], 'ab'), error: '非法路径 ../b' },
    { name: 'a.bak', content: packed([first, { path: 'trellisk.db', size: 0 }], 'a'), error: '没有数据库' },
  ])('$name: $error', async ({ name, content, error }) => {
    const here = await afterBackup('db');
    here.plant(name, content);
    expect((await here.backup.restore(here.window, name)).error).toContain(error);
    await expectAsBefore(here);
  });
});
