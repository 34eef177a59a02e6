import {
  chmodSync,
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';

const disk = vi.hoisted(() => ({ undeletable: '' }));
vi.mock('node:fs/promises', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs/promises')>();
  const refuse = (path: unknown) => Promise.reject(new Error(`EPERM: ${path}`));
  /** As on Windows, also for an administrator */
  const isProtected = (path: string) =>
    process.platform === 'win32' && existsSync(path) && !(statSync(path).mode & 0o200);
  return {
    ...fs,
    open: (path: string, flags: string) => (isProtected(path) ? refuse(path) : fs.open(path, flags)),
    utimes: (path: string, ...times: [Date, Date]) => (isProtected(path) ? refuse(path) : fs.utimes(path, ...times)),
    rename: (from: string, to: string) => (isProtected(to) ? refuse(to) : fs.rename(from, to)),
    rm: (path: string, options: object) => (path === disk.undeletable ? refuse(path) : fs.rm(path, options)),
  };
});

const userData = useTemporaryUserData();
const [newDir = '', thirdDir = ''] = ['new', 'third'].map((name) => `${userData}-${name}`);

/** A new process on the same folders. */
async function restart() {
  const { closeDatabase } = await import('../store/database');
  closeDatabase();
  vi.resetModules();
  const [dataDir, migration, database, settings] = await Promise.all([
    import('../installation/dataDir'),
    import('./dataMigration'),
    import('../store/database'),
    import('../store/settings'),
  ]);
  dataDir.isFirstLaunch();
  database.getDatabase();
  return { ...dataDir, ...migration, ...database, ...settings };
}

function write(dir: string, files: Record<string, string>) {
  for (const [path, content] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, path)), { recursive: true });
    writeFileSync(join(dir, path), content);
  }
}

const read = (path: string) => readFileSync(path, 'utf8');
const keptDatabases = (dir: string) => readdirSync(dir).filter((name) => /^trellisk-.+\.db$/.test(name));

beforeEach(() => {
  disk.undeletable = '';
  for (const dir of [userData, newDir, thirdDir]) rmSync(dir, { recursive: true, force: true });
  mkdirSync(userData);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  return () => rmSync(newDir, { recursive: true, force: true });
});

/** The user worked in the default directory and has chosen another one. */
async function changeDirectory() {
  const before = await restart();
  before.setSetting('temperature', 'old');
  write(userData, { 'images/s/a.png': 'a', 'skills/_meta.json': 'old meta', '.thumb-cache/x.jpg': 'x' });
  expect(before.setDataDir(newDir)).toEqual({ ok: true, needsRelaunch: true });
  expect(await before.checkMigration()).toMatchObject({ needed: false }); // the new directory is not in use yet
}

test.each(['keep-existing', 'overwrite'] as const)('everything comes over with the strategy %s', async (strategy) => {
  await changeDirectory();
  const after = await restart();
  write(newDir, { 'skills/_meta.json': 'made by this start' });
  expect(after.getSetting('temperature')).toBeNull();
  expect(await after.checkMigration()).toMatchObject({ needed: true, fileCount: 3, conflictCount: 0 });

  const progress: number[] = [];
  const result = await after.migrateFiles(({ current, total }) => progress.push(current / total), strategy);
  expect(result).toEqual({ success: true, copied: 3, skipped: 0 });
  expect(progress).toEqual([1 / 3, 2 / 3, 1]);
  expect(after.getSetting('temperature')).toBe('old');
  expect(read(join(newDir, 'skills/_meta.json'))).toBe('old meta');
  expect(keptDatabases(newDir)).toEqual([]); // the replaced one was made by this very start

  expect(await after.deleteOldDir()).toEqual({ success: true });
  expect(readdirSync(userData)).toEqual(['data-path.json']);
  expect((await restart()).getSetting('temperature')).toBe('old');
});

test('after some days with the question put off, the user finds the old records, and the newer ones beside', async () => {
  await changeDirectory();
  (await restart()).setSetting('temperature', 'meanwhile');
  const later = await restart();
  expect(await later.checkMigration()).toMatchObject({ needed: true, conflictCount: 0 });
  expect(await later.migrateFiles(() => {})).toMatchObject({ success: true });
  expect(later.getSetting('temperature')).toBe('old');
  expect(keptDatabases(newDir)).toHaveLength(1);
  expect(await (await restart()).checkMigration()).toMatchObject({ needed: false });
  expect(existsSync(join(userData, 'images/s/a.png'))).toBe(true);
});

test('a database that somebody has written to is kept, also when this very start made it', async () => {
  await changeDirectory();
  const after = await restart();
  after.setSetting('temperature', 'the work of a day');
  await after.migrateFiles(() => {});
  expect(keptDatabases(newDir)).toHaveLength(1);
});

