// Finds the Chromium-family browsers of this machine and starts one that can be steered.

import { type ChildProcess, spawn } from 'node:child_process';
import { accessSync, constants, existsSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, join } from 'node:path';
import type { Readable, Writable } from 'node:stream';
import { messageOf } from '#common/errors';
import { membersOf, parseRecord } from '#common/loose';
import { connectDevTools, type DevTools } from './devtools';

/**
 * In order of preference: the search goes through the whole PATH for one name before it turns to
 * the next.
 */
const ON_PATH = [
  'chromium',
  'chromium-browser',
  'google-chrome',
  'google-chrome-stable',
  'microsoft-edge',
  'microsoft-edge-stable',
  'brave-browser',
];
/**
 * Each name serves twice, for the bundle and for the program in it:
 * Chromium.app/Contents/MacOS/Chromium.
 */
const ON_MACOS = ['Google Chrome', 'Chromium', 'Microsoft Edge', 'Brave Browser'];
const ON_WINDOWS = [
  'Google\\Chrome\\Application\\chrome.exe',
  'Microsoft\\Edge\\Application\\msedge.exe',
  'Chromium\\Application\\chrome.exe',
  'BraveSoftware\\Brave-Browser\\Application\\brave.exe',
];

const READY_WITHIN_MS = 20_000;

/**
 * Ending a browser takes both: the connection to ask it, and the process to see that it has gone.
 */
export interface RunningBrowser {
  process: ChildProcess;
  devTools: DevTools;
}

/**
 * Lists the installed candidates in the order in which startBrowser tries them. On macOS and
 * Windows the folder ranks before the browser, elsewhere the browser's name ranks before the
 * folder. The list is empty when nothing is found.
 */
export function findBrowsers(): string[] {
  if (process.platform === 'darwin') {
    const folders = ['/Applications', join(homedir(), 'Applications')];
    const programs = ON_MACOS.map((name) => `${name}.app/Contents/MacOS/${name}`);
    return folders.flatMap((folder) => programs.map((path) => join(folder, path))).filter(existsSync);
  }
  if (process.platform === 'win32') {
    const folders = [process.env.PROGRAMFILES, process.env['PROGRAMFILES(X86)'], process.env.LOCALAPPDATA];
    return folders.flatMap((folder) => ON_WINDOWS.map((path) => join(folder ?? '', path))).filter(existsSync);
  }
  const folders = (process.env.PATH ?? '').split(delimiter);
  return ON_PATH.flatMap((name) => {
    // At most one program for each name, the first in PATH order, as a shell would choose.
    const found = folders.map((folder) => join(folder, name)).find(isProgram);
    return found ? [found] : [];
  });
}

function isProgram(path: string): boolean {
  try {
    // Reports a missing file or a missing right by throwing, hence the catch.
    accessSync(path, constants.X_OK);
    return true;
  } catch {
    return false;
  }
}

/** Only writing tells, and a browser that cannot write here ends without a word. */
function tryWriting(profile: string) {
  // Creates the profile folder as well, and accepts one that exists. prepareProfile relies on the
  // Default folder being there.
  mkdirSync(join(profile, 'Default'), { recursive: true });
  const probe = join(profile, 'writable');
  writeFileSync(probe, '');
  rmSync(probe);
}

/**
 * The browser would offer to save passwords outside the protected storage, and ask its maker about each one that is
 * entered, keys of model services too.
 */
function prepareProfile(profile: string) {
  const preferences = join(profile, 'Default', 'Preferences');
  // Missing preferences, or a text that yields no record, count as empty, so the file is then
  // built anew.
  const held = existsSync(preferences) ? (parseRecord(readFileSync(preferences, 'utf8')) ?? {}) : {};
  const heldProfile = membersOf(held.profile);
  // This value is also the sign that the profile has been prepared: later starts leave the file as
  // the browser keeps it.
  if (heldProfile.password_manager_leak_detection === false) return;
  const settings = {
    ...held,
    credentials_enable_service: false,
    profile: { ...heldProfile, password_manager_enabled: false, password_manager_leak_detection: false },
  };
  // Written beside the old file and then renamed over it, so that an interruption while writing
  // cannot leave half a file under the real name.
  writeFileSync(`${preferences}.new`, JSON.stringify(settings));
  renameSync(`${preferences}.new`, preferences);
}

