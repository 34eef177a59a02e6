/*
 * Runs the updater against a local feed whose "installer" is a small shell script. `version`,
 * `served` and `isCut` decide what the feed sends; before each test they are reset and the modules
 * are loaded afresh, so no module state carries over. The description announces the size and hash
 * of the intact script whatever is served, which is how a test brings about a mismatch. Outcomes
 * are read from the events pushed to a test window, from the download folder and from the report
 * that the script writes when it runs.
 */
import { createHash } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { startServer, type TestServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow, type TestWindow } from '#main/testing/window';

const userData = useTemporaryUserData();
/**
 * Beside the user-data folder, not within it, so `afterAll` has to remove it separately.
 */
const downloads = join(`${userData}-desktop`, 'updates');
const report = join(userData, 'installed-with');
/**
 * Writes its arguments to a `.part` file and then renames it, so a test that polls for the report
 * can't read it half-written.
 */
const installer = Buffer.from(`#!/bin/sh\nprintf %s "$*" > '${report}.part'; mv '${report}.part' '${report}'\n`);

let server: TestServer;
let version: string;
let served: Buffer;
let isCut: boolean;
beforeAll(async () => {
  server = await startServer((request, response) => {
    if (request.url === '/updates/latest.yml' || request.url === '/updates/latest-mac.yml') {
      const sha512 = createHash('sha512').update(installer).digest('base64');
      response.end(`version: ${version}\nreleaseNotes: |-\n  - 一\n  - 二\nfiles:
  - url: files/Setup%201.sh\n    size: ${installer.length}\n    sha512: ${sha512}\n`);
    } else if (request.url === '/updates/files/Setup%201.sh') {
      response.writeHead(200, { 'Content-Length': served.length });
      // The header promises the full length, but the connection is destroyed once 20 bytes are
      // written, so the client sees a broken transfer and not a short file.
      if (isCut) response.write(served.subarray(0, 20), () => response.destroy());
      else response.end(served);
    } else response.writeHead(404).end();
  });
  // The port is known only now; the updater modules are imported later, in `beforeEach`.
  process.env.TRELLISK_CLOUD = server.url;
});
afterAll(() => {
  server.stop();
  rmSync(`${userData}-desktop`, { recursive: true, force: true });
});

let window: TestWindow;
let updates: typeof import('./updates') & typeof import('./operations');
const quit = vi.fn();
const showItemInFolder = vi.fn();
beforeEach(async () => {
  [version, served, isCut] = ['99.0.0', installer, false];
  // After the reset, the window and the desktop must be registered with the new module copies,
  // hence the dynamic imports below.
  vi.resetModules();
  window = createTestWindow();
  (await import('#main/core/windows')).registerWindow(window);
  (await import('#main/core/desktop')).provideDesktop({ quit, showItemInFolder } as never);
  updates = { ...(await import('./updates')), ...(await import('./operations')) };
});

/**
 * The number of progress events depends on how the chunks arrive, so they are left out to give a
 * fixed sequence.
 */
const pushed = () => window.pushed.filter(({ event }) => event !== 'updater:progress');
async function download() {
  await updates.updaterOperations.check();
  updates.updaterOperations.download();
  // The download isn't awaited but watched: the first event announces the release, the second
  // tells how the download ended.
  await expect.poll(pushed).toHaveLength(2);
  return pushed()[1];
}

test('a newer release is announced, downloaded whole and started by the last quit step', async () => {
  const { check, install } = updates.updaterOperations;
  expect(await install()).toEqual({ error: 'no_downloaded_file' });
  // With nothing downloaded, this must start nothing; the report is still expected to be absent
  // further down.
  updates.installAtQuit();
  expect(await check()).toMatchObject({ latestVersion: '99.0.0', isNewer: true });
  expect(pushed()).toEqual([
    { event: 'updater:available', payload: { version: '99.0.0', releaseNotes: '- 一\n- 二' } },
  ]);
  updates.updaterOperations.download();
  await expect.poll(() => pushed()[1]).toEqual({ event: 'updater:downloaded', payload: { manualInstall: false } });
  // The last progress event comes right before the one that reports the finished download.
  expect(window.pushed.at(-2)?.payload).toEqual({
    percent: 100,
    transferred: installer.length,
    total: installer.length,
  });
  expect(readdirSync(downloads)).toEqual(['Setup 1.sh']);

  expect(await install()).toEqual({ mode: 'auto' });
  await expect.poll(() => quit.mock.calls.length).toBe(1);
  // `install` only asks the application to quit; the script runs once `installAtQuit` is called.
  expect(existsSync(report)).toBe(false);
  updates.installAtQuit();
  // An empty report means that the script ran without arguments, as after a wish to install. A
  // mere quit would have passed "/S".
  await expect.poll(() => readFileSync(report, 'utf8')).toBe('');
});

// The altered file keeps its length, so only the hash gives it away. The short and long ones are
// sent whole with a matching Content-Length, so HTTP sees no fault and the announced size has to
// catch them.
test.each([
  { why: 'altered', file: Buffer.from(installer).fill('x', 20), cut: false, message: '已被改动' },
  { why: 'too short', file: installer.subarray(0, -1), cut: false, message: '已被改动' },
  { why: 'too long', file: Buffer.concat([installer, installer]), cut: false, message: '已被改动' },
  { why: 'cut off', file: installer, cut: true, message: '下载中断' },
])('a file that arrives $why is deleted and reported, and never started', async ({ file, cut, message }) => {
  [served, isCut] = [file, cut];
  expect(await download()).toEqual({ event: 'updater:error', payload: expect.stringContaining(message) });
  // The folder itself remains, but neither the file nor a partly written one beside it.
  expect(readdirSync(downloads)).toEqual([]);
  expect(await updates.updaterOperations.install()).toEqual({ error: 'no_downloaded_file' });
});

test('on macOS the user puts the downloaded file in place', async () => {
  const { platform } = process;
  // `updateSystem` reads the platform at each call, so changing it after the import still takes
  // effect. The `finally` block restores it for later tests.
  Object.defineProperty(process, 'platform', { value: 'darwin' });
  try {
    expect(await download()).toEqual({ event: 'updater:downloaded', payload: { manualInstall: true } });
    const path = join(downloads, 'Setup 1.sh');
    expect(await updates.updaterOperations.install()).toEqual({ mode: 'manual', path });
    expect(showItemInFolder).toHaveBeenCalledWith(path);
  } finally {
    Object.defineProperty(process, 'platform', { value: platform });
  }
});

test('an older release is none, and a feed that cannot be read is an error for whoever asked', async () => {
  version = '0.0.9';
  expect(await updates.updaterOperations.check()).toMatchObject({ latestVersion: '0.0.9', isNewer: false });
  version = '';
  const { error } = await updates.updaterOperations.check();
  expect(pushed()).toEqual([
    { event: 'updater:not-available', payload: undefined },
    { event: 'updater:error', payload: error },
  ]);
  expect(error).toContain('无法读取');

  // The faked clock must be in place before the check is scheduled, or advancing it would not
  // trigger the timer.
  vi.useFakeTimers();
  updates.updaterOperations.scheduleFirstCheck(); // fails as well, and says nothing
  vi.advanceTimersByTime(3000);
  vi.useRealTimers();
  await updates.updaterOperations.check();
  // Two events from before and one from the check just asked for; a fourth would mean that the
  // scheduled check had reported its failure.
  expect(pushed()).toHaveLength(3);
});