test('on Windows, the read-only files of a Git folder come over as they are, and the old ones go', async () => {
  await changeDirectory();
  for (const dir of [userData, newDir]) {
    write(dir, { 'workspaces/.git/a': dir });
    chmodSync(join(dir, 'workspaces/.git/a'), 0o444);
  }
  vi.spyOn(process, 'platform', 'get').mockReturnValue('win32');
  onTestFinished(() => void vi.restoreAllMocks());
  const after = await restart();
  expect(await after.migrateFiles(() => {}, 'overwrite')).toMatchObject({ success: true });
  expect(await after.deleteOldDir()).toEqual({ success: true });
  expect(read(join(newDir, 'workspaces/.git/a'))).toBe(userData);
  expect(statSync(join(newDir, 'workspaces/.git/a')).mode & 0o777).toBe(0o444);
});

test('what cannot be deleted is named, and the rest goes', async () => {
  await changeDirectory();
  const after = await restart();
  await after.migrateFiles(() => {});
  disk.undeletable = join(userData, 'images');
  expect(await after.deleteOldDir()).toEqual({ success: false, error: `EPERM: ${disk.undeletable}` });
  expect(readdirSync(userData)).toEqual(['data-path.json', 'images']);
});

test('names that are very long or no UTF-8 come over, and nothing is deleted before it has', async () => {
  await changeDirectory();
  const gbk = Buffer.of(0xd6, 0xd0, 0xce, 0xc4);
  const inside = (dir: string, ...names: Buffer[]) =>
    Buffer.concat([Buffer.from(dir), ...names.flatMap((name) => [Buffer.from('/'), name])]);
  const long = '长'.repeat(85);
  mkdirSync(inside(userData, gbk));
  writeFileSync(inside(userData, gbk, gbk), 'odd');
  write(userData, { [long]: 'long' });
  const after = await restart();
  expect(await after.deleteOldDir()).toMatchObject({ success: false });
  expect(await after.migrateFiles(() => {})).toMatchObject({ success: true });
  expect(await after.deleteOldDir()).toEqual({ success: true });
  expect([readFileSync(inside(newDir, gbk, gbk), 'utf8'), read(join(newDir, long))]).toEqual(['odd', 'long']);
  expect(readdirSync(userData)).toEqual(['data-path.json']);
  expect(statSync(newDir).mode & 0o777).toBe(0o700);
});

test('files that still wait when the directory changes again are asked about after those of the directory between', async () => {
  await changeDirectory();
  const between = await restart();
  between.setSetting('temperature', 'meanwhile');
  const last = join(newDir, 'last');
  between.setDataDir(last);
  const after = await restart();
  expect(await after.checkMigration()).toMatchObject({ oldDir: newDir });
  await after.migrateFiles(() => {});
  expect(after.getSetting('temperature')).toBe('meanwhile');
  expect(await after.deleteOldDir()).toEqual({ success: true });

  const later = await restart();
  expect(await later.checkMigration()).toMatchObject({ oldDir: userData });
  await later.migrateFiles(() => {});
  expect(later.getSetting('temperature')).toBe('old');
  expect(keptDatabases(last)).toHaveLength(1);
  later.abandonOldDataDir();
  expect(await (await restart()).checkMigration()).toMatchObject({ needed: false });
});

test('whoever moves to a directory that they were in before, or that the first launch left, finds the newest there', async () => {
  (await restart()).initDataDir(newDir);
  let app = await restart();
  for (const [index, dir] of [thirdDir, userData, newDir, thirdDir].entries()) {
    const newest = `after ${index} moves`;
    const file = join(app.getDataDir(), 'images/s/a.png');
    app.setSetting('temperature', newest);
    write(app.getDataDir(), { 'images/s/a.png': newest });
    utimesSync(file, index, index);
    app.setDataDir(dir);
    app = await restart();
    expect(await app.checkMigration()).toMatchObject({ needed: true, conflictCount: 0 });
    await app.migrateFiles(() => {});
    app = await restart();
    expect([app.getSetting('temperature'), read(join(dir, 'images/s/a.png'))]).toEqual([newest, newest]);
    await app.checkMigration();
  }
  expect(keptDatabases(thirdDir)).not.toEqual([]);
});

test.each([
  { dir: userData, data: 'had moved on', works: false, found: 'new' },
  { dir: userData, data: 'had moved on', works: true, found: 'own' },
  { dir: thirdDir, data: 'began empty', works: false, found: 'new' },
  { dir: thirdDir, data: 'began empty', works: true, found: 'own' },
])(
  'where data $data, after a visit that left the newer ones alone (work: $works), a move shows the $found',
  async (visited) => {
    await changeDirectory();
    await (await restart()).migrateFiles(() => {});
    let app = await restart();
    await app.checkMigration();
    async function goTo(dir: string) {
      app.setDataDir(dir);
      app = await restart();
      await app.checkMigration();
    }
    await goTo(visited.dir);
    if (visited.works) (await restart()).setSetting('temperature', 'own');
    await goTo(newDir);
    app.setSetting('temperature', 'new');
    await goTo(visited.dir);
    await app.migrateFiles(() => {});
    expect(app.getSetting('temperature')).toBe(visited.found);
  },
);

