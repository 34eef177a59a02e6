/*
 * Checks how defaults, file, environment and icon combine into one configuration, and how the name
 * of the data folder follows from it. The tests run inside a fresh temporary folder made the
 * working directory, because the loader searches `resources` under `process.cwd()`.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { DEFAULT_CONFIG } from '#common/installation/runtimeConfig';
import { getRuntimeConfig, loadRuntimeConfig } from './runtimeConfig';
import { userDataFolderName } from './userData';

let folder: string;
const home = process.cwd();

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'trellisk-test-'));
  mkdirSync(join(folder, 'resources'));
  process.chdir(folder);
});
afterEach(() => {
  // Leave the folder before removing it: Windows refuses to delete a directory that a process is
  // working in.
  process.chdir(home);
  rmSync(folder, { recursive: true });
  vi.unstubAllEnvs();
});

test('the file lays its keys over the defaults, the icon is computed, and the process keeps the first answer', () => {
  writeFileSync('resources/icon.png', 'png');
  writeFileSync('resources/config.json', '{"appName": "织机", "domain": "", "iconDataUrl": "x", "extra": 1}');
  const expected = {
    ...DEFAULT_CONFIG,
    appName: '织机',
    domain: '',
    extra: 1,
    iconDataUrl: `data:image/png;base64,${Buffer.from('png').toString('base64')}`,
  };
  // This call fills the module's cache, so the rewritten file shows only through
  // `loadRuntimeConfig`. An earlier test that called `getRuntimeConfig` would fix another answer
  // and break this one.
  expect(getRuntimeConfig()).toEqual(expected);
  writeFileSync('resources/config.json', '{"appName": "new"}');
  expect(getRuntimeConfig()).toEqual(expected);
  expect(loadRuntimeConfig().appName).toBe('new');
});

test('a broken file is reported and the next place is tried; the environment names the cloud', () => {
  const complaint = vi.spyOn(console, 'error').mockImplementation(() => {});
  vi.stubEnv('TRELLISK_CLOUD', 'http://localhost:1234/');
  writeFileSync('resources/config.json', '{');
  expect(loadRuntimeConfig()).toMatchObject({
    appName: 'Trellisk',
    apiDomain: 'http://localhost:1234',
    updateUrl: 'http://localhost:1234/updates/',
  });
  expect(complaint).toHaveBeenCalledTimes(1);
});

// Characters outside the allowed set are dropped, not lowercased: `Shop_A` loses `S`, `_` and `A`
// and leaves `hop`, while `ABC` leaves nothing and gets the common folder.
test.each([
  { buildMode: 'oem', oemProjectKey: 'Shop_A', folder: 'trellisk-oem-hop' },
  { buildMode: 'oem', oemProjectKey: 'a'.repeat(70), folder: `trellisk-oem-${'a'.repeat(64)}` },
  { buildMode: 'oem', oemProjectKey: 'ABC', folder: 'trellisk' },
  { buildMode: 'normal', oemProjectKey: 'shop', folder: 'trellisk' },
] as const)('a $buildMode build with the key $oemProjectKey keeps its data in $folder', ({ folder, ...build }) => {
  expect(userDataFolderName({ ...DEFAULT_CONFIG, ...build })).toBe(folder);
});

// The application id counts only when the key yields nothing, and it must begin with a letter or
// digit, so `../elsewhere` is turned down at its first dot.
test.each([
  { appId: 'cn.shop.app', oemProjectKey: '', folder: 'cn.shop.app' },
  { appId: 'cn.shop.app', oemProjectKey: 'shop', folder: 'trellisk-oem-shop' },
  { appId: '../elsewhere', oemProjectKey: '', folder: 'trellisk' },
])('the brand $appId with the key $oemProjectKey keeps its data in $folder', ({ folder, ...build }) => {
  expect(userDataFolderName({ ...DEFAULT_CONFIG, buildMode: 'oem', ...build })).toBe(folder);
});
