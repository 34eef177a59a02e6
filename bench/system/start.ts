// The start of the application beside the bare browser, and the way from one page to the next.
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { startTestCloud } from '#cloud-standin/testing';
import { findBrowsers } from '#desktop/browsers';
import { newUserData, startApplication, waitFor } from '#e2e/application';
import { type Display, startDisplay } from '#e2e/display';
import { median } from '../tools';
import { fillLargeStore } from './largeStore';

/**
 * An odd number, so the median is a round that was really measured. With 7, compare runs eight
 * rounds, 0 to 7, and drops round 0.
 */
const ROUNDS = 7;

/** When the page first showed something, on the clock of this machine. */
async function firstContent(page: Page): Promise<number> {
  // The function runs inside the page, so it can use nothing from this module. timeOrigin plus
  // startTime gives milliseconds since 1970, which is what lets callers subtract a Date.now()
  // taken in this process.
  return page.evaluate(async () => {
    const found = () => performance.getEntriesByName('first-contentful-paint')[0];
    // The paint may still lie ahead when we get hold of the page. Looking every 5 ms doesn't blur
    // the result, since the entry keeps its own time.
    while (!found()) await new Promise((next) => setTimeout(next, 5));
    return performance.timeOrigin + (found()?.startTime ?? 0);
  });
}

/** When the scripts had drawn the page; what is painted before that is the frame of the last start. */
async function drawnByScripts(page: Page): Promise<number> {
  // Gives undefined until the page has made its entry named 'drawn', and the time of the first one
  // after that.
  const found = () =>
    performance.getEntriesByName('drawn').map(({ startTime }) => performance.timeOrigin + startTime)[0];
  return waitFor(() => page.evaluate(found), 'the scripts');
}

/** A small text in the bare browser, in app mode and on a profile that has been used before. */
async function startBareBrowser(profile: string, env: NodeJS.ProcessEnv): Promise<number> {
  const file = join(profile, 'DevToolsActivePort');
  // The browser writes its port into this file. One left from the round before would be read as
  // the new port, so it has to go before the browser starts.
  rmSync(file, { force: true });
  const started = Date.now();
  const args = [
    `--user-data-dir=${profile}`,
    '--remote-debugging-port=0',
    '--no-first-run',
    '--app=data:text/html,<p>page',
  ];
  // Chromium refuses to run as root with its sandbox on. getuid doesn't exist on Windows, hence
  // the optional call.
  const child = spawn(findBrowsers()[0] as string, process.getuid?.() === 0 ? ['--no-sandbox', ...args] : args, {
    env: { ...process.env, ...env },
    stdio: 'ignore',
  });
  // The port stands on the first line. A missing file gives false and an empty one gives '', so
  // both count as not ready yet.
  const port = await waitFor(() => existsSync(file) && readFileSync(file, 'utf8').split('\n')[0], 'the browser');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await waitFor(() => browser.contexts()[0]?.pages()[0], 'its page');
  // Connecting over the debugging port takes time too, but doesn't count: the page itself says
  // when it painted.
  const painted = (await firstContent(page)) - started;
  // The listener is there before the kill, so the exit can't be missed. Waiting for it keeps the
  // next round from starting on a profile that is still in use.
  const ended = new Promise((resolve) => child.once('exit', resolve));
  child.kill();
  await ended;
  return painted;
}

