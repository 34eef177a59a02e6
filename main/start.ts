// The entry point of the back end: the order of start and quit.
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { WINDOW_HOST } from '#bridge/back/access';
import { createPageFiles, sendBridgeScript } from '#bridge/back/pages';
import { type Route, type Server, startServer, WAITING_PATH } from '#bridge/back/server';
import { type StartFailure, sendStartFailure } from '#bridge/back/startFailure';
import { messageOf } from '#common/errors';
import { toServerUrl } from '#common/localFile';
import { HELD_FILES, LOGIN_SECRET } from '#common/protocol/boot';
import { type AskingWindow, withWindow } from '#common/protocol/operations';
import { createDialogs } from '#desktop/dialogs';
import { askRunning, type Command, type InstanceLock, takeLockAs } from '#desktop/lock';
import { openExternal, openPath, showErrorBox, showItemInFolder } from '#desktop/opening';
import { type Resumed, startAgain, takeResumed } from '#desktop/relaunch';
import { createSecretStore } from '#desktop/secrets';
import { type ApplicationWindow, createApplicationWindow } from '#desktop/window';
import { provideDesktop } from './core/desktop';
import { passGate } from './core/gate';
import { applicationRoot, applicationVersion } from './core/installation/application';
import { isPackaged, readEnvironment } from './core/installation/environment';
import { tellFullDrive } from './core/installation/fullDrive';
import { createAppIcon } from './core/installation/icon';
import { getRuntimeConfig, loadRuntimeConfig } from './core/installation/runtimeConfig';
import { getDesktopDir, getUserDataDir } from './core/installation/userData';
import { registerWindow } from './core/windows';

/** How long a relaunched process waits for the one before it. */
const PREDECESSOR_ENDS_WITHIN_MS = 15_000;

const KEYRING_MAY_TAKE_MS = 20;

/** Requests that touch neither records nor files, and so need not wait while files are moved. */
const PASS_THE_GATE = /^(desktop|window|app):/;

/** Read at once: an update may replace the files under this process. */
const version = applicationVersion();
const onlyQuits = process.argv.includes('--quit');
const isHeadless = readEnvironment('TRELLISK_HEADLESS') === '1';
const hasWindow =
  isHeadless || process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);

const secrets = createSecretStore({
  folder: getDesktopDir(),
  userData: getUserDataDir(),
  useFile: Boolean(readEnvironment('TRELLISK_USER_DATA')), // such runs leave nothing in the user's keyring
});

let lock: InstanceLock;
let server: Server;
let window: ApplicationWindow | undefined;
let services: typeof import('./services') | undefined;
let startFailure: StartFailure | undefined;
let isQuitting = false;
let tellTried = () => {};
/** Settles with the first attempt to start the services: a tab that stayed open over a relaunch asks for its page earlier. */
const tried = new Promise<void>((resolve) => {
  tellTried = resolve;
});

async function tryToStartServices() {
  try {
    services = await import('./services');
    await services.startServices();
    startFailure = undefined;
  } catch (error) {
    const { reason, isDriveFull } = explain(error);
    startFailure = { reason, offersEmptyStore: !isDriveFull && Boolean(services?.tellsOfDamage(error)) };
  }
  tellTried();
}

/** On a full drive everything fails with a reason of its own, and none names the drive. */
function explain(error: unknown) {
  const reason = messageOf(error);
  console.error(reason);
  try {
    const fullDrive = tellFullDrive([getDesktopDir(), services?.getDataDir() ?? getUserDataDir()]);
    if (fullDrive) console.error(fullDrive);
    return { reason: fullDrive ?? reason, isDriveFull: Boolean(fullDrive) };
  } catch {
    return { reason, isDriveFull: false }; // no directory is known: that is the failure itself
  }
}

async function quit(relaunch?: Resumed) {
  if (isQuitting) return;
  isQuitting = true;
  await services?.stopServices().catch((error) => console.error('Stopping the services failed:', error));
  await window?.quit();
  server?.close();
  lock.release();
  if (relaunch) startAgain(relaunch);
  else services?.installAtQuit();
  process.exit(0);
}