test.each([{ freshDatabase: userData }, { oldDataDir: userData, tookDatabase: true, hasMoved: true }])(
  'what an earlier version noted as outdated gives way too (%#)',
  async (noted) => {
    await changeDirectory();
    await (await restart()).migrateFiles(() => {});
    writeFileSync(join(userData, 'data-path.json'), JSON.stringify({ dataDir: newDir, ...noted }));
    const app = await restart();
    await app.checkMigration();
    app.setDataDir(userData);
    expect((await (await restart()).checkMigration()).conflicts).toEqual(['images/s/a.png']); // which is the same
  },
);

test('what was done in the default directory while a drive was away gives way to the data of that drive', async () => {
  await changeDirectory();
  await (await restart()).migrateFiles(() => {});
  renameSync(newDir, thirdDir);
  (await restart()).setSetting('temperature', 'meanwhile');
  await restart();
  renameSync(thirdDir, newDir);
  const there = await restart();
  await there.checkMigration();
  there.setSetting('temperature', 'new');
  there.setDataDir(userData);
  const back = await restart();
  await back.checkMigration();
  await back.migrateFiles(() => {});
  expect(back.getSetting('temperature')).toBe('new');
  expect(keptDatabases(userData)).toHaveLength(1);
});

test("the database that the first launch left in the default directory is nobody's", async () => {
  (await restart()).initDataDir(newDir);
  const working = await restart();
  expect(await working.checkMigration()).toMatchObject({ needed: false });
  working.setSetting('temperature', 'old');
  working.setDataDir(userData);
  const back = await restart();
  expect(await back.checkMigration()).toMatchObject({ needed: true, conflictCount: 0 });
  expect(await back.migrateFiles(() => {})).toMatchObject({ success: true });
  expect(back.getSetting('temperature')).toBe('old');
});

test('a directory that had a database keeps it, and the old one is saved before its directory goes', async () => {
  write(newDir, { 'images/s/a.png': 'other' });
  await changeDirectory();
  writeFileSync(join(newDir, 'trellisk.db'), readFileSync(join(userData, 'trellisk.db')));
  utimesSync(join(newDir, 'trellisk.db'), 0, 0);
  const after = await restart();
  after.setSetting('temperature', 'new');
  expect(await after.checkMigration()).toMatchObject({
    conflictCount: 2,
    conflicts: expect.arrayContaining(['trellisk.db']),
  });
  expect(await after.migrateFiles(() => {})).toEqual({ success: true, copied: 1, skipped: 2 });
  expect(after.getSetting('temperature')).toBe('new');
  expect(read(join(newDir, 'images/s/a.png'))).toBe('other');

  await after.deleteOldDir();
  const [kept = ''] = keptDatabases(newDir);
  writeFileSync(join(newDir, 'trellisk.db'), readFileSync(join(newDir, kept)));
  expect((await restart()).getSetting('temperature')).toBe('old');
});

test('a migration that breaks off leaves the old directory whole, and the next one completes it', async () => {
  await changeDirectory();
  write(newDir, { images: 'a file where a folder must stand' });
  const broken = await restart();
  expect(await broken.migrateFiles(() => {})).toMatchObject({ success: false, error: expect.any(String) });
  expect(read(join(userData, 'images/s/a.png'))).toBe('a');
  rmSync(join(newDir, 'images'));
  write(newDir, { 'images/s/a.png': '' }); // what a power cut may leave of a copy
  utimesSync(join(userData, 'images/s/a.png'), 0, 1.234);
  utimesSync(join(newDir, 'images/s/a.png'), 0, 1.23); // as an external drive rounds it
  const next = await restart();
  expect(await next.migrateFiles(() => {})).toMatchObject({ success: true });
  expect(read(join(newDir, 'images/s/a.png'))).toBe('a');
  expect(next.getSetting('temperature')).toBe('old');
});

test('with the new directory inside the old one, neither the walk nor the deletion touches it', async () => {
  const inner = join(userData, 'files', 'data');
  const before = await restart();
  write(userData, { 'files/other.txt': 'x' });
  symlinkSync('other.txt', join(userData, 'files', 'link'));
  before.setDataDir(inner);
  const after = await restart();
  expect(await after.checkMigration()).toMatchObject({ fileCount: 3 });
  expect(await after.migrateFiles(() => {})).toMatchObject({ success: true, copied: 3 });
  expect(await after.deleteOldDir()).toEqual({ success: true });
  expect(readdirSync(userData).sort()).toEqual(['data-path.json', 'files']);
  expect(readdirSync(join(userData, 'files'))).toEqual(['data']);
  expect(readlinkSync(join(inner, 'files', 'link'))).toBe('other.txt');
});

test('an old directory that has gone is forgotten, and one reached through a link is the directory in use', async () => {
  const started = await restart();
  mkdirSync(newDir);
  started.writeDataDirConfig({ dataDir: newDir, oldDataDir: join(userData, 'gone') });
  const after = await restart();
  expect(await after.checkMigration()).toMatchObject({ needed: false, conflicts: [] });
  expect(after.readDataDirConfig().oldDataDir).toBeUndefined();

  symlinkSync(newDir, join(userData, 'link'));
  after.writeDataDirConfig({ dataDir: newDir, oldDataDir: join(userData, 'link') });
  expect(await after.deleteOldDir()).toEqual({ success: true });
  expect(existsSync(join(newDir, 'trellisk.db'))).toBe(true);
});
