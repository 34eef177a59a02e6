// Starts the application for a test, on folders of its own, and drives its real window.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type Browser, chromium, type Page } from 'playwright-core';
import { applicationRoot } from '#main/core/installation/application';
import { keepNotices } from './notices';
import { followRequests } from './requests';

export const root = applicationRoot();

export interface ApplicationOptions {
  /** A folder of an earlier start, to start over it again; otherwise a new one. */
  userData?: string;
  env?: Record<string, string>;
  args?: string[];
  /** Another build's entry point */
  program?: string;
  /** Another Node.js than the tests' own */
  node?: string;
  /** The answers of native dialogs, in order. */
  dialogs?: unknown[];
}

export interface Application {
  process: ChildProcess;
  userData: string;
  /** All that it has printed so far. */
  output(): string;
  /** The first match of what it prints, now or later. */
  printed(pattern: RegExp): Promise<RegExpMatchArray>;
  /** The page in its window. */
  page(): Promise<Page>;
  /** Replaces the answers of the dialogs to come; it must have been started with `dialogs`. */
  answerDialogs(...answers: unknown[]): void;
  /** Settles with the exit code. */
  ended: Promise<number | null>;
  /** Ends it, and removes its folders when they were made for it. */
  stop(): Promise<void>;
}

/** A limit only ends what waits in vain: no test depends on how fast anything is. */
export const PATIENCE_MS = 120_000;

export async function waitFor<T>(find: () => T | Promise<T>, what: string): Promise<NonNullable<T>> {
  const until = Date.now() + PATIENCE_MS;
  for (;;) {
    const found = await find();
    if (found) return found;
    if (Date.now() > until) throw new Error(`Waited in vain for ${what}`);
    await new Promise((done) => setTimeout(done, 20));
  }
}

/** Settles once no process names this folder any more; those of a browser end a moment after it. */
export async function noProcessLeft(folder: string): Promise<void> {
  await waitFor(() => spawnSync('pgrep', ['-f', folder]).stdout.length === 0, 'the last process to end');
}

/** The folder of an installation whose data directory is chosen, or of one that was never started. */
export function newUserData({ isFirstLaunch = false } = {}): string {
  const folder = join(mkdtempSync(join(tmpdir(), 'trellisk-e2e-')), 'data');
  mkdirSync(folder);
  if (!isFirstLaunch) writeFileSync(join(folder, 'data-path.json'), '{}');
  return folder;
}

export function startApplication(options: ApplicationOptions = {}): Application {
  const userData = options.userData ?? newUserData();
  rmSync(debuggingPortFile(userData), { force: true }); // an earlier start's port is no longer open
  const answers = join(userData, '..', 'dialogs.json');
  const answerDialogs = (...list: unknown[]) => writeFileSync(answers, JSON.stringify(list));
  if (options.dialogs) answerDialogs(...options.dialogs);
  const child = spawn(
    options.node ?? process.execPath,
    [options.program ?? join(root, 'build/main/start.js'), ...(options.args ?? [])],
    {
      env: {
        ...process.env,
        TRELLISK_USER_DATA: userData,
        TRELLISK_HEADLESS: '1',
        TRELLISK_DEVTOOLS: '1',
        TRELLISK_CLOUD: 'http://127.0.0.1:9', // nobody listens there; tests that need a cloud bring one
        ...(options.dialogs && { TRELLISK_DIALOGS: answers }),
        ...options.env,
      },
      stdio: ['ignore', 'pipe', 'pipe'],
    },
  );
  let text = '';
  const add = (data: Buffer) => {
    text += data;
  };
  child.stdout.on('data', add);
  child.stderr.on('data', add);
  const ended = new Promise<number | null>((resolve) => child.on('close', resolve));
  let browser: Browser | undefined;

  const application: Application = {
    process: child,
    userData,
    ended,
    answerDialogs,
    output: () => text,
    printed: (pattern) => waitFor(() => text.match(pattern), `${pattern} in:\n${text}`),
    page() {
      return waitFor(async () => {
        if (!browser?.isConnected()) browser = await connectBrowser(userData);
        return browser && pageOf(browser);
      }, 'the window');
    },
    async stop() {
      await browser?.close().catch(() => {}); // only lets go of it
      child.kill('SIGTERM');
      await ended;
      if (!options.userData) rmSync(join(userData, '..'), { recursive: true, force: true });
    },
  };
  return application;
}

function debuggingPortFile(userData: string): string {
  return join(`${userData}-desktop`, 'browser', 'DevToolsActivePort');
}

/** None as long as there is no page yet, and when the browser is just ending. */
async function pageOf(browser: Browser): Promise<Page | undefined> {
  const isOpen = (found: Page) => /^http.*(?<!\/open)$/.test(found.url()); // there it waits for the services
  const page = browser.contexts()[0]?.pages().find(isOpen);
  if (!page) return;
  page.setDefaultTimeout(PATIENCE_MS);
  // Without a listener the driver would answer what the application holds, such as a close.
  page.on('dialog', () => {});
  followRequests(page);
  try {
    await page.waitForLoadState();
    await keepNotices(page);
    return page;
  } catch (error) {
    if (!page.isClosed()) throw error;
  }
}

/** The page of an application that was started in another way. */
export function connectPage(userData: string): Promise<Page> {
  return waitFor(async () => {
    const browser = await connectBrowser(userData);
    return browser && pageOf(browser);
  }, 'the window');
}

/** A browser that is just ending may take the connection and never answer. */
const CONNECTS_WITHIN_MS = 10_000;

async function connectBrowser(userData: string): Promise<Browser | undefined> {
  const file = debuggingPortFile(userData);
  const [port] = existsSync(file) ? readFileSync(file, 'utf8').split('\n') : [];
  if (!port) return;
  // The file of a browser that has gone stays until the next one writes its own.
  return chromium.connectOverCDP(`http://127.0.0.1:${port}`, { timeout: CONNECTS_WITHIN_MS }).catch(() => undefined);
}

/** Does what ends the window, and waits until its browser has gone too: the next one is another. */
export async function endWindow(page: Page, act: () => Promise<unknown>): Promise<void> {
  const ended = new Promise((resolve) => page.context().browser()?.once('disconnected', resolve));
  await act().catch((error) => {
    if (!page.isClosed()) throw error; // otherwise it had gone before it could answer
  });
  await ended;
}

/** The page of the next start, after an act that ends this one */
export async function afterRestart(
  { application }: { application: Application },
  act: (before: Page) => Promise<unknown>,
): Promise<Page> {
  const before = await application.page();
  await endWindow(before, () => act(before));
  return application.page();
}