/** The window that a page stands in; a browser tab has none of ours. */
function windowOf(asking: AskingWindow): ApplicationWindow {
  if (asking.kind === 'window' && window) return window;
  throw new Error('浏览器标签页中无法使用此功能，请在应用窗口中操作。');
}

provideDesktop({
  ...createDialogs({ answersFile: readEnvironment('TRELLISK_DIALOGS') }),
  openPath,
  showItemInFolder,
  openExternal,
  minimize: async (asking) => windowOf(asking).minimize(),
  toggleMaximize: async (asking) => windowOf(asking).toggleMaximize(),
  close: async (asking) => windowOf(asking).close(),
  quit: () => quit(),
  restart: () => quit({ tabSecret: server.access.tabSecret }),
});

/** What only the page's first script asks. */
const desktopOperations = {
  getSecret: (name: string) => secrets.get(name),
  setSecret: (name: string, value: string) => secrets.set(name, value),
  removeSecret: (name: string) => secrets.remove(name),
  openOutside: openExternal,
  resized: withWindow((asking) => windowOf(asking).keepMinimumSize()),
  pathOf: withWindow((asking, key: string) => windowOf(asking).pathOf(HELD_FILES, key)),
};

/** What the first page waits for. It comes with the page unless the keyring takes its time; then the page asks for it. */
function recallLogin(): Promise<Record<string, string | null>> {
  const recalled = secrets.get(LOGIN_SECRET).then((token) => ({ [LOGIN_SECRET]: token }));
  return Promise.race([recalled, pause(KEYRING_MAY_TAKE_MS, {})]);
}

function announceTab() {
  const address = server.access.newTabAddress();
  return `在本机的浏览器中打开：${address}`;
}

async function answerOtherStart(command: Command): Promise<string> {
  if (command === 'version') return version;
  if (command === 'quit') {
    setImmediate(quit);
    return '正在退出。';
  }
  if (!startFailure) void services?.backUpWhenDue(); // to the user this is a start like any other
  if (!window) return announceTab();
  await window.show();
  return '应用已在运行，已切换到它的窗口。';
}

/** A small text that an earlier start has kept; "" when there is none that can be read. */
function recall(file: string): string {
  try {
    return readFileSync(file, 'utf8');
  } catch {
    return '';
  }
}

/** For what the next start can make anew: it must not stop this one. */
function keep(file: string, text: string) {
  try {
    writeFileSync(file, text);
  } catch (error) {
    console.warn(messageOf(error));
  }
}

/** Cookies ignore ports, so a tab's cookie needs a host name that no other program on this machine uses. */
function tabHostName(folder: string): string {
  const file = join(folder, 'tab-host');
  const kept = recall(file);
  if (/^[\w-]+\.localhost$/.test(kept)) return kept;
  const made = `${crypto.randomUUID()}.localhost`;
  keep(file, made);
  return made;
}

/** For the buttons of a start that has failed. A mere address, which any reply can name, must do nothing. */
function onFailedStart(route: Route): Route {
  return (request, response, ...rest) =>
    request.method === 'POST' && startFailure ? route(request, response, ...rest) : response.writeHead(404).end();
}

