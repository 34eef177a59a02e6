/*
 * Plays through several starts of the application within one test process, all over the same
 * temporary user data folder. Each restart loads the module afresh, so the directory in use, the
 * missing one and the first-launch answer are worked out again, and only what lies on disk carries
 * over: the configuration, the markers and the database files. Calls on one loaded module
 * therefore stand for one process, and their order matters, since its first answers are
 * remembered.
 */
import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, describe, expect, test, vi } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';
import { isPathUnder, isUnsafeDataDir } from '../paths';
import { applicationRoot } from './application';

const userData = useTemporaryUserData();
const configFile = join(userData, 'data-path.json');
const chosen = join(userData, 'elsewhere', 'data');

/** A new process: what the last one remembered is gone. */
async function restart() {
  vi.resetModules();
  return import('./dataDir');
}

// The chosen directory lies inside this folder, so it goes too, and each test begins without a
// configuration.
beforeEach(() => {
  rmSync(userData, { recursive: true, force: true });
  mkdirSync(userData);
});

test('a chosen directory is created at once, used from the next start, and the left one is remembered', async () => {
  const before = await restart();
  writeFileSync(join(userData, 'trellisk.db'), '');
  // The directory in use is looked up and remembered before the new configuration is written, so
  // this process stays where it was. The trailing slash is lost in `resolve`, which is why the
  // next start reports the plain path.
  expect(before.setDataDir(`${chosen}/`)).toEqual({ ok: true, needsRelaunch: true });
  expect(before.getDataDir()).toBe(userData);
  expect(existsSync(join(chosen, '.trellisk-data'))).toBe(true);

  const after = await restart();
  expect(after.getDataDir()).toBe(chosen);
  expect(after.isDataDirActivated()).toBe(true);
  expect(after.readDataDirConfig()).toMatchObject({ dataDir: chosen, oldDataDir: userData });
  expect(after.setDataDir(chosen)).toEqual({ ok: true, needsRelaunch: false });

  // Stands for a drive that is away: the configuration still names the directory, but getDataDir
  // falls back to the default one and keeps the name as missing.
  rmSync(chosen, { recursive: true });
  const withoutDrive = await restart();
  expect(withoutDrive.getDataDir()).toBe(userData);
  expect(withoutDrive.isDataDirActivated()).toBe(false);
  expect([withoutDrive.missingDirectory(), withoutDrive.noteFreshDatabase()]).toEqual([chosen, false]);
});

// The rows follow noteFreshDatabase. Backups alone are enough to miss a database, and so is a
// chosen directory without its marker. In the last row both signs are there, yet the old directory
// that still waits is tested first and settles the answer.
test.each([
  { why: 'backups without a database', config: {}, made: ['backups'], isMissing: true },
  { why: 'the empty place of a drive that is away', config: { dataDir: chosen }, made: [], isMissing: true },
  { why: 'a directory just chosen', config: { dataDir: chosen }, made: ['.trellisk-data'], isMissing: false },
  {
    why: 'one whose data may still come over',
    config: { dataDir: chosen, oldDataDir: userData },
    made: ['backups'],
    isMissing: false,
  },
])('$why: $isMissing', async ({ config, made, isMissing }) => {
  const dir = 'dataDir' in config ? chosen : userData;
  // The empty name makes the directory itself, even for a row that puts nothing in it.
  for (const name of ['', ...made]) mkdirSync(join(dir, name), { recursive: true });
  writeFileSync(configFile, JSON.stringify(config));
  await restart();
  // Imported after the reset and after the configuration is written, so that no answer from an
  // earlier row is used.
  const { closeDatabase, missingData } = await import('../store/database');
  expect(missingData()).toEqual(
    isMissing ? { what: 'database', path: join(dir, 'trellisk.db'), usedInstead: dir } : undefined,
  );
  closeDatabase();
});

test('the first launch is over when the directory chosen is in use, and leaves none behind', async () => {
  const first = await restart();
  expect(first.isFirstLaunch()).toBe(true);
  mkdirSync(join(userData, 'backups'));
  // Backups would otherwise tell of a lost database, but the first launch is asked about before
  // them.
  expect(first.noteFreshDatabase()).toBe(false);
  writeFileSync(join(userData, 'trellisk.db'), ''); // made by the start itself
  expect(first.isFirstLaunch()).toBe(true);
  expect(first.initDataDir(chosen)).toEqual({ ok: true, needsRelaunch: true });
  expect(first.isFirstLaunch()).toBe(true); // the window may close before the restart
  expect(first.readDataDirConfig()).toEqual({ dataDir: chosen, outdatedDirs: { [userData]: 0 } });

  expect((await restart()).isFirstLaunch()).toBe(false);
  // What remains is the database file made above, and that trace alone rules out a first launch.
  rmSync(configFile);
  expect((await restart()).isFirstLaunch()).toBe(false); // an older installation in the default directory
});

test('an unreadable configuration is reported and kept', async () => {
  // Cut off in the middle, so parsing fails. Only a file that is not there counts as no choice;
  // this one must stop both calls before anything replaces it.
  writeFileSync(configFile, '{"dataDir": "/da');
  const started = await restart();
  expect(() => started.getDataDir()).toThrow(configFile);
  expect(() => started.setDataDir(chosen)).toThrow(configFile);
  expect(readFileSync(configFile, 'utf8')).toBe('{"dataDir": "/da');
});

describe('refused directories', () => {
  test.each([
    { dir: ' ', reason: '路径为空' },
    { dir: '/', reason: '不能使用磁盘根目录作为数据目录' },
    { dir: 'd:\\', reason: '不能使用磁盘根目录作为数据目录' },
    { dir: '\\\\server\\share', reason: '不能使用磁盘根目录作为数据目录' },
    { dir: '/tmp/..', reason: '不能使用磁盘根目录作为数据目录' },
    { dir: join(applicationRoot(), 'data'), reason: '该位置位于应用安装目录内' },
  ])('$dir', async ({ dir, reason }) => {
    expect((await restart()).setDataDir(dir)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
    // The refusal comes before the configuration is written, so a refused choice leaves no trace.
    expect(existsSync(configFile)).toBe(false);
  });

  test('a neighbour whose name begins like the installation is none of them', () => {
    // This path begins with every character of the installation's own, so a comparison by bare
    // prefix would refuse it.
    expect(isUnsafeDataDir(`${applicationRoot()}2`)).toEqual({ unsafe: false });
    expect(isPathUnder('/Data/Sub', '/data')).toBe(true);
    expect(isPathUnder('/data', '')).toBe(false);
  });

  test.runIf(process.platform === 'linux')('a folder that takes no file, whatever its rights say', async () => {
    // The folder exists, so making it raises no error; the probe file of tryWriting is what fails.
    expect((await restart()).setDataDir('/proc')).toMatchObject({ ok: false });
  });

  test('a place that is a file', async () => {
    writeFileSync(join(userData, 'file'), '');
    const { ok, reason } = (await restart()).setDataDir(join(userData, 'file'));
    // The directory cannot be made where a file lies. Only the start of the reason is compared,
    // since the system's own message follows it.
    expect({ ok, reason }).toEqual({ ok: false, reason: expect.stringMatching(/^无法创建数据目录：/) });
  });
});