/**
 * Starts one program and resolves only after it has answered a first command. If it cannot be
 * started, ends early or stays silent for 20 seconds, it is killed and the promise rejects with
 * the reason.
 */
async function start(program: string, profile: string, args: string[]): Promise<RunningBrowser> {
  const child = spawn(
    program,
    [
      '--remote-debugging-pipe',
      `--user-data-dir=${profile}`,
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-quic',
      '--disable-sync',
      '--disable-background-networking',
      '--disable-component-update',
      '--disable-background-timer-throttling',
      '--disable-backgrounding-occluded-windows',
      '--disable-renderer-backgrounding',
      '--hide-crash-restore-bubble',
      '--disable-features=Translate,AutofillServerCommunication',
      '--lang=zh-CN',
      '--accept-lang=zh-CN,zh,en',
      ...args,
    ],
    {
      stdio: ['ignore', 'ignore', 'ignore', 'pipe', 'pipe'],
      env: { ...process.env, LANGUAGE: 'zh_CN' }, // the browser's own message boxes follow it
    },
  );
  // With a debugging pipe the browser reads commands from descriptor 3 and writes its answers to
  // descriptor 4, so seen from here the first is writable and the second readable.
  const devTools = connectDevTools(child.stdio[3] as Writable, child.stdio[4] as Readable);
  let timer: NodeJS.Timeout | undefined;
  try {
    // Whichever comes first decides; the listeners that remain have no effect on a settled
    // promise.
    await new Promise((resolve, reject) => {
      child.once('error', reject);
      child.once('exit', (code) => reject(new Error(`ended with code ${code}`)));
      timer = setTimeout(() => reject(new Error('cannot be steered')), READY_WITHIN_MS);
      devTools.send('Browser.getVersion').then(resolve, () => {}); // the exit above tells more
    });
    return { process: child, devTools };
  } catch (error) {
    // A silent browser would otherwise run on and hold the profile that the next candidate needs.
    child.kill('SIGKILL');
    throw error;
  } finally {
    // A pending timer would keep the event loop alive for the rest of the 20 seconds.
    clearTimeout(timer);
  }
}

/** Starts the first browser that can be steered. */
export async function startBrowser(profile: string, args: string[]): Promise<RunningBrowser> {
  // Done once before the search, because all candidates share this profile and would fail on it
  // alike.
  try {
    tryWriting(profile);
    prepareProfile(profile);
  } catch (error) {
    throw new Error(`浏览器的配置目录 ${profile} 无法写入：${messageOf(error)}`, { cause: error });
  }
  const tried: string[] = [];
  for (const program of findBrowsers()) {
    try {
      // The await matters: without it a rejection would go straight to the caller and no further
      // browser would be tried.
      return await start(program, profile, args);
    } catch (error) {
      tried.push(`${program}（${messageOf(error)}）`);
    }
  }
  const advice = process.platform === 'linux' ? '，例如 sudo apt-get install chromium' : '';
  // An empty list means that no browser was found; otherwise the message names each one tried with
  // its reason.
  throw new Error(
    tried.length
      ? `无法打开应用窗口。已尝试：${tried.join('、')}。请安装 Chromium、Chrome 或 Edge${advice}。`
      : `没有找到可用的浏览器。请安装 Chromium、Chrome 或 Edge${advice}。`,
  );
}

/** Asks a browser to end, and settles once it has. */
export async function endBrowser({ process, devTools }: RunningBrowser): Promise<void> {
  // A process that has ended emits no further exit event, so waiting for one would hang. Both
  // values are null only while it runs.
  if (process.exitCode !== null || process.signalCode !== null) return;
  // Listens before asking, so that a quick exit is not missed.
  const ended = new Promise((resolve) => process.once('exit', resolve));
  // The connection may break before the answer arrives; only the exit counts, so a failure here is
  // ignored.
  devTools.send('Browser.close').catch(() => {});
  // A browser that does not react within three seconds is killed, which also brings about the exit
  // awaited below.
  const timer = setTimeout(() => process.kill('SIGKILL'), 3000);
  await ended;
  clearTimeout(timer);
}
