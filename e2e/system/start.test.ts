/*
 * Starts the application under difficult conditions: without a display, with a broken file, a
 * restore that was cut off, a damaged database, a missing data directory or no browser, and
 * finally in a real window. The tests judge by the printed text, the pages, the exit codes and the
 * files left behind. A further start on the same data directory serves to reach the application
 * already running there: it yields a fresh address, brings the window back or, with --quit, ends
 * it.
 */
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { findBrowsers } from '#desktop/browsers';
import {
  afterRestart,
  endWindow,
  newUserData,
  noProcessLeft,
  PATIENCE_MS,
  startApplication,
  waitFor,
} from '../application';
import { type Display, missingPrograms, startDisplay } from '../display';

/**
 * Set to empty instead of left out, so that a display in the environment of the tests is not used.
 */
const withoutDisplay = { TRELLISK_HEADLESS: '', DISPLAY: '', WAYLAND_DISPLAY: '' };

/** Only browsers know by themselves where names under ".localhost" lead. */
function statusFor(address: string) {
  // Connects to the loopback address but names the original host in the header: for
  // a.localhost:4000 it asks port 4000 with a.localhost:4000 as host. Node's get follows no
  // redirect, so a 303 shows as such, and resume drains the body that nobody reads.
  const { host, port, pathname, search } = new URL(address);
  const asked = { host: '127.0.0.1', port, path: pathname + search, headers: { host } };
  return new Promise((resolve) => get(asked, (response) => resolve(response.resume().statusCode)));
}

test('without a display a browser on this machine shows the pages, once it brings the code', async () => {
  const application = startApplication({ env: withoutDisplay });
  const browser = await chromium.launch({ executablePath: findBrowsers()[0], timeout: PATIENCE_MS });
  try {
    const [address] = await application.printed(/http:\/\/[\w-]+\.localhost:\S+/);
    const page = await browser.newPage();
    page.setDefaultTimeout(PATIENCE_MS);
    // The same server without the path and query of the printed address: without the code it
    // refuses.
    expect(await statusFor(new URL('/', address).href)).toBe(403);

    await page.goto(address);
    expect(page.url()).not.toContain('code');
    expect(await page.evaluate(() => api.dataDir.get())).toBe(application.userData);
    await page.evaluate(() => localStorage.setItem('kept', 'yes'));
    // The page has used up the code, so the very address that let it in is now refused.
    expect(await statusFor(address)).toBe(403);
    // The file does not exist, and the call must answer with success false instead of rejecting.
    await expect(page.evaluate(() => api.clipboard.writeImage('/nothing.png'))).resolves.toMatchObject({
      success: false,
    });

    const second = startApplication({ userData: application.userData, env: withoutDisplay });
    const [fresh] = await second.printed(/http:\/\/[\w-]+\.localhost:\S+/);
    expect(fresh).not.toBe(address);
    // A code not yet used is answered with a redirect, which is also how it vanished from the
    // page's address above.
    expect(await statusFor(fresh)).toBe(303);

    // The tab goes on over a relaunch, with its login and its stored keys.
    const reloaded = page.waitForEvent('load');
    // void keeps evaluate from waiting for the relaunch, whose answer could be lost when the page
    // loads anew. The wait for that load was set up before.
    await page.evaluate(() => void api.app.relaunch());
    await reloaded;
    const kept = await page.evaluate(async () => [localStorage.getItem('kept'), await api.dataDir.get()]);
    expect(kept).toEqual(['yes', application.userData]);
  } finally {
    await browser.close();
    // The relaunch may have put another process in place of the one first started, so the running
    // one is ended by way of its data directory.
    await startApplication({ userData: application.userData, args: ['--quit'] }).ended;
    await application.stop();
  }
});

test('a start that cannot go on says why, and tried again it first takes back a restore that was cut off', async () => {
  const userData = newUserData();
  const previous = join(userData, 'backups', '.restore-previous-1');
  mkdirSync(join(previous, 'images'), { recursive: true });
  // Describes a restore that had moved images aside and brought in nothing yet. Taking it back
  // means moving images from the previous folder to its place.
  const journal = {
    staging: '.restore-staging-1',
    previous: '.restore-previous-1',
    outgoing: ['images'],
    incoming: [],
  };
  writeFileSync(join(userData, 'backups', 'restore-in-progress.json'), JSON.stringify(journal));
  const file = join(userData, 'data-path.json');
  writeFileSync(file, '{ broken');
  const application = startApplication({ userData });
  const page = await application.page();
  expect(await page.innerText('p')).toContain(file);
  expect(application.output()).toContain(file);
  // Both begin together, so the load event is awaited before the click can cause it.
  const tryAgain = () => Promise.all([page.waitForEvent('load'), page.click('text=重试')]);
  await tryAgain();
  // The file is still broken at the first retry, so the same failure must show again. Only the
  // repaired file lets the second one through.
  expect(await page.innerText('p')).toContain(file);
  writeFileSync(file, '{}');
  await tryAgain();
  expect(await page.evaluate(() => api.dataDir.get())).toBe(userData);
  // The folder is back where it was, and the one that held it meanwhile is gone.
  expect([existsSync(join(userData, 'images')), existsSync(previous)]).toEqual([true, false]);
  await application.stop();
});