/** A cloud that takes every connection and never says a word. */
async function startSilentCloud() {
  const server = createServer(() => {});
  // Port 0 lets the system choose a free one, which is known only once the server listens.
  await new Promise<void>((listening) => server.listen(0, '127.0.0.1', listening));
  return { url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`, stop: () => void server.close() };
}

/**
 * One complete start and stop, answering the milliseconds until the page showed something.
 */
type Start = () => Promise<number>;

/** Both starts in turn, so that whatever slows the machine slows both. */
export async function compare(
  measure: (display: Display) => Promise<{ own: Start; reference: Start; end(): unknown }>,
) {
  // Both sides get the same display, and it outlives them: end() runs before the display stops.
  const display = await startDisplay();
  const { own, reference, end } = await measure(display);
  const values: number[] = [];
  const references: number[] = [];
  for (let round = 0; round <= ROUNDS; round++) {
    // The second start begins only after the first has ended, so the two never compete for the
    // machine.
    const measured = [await own(), await reference()] as const;
    if (round === 0) continue; // the browsers' profiles are made in the first round
    values.push(measured[0]);
    references.push(measured[1]);
  }
  await end();
  display.stop();
  return { value: median(values), reference: median(references), unit: 'ms' };
}

/** An installation in use; with a login, its start leads to the frame. */
export async function installation(display: Display, cloud: string, token?: string, until = firstContent) {
  const userData = newUserData();
  // Node.js reads extra certificates before our first line runs, and only some development machines name any.
  const env = { ...display.env, TRELLISK_CLOUD: cloud, NODE_EXTRA_CA_CERTS: '' };
  // The login is stored by a start of its own, which ends before any measured one. Later starts
  // find it in the user data, as they would in daily use.
  if (token) {
    const application = startApplication({ userData, env });
    await (await application.page()).evaluate((value) => desktop.secrets.set('cloud_token', value), token);
    await application.stop();
  }
  return {
    userData,
    async start() {
      const started = Date.now();
      const application = startApplication({ userData, env });
      const page = await application.page();
      // The time is fixed here. The two waits that follow only make sure the start went through to
      // the end, and add nothing to the result.
      const painted = (await until(page)) - started;
      await drawnByScripts(page);
      // The text differs with the login, so a start that ends on the wrong page fails instead of
      // giving a number.
      await page.getByText(token ? '设置' : '登录账号').waitFor();
      await application.stop();
      return painted;
    },
    // Removes the folder around the user data, so newUserData has to give a path whose parent
    // belongs to this installation alone.
    remove: () => rmSync(join(userData, '..'), { recursive: true, force: true }),
  };
}

/**
 * until decides which moment ends our own start; the bare browser is timed to its first content
 * either way.
 */
async function besideBareBrowser(isSignedIn: boolean, until = firstContent) {
  const compared = await compare(async (display) => {
    const cloud = await startTestCloud();
    const profile = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
    const token = isSignedIn ? await cloud.signIn() : undefined;
    const { start, remove } = await installation(display, cloud.url, token, until);
    return {
      own: start,
      // The same profile serves every round, so after round 0 the bare browser also starts on one
      // already in use.
      reference: () => startBareBrowser(profile, display.env),
      async end() {
        rmSync(profile, { recursive: true, force: true });
        remove();
        await cloud.stop();
      },
    };
  });
  return { ...compared, aim: 'at most 1.3 times the bare browser' };
}

async function besideAnsweringCloud() {
  // The silent cloud can't hand out a login, so both installations carry the token of the one that
  // answers. They differ only in the address they are given.
  const compared = await compare(async (display) => {
    const [cloud, silent] = await Promise.all([startTestCloud(), startSilentCloud()]);
    const token = await cloud.signIn();
    const [unheard, heard] = [
      await installation(display, silent.url, token),
      await installation(display, cloud.url, token),
    ];
    return {
      own: unheard.start,
      reference: heard.start,
      async end() {
        unheard.remove();
        heard.remove();
        silent.stop();
        await cloud.stop();
      },
    };
  });
  return { ...compared, aim: 'at most 1.2 times the start with a cloud that answers' };
}

async function besideEmptyStore() {
  const compared = await compare(async (display) => {
    const cloud = await startTestCloud();
    const token = await cloud.signIn();
    const [large, empty] = [
      await installation(display, cloud.url, token),
      await installation(display, cloud.url, token),
    ];
    // The store is filled after the start that saved the login has ended and before the first
    // measured one. The other installation stays as that start left it.
    fillLargeStore(large.userData);
    return {
      own: large.start,
      reference: empty.start,
      async end() {
        large.remove();
        empty.remove();
        await cloud.stop();
      },
    };
  });
  return { ...compared, aim: 'at most 1.1 times the start with an empty store' };
}

async function longestTaskBetweenPages() {
  const cloud = await startTestCloud();
  const application = startApplication({ env: { TRELLISK_CLOUD: cloud.url } });
  const page = await application.page();
  // The token is set in a running page, so only the reload brings up the frame that goes with it.
  await page.evaluate((token) => desktop.secrets.set('cloud_token', token), await cloud.signIn());
  await page.reload();
  await page.getByText('设置').waitFor();
  // The groups are opened before the observer exists, so their clicks don't count as tasks between
  // pages.
  for (const group of ['AI 创作', '我的创作', '扩展能力']) await page.getByRole('button', { name: group }).click();
  const value = await page.evaluate(async () => {
    // The 0 keeps Math.max from answering -Infinity when no long task was seen.
    const tasks: number[] = [0];
    new PerformanceObserver((list) => tasks.push(...list.getEntries().map((entry) => entry.duration))).observe({
      type: 'longtask', // those above 50 ms
    });
    for (const link of document.querySelectorAll<HTMLElement>('nav a')) {
      link.click();
      // The pause gives each page time to draw and the observer time to report before the next
      // click.
      await new Promise((next) => setTimeout(next, 200));
    }
    return Math.max(...tasks);
  });
  await application.stop();
  await cloud.stop();
  return { value, unit: 'ms', aim: 'no task above 50 ms, which shows as 0' };
}

export const measurements = [
  { name: 'from the start to the painted login page', run: () => besideBareBrowser(false) },
  { name: 'from the start to the painted frame with a held login', run: () => besideBareBrowser(true) },
  {
    name: 'the same start until the scripts have taken the frame over',
    // The spread comes first, so this aim replaces the one about the bare browser. The start then
    // waits for the scripts twice, and the second wait finds the entry already there.
    run: async () => ({ ...(await besideBareBrowser(true, drawnByScripts)), aim: 'soon after the painted frame' }),
  },
  { name: 'the same start with 100,000 pictures, 50,000 chunks and 1,000 videos', run: besideEmptyStore },
  { name: 'the same start while the cloud never answers', run: besideAnsweringCloud },
  { name: 'the longest task between two menu entries', run: longestTaskBetweenPages },
];