async function start() {
  const folder = getDesktopDir();
  const resumed = takeResumed();
  if (onlyQuits) {
    console.log((await askRunning(folder, 'quit')) ?? '应用没有在运行。');
    return;
  }
  const taken = await takeLockAs(version, folder, resumed ? PREDECESSOR_ENDS_WITHIN_MS : 0);
  if (!taken) {
    console.log((await askRunning(folder, 'show')) ?? '应用刚刚退出，请再启动一次。');
    return;
  }
  lock = taken;
  secrets.readAhead(LOGIN_SECRET);
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => quit());

  const pages = join(applicationRoot(), 'build', 'pages');
  const instance = crypto.randomUUID();
  let sendPage = createPageFiles(pages);
  server = await startServer({
    // A browser tab keeps its origin, and what pages stored there, as long as the port of the last run is free.
    preferredPort: Number(recall(join(folder, 'port'))) || 0,
    tabHostName: tabHostName(folder),
    tabSecret: resumed?.tabSecret,
    instance,
    appName: getRuntimeConfig().appName,
    isForeignSocket: (request) => request.headers['sec-websocket-protocol'] === 'vite-hmr',
    operations: () => ({ ...services?.operations, desktop: desktopOperations }),
    enter: (channel, run) => (PASS_THE_GATE.test(channel) ? run() : passGate(run)),
    windowOpened: registerWindow,
    routes: {
      '/bridge.js': async (_request, response, _url, visitor) =>
        sendBridgeScript(response, pages, {
          kind: visitor,
          instance,
          platform: process.platform === 'win32' ? 'windows' : process.platform,
          runtimeConfig: loadRuntimeConfig(),
          secrets: await recallLogin(),
        }),
      '/icon.png': (_request, response) => {
        const { type, bytes } = createAppIcon();
        response.writeHead(200, { 'Content-Type': type }).end(bytes);
      },
      '/file': (request, response, url) => services?.serveStoredFile(request, response, url.searchParams),
      '/relay': (request, response, url) => services?.serveRelay(request, response, url.searchParams),
      '/start/retry': onFailedStart(async (_request, response) => {
        await tryToStartServices();
        response.writeHead(303, { Location: '/' }).end();
      }),
      '/start/anew': onFailedStart(async (_request, response) => {
        if (startFailure?.offersEmptyStore) services?.setDatabaseAside();
        await tryToStartServices();
        response.writeHead(303, { Location: '/' }).end();
      }),
      '/start/quit': onFailedStart((_request, response) => {
        response.end();
        void quit();
      }),
      '/': async (request, response, url) => {
        await tried;
        if (startFailure) sendStartFailure(response, getRuntimeConfig().appName, startFailure);
        else await sendPage(request, response, url.pathname);
      },
    },
  });
  if (!isPackaged() && process.argv.includes('--dev')) {
    const { createLivePages } = await import('#bridge/back/livePages');
    sendPage = await createLivePages(applicationRoot(), server.http);
  }
  keep(join(folder, 'port'), String(server.port));

  if (hasWindow) {
    const profile = join(folder, 'browser');
    const hasDebuggingPort = readEnvironment('TRELLISK_DEVTOOLS') === '1';
    if (hasDebuggingPort) console.log(`browser profile: ${profile}`);
    window = createApplicationWindow({
      profile,
      isHeadless,
      hasDebuggingPort,
      server: {
        host: WINDOW_HOST,
        port: server.port,
        cookie: { name: 'trellisk', value: server.access.windowSecret },
        waitingPath: WAITING_PATH,
        expectWindow: server.expectWindow,
        letIn: server.letIn,
      },
      cloudHost: URL.canParse(getRuntimeConfig().apiDomain) ? new URL(getRuntimeConfig().apiDomain).host : '',
      closeBehavior: () => services?.getWindowCloseBehavior() ?? 'close-window',
      openExternal: (address) => openExternal(address).catch((error) => console.error(error.message)),
      serverAddressOf: toServerUrl,
      closed: () => {
        server.windowHasClosed();
        if (startFailure) void quit();
      },
    });
  }
  await Promise.all([window?.prepare(), tryToStartServices(), server.loadConnections()]);
  lock.serve(answerOtherStart);
  if (window) await window.show();
  else console.log(announceTab());
  void services?.trustSystemCertificates();
}

// One forgotten failure must not end everything that the user is doing, nor a line that nobody reads any more.
process.on('unhandledRejection', (error) => console.error('Nobody has handled:', error));
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

start().catch(async (error) => {
  const { reason } = explain(error);
  if (!onlyQuits) await showErrorBox(getRuntimeConfig().appName, reason); // a setup program says it in its own box
  process.exit(1);
});