test('beside a damaged store an empty one can begin; without the data directory the start says where work goes', async () => {
  const userData = newUserData();
  // Gives 6993 bytes of plain text where SQLite expects its file header.
  writeFileSync(join(userData, 'trellisk.db'), 'damaged'.repeat(999));
  const damaged = startApplication({ userData });
  const failure = await damaged.page();
  expect(await failure.innerText('main')).toContain('「数据备份」');
  await failure.click('text=用空数据库启动');
  await failure.getByRole('button', { name: '登录' }).waitFor();
  expect(await failure.getByRole('dialog').count()).toBe(0);
  await damaged.stop();

  const drive = join(userData, '..', '移动硬盘');
  // Names a directory that does not exist yet, as with a drive that is not plugged in.
  writeFileSync(join(userData, 'data-path.json'), JSON.stringify({ dataDir: drive }));
  const application = startApplication({ userData });
  const page = await application.page();
  const dialog = page.getByRole('dialog', { name: '找不到数据目录' });
  // [^]* also matches line breaks, so the text must name the missing directory first and then the
  // user data directory, where work goes meanwhile.
  expect(await dialog.innerText()).toMatch(new RegExp(`${drive}[^]*${userData}`));
  mkdirSync(drive);
  writeFileSync(join(drive, '.trellisk-data'), '');
  const restarted = await afterRestart({ application }, () => dialog.getByRole('button', { name: '重新启动' }).click());
  expect(await restarted.evaluate(() => api.dataDir.get())).toBe(drive);
  await startApplication({ userData, args: ['--quit'] }).ended;
  await application.stop();
});

test('without a browser the start ends with a sentence that says what to install, on the console and in a dialog', async () => {
  const userData = newUserData();
  const shown = join(userData, 'shown.txt');
  // A shell script under the name of the dialog program writes its arguments to shown.txt, one per
  // line. PATH holds only this folder, so the script is what a search for zenity finds there, and
  // mode 0o755 makes it executable.
  writeFileSync(join(userData, 'zenity'), `#!/bin/sh\nprintf '%s\\n' "$@" > "${shown}"\n`, { mode: 0o755 });
  const application = startApplication({ userData, env: { PATH: userData } });
  expect(await application.ended).toBe(1);
  // $ without the m flag matches only at the very end, so the sentence must be the last line of
  // the output.
  expect(application.output()).toMatch(/\n没有找到可用的浏览器。请安装 Chromium[^\n]*\n$/);
  expect(readFileSync(shown, 'utf8')).toContain('请安装 Chromium');
});

const title = `a window on a display (needs ${missingPrograms.join(', ') || 'nothing more'})`;
// Missing programs skip this group on a developer's machine. With CI set it runs all the same, so
// a lack there shows as a failure.
describe.skipIf(missingPrograms.length > 0 && !process.env.CI)(title, () => {
  let display: Display;
  beforeAll(async () => {
    display = await startDisplay();
  });
  afterAll(() => display.stop());

  test('it opens at its size, keeps its minimum, minimises instead of closing when asked to, and comes back', async () => {
    const application = startApplication({ env: display.env });
    const page = await application.page();
    const size = () => page.evaluate(() => [outerWidth, outerHeight]);
    await expect.poll(size).toEqual([1280, 800]);

    // The page cannot tell whether its window is minimised or maximised, so the state is read
    // through the browser's DevTools protocol.
    const devTools = await page.context().newCDPSession(page);
    const { windowId } = await devTools.send('Browser.getWindowForTarget');
    const state = async () => (await devTools.send('Browser.getWindowBounds', { windowId })).bounds.windowState;
    // 700 by 400 lies below the minimum in both directions, so the window must settle at 960 by
    // 600. String joins the two numbers with a comma for the comparison.
    await devTools.send('Browser.setWindowBounds', { windowId, bounds: { width: 700, height: 400 } });
    await waitFor(async () => String(await size()) === '960,600', 'the minimum size');

    await page.evaluate(() => api.settings.invoke('set', 'window_close_behavior', 'minimize'));
    await page.evaluate(() => api.window.close());
    await waitFor(async () => (await state()) === 'minimized', 'the window to minimise');

    const second = startApplication({ userData: application.userData, env: display.env });
    // The second start only wakes the running application and then ends with 0.
    expect(await second.ended).toBe(0);
    await waitFor(async () => (await state()) === 'normal', 'the window to come back');
    await page.evaluate(() => api.window.maximize());
    await waitFor(async () => (await state()) === 'maximized', 'the window to maximise');

    await page.evaluate(() => api.settings.invoke('set', 'window_close_behavior', 'close-window'));
    // With close-window the window goes but the application stays, so the next start again ends
    // with 0 and the first application shows a new page.
    await endWindow(page, () => page.evaluate(() => api.window.close()));
    expect(await startApplication({ userData: application.userData, env: display.env }).ended).toBe(0);
    const reopened = await application.page();
    expect(await reopened.evaluate(() => api.dataDir.get())).toBe(application.userData);
    await application.stop();
    await noProcessLeft(application.userData);
  });
});
