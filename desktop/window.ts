// The application's one window: a browser in app mode, steered over its DevTools.
import { setTimeout as pause } from 'node:timers/promises';
import { endBrowser, type RunningBrowser, startBrowser } from './browsers';
import type { Session } from './devtools';
import { createRequestRules, type RequestOptions } from './requests';

const SIZE = { width: 1280, height: 800 };
const MINIMUM = { width: 960, height: 600 };
const OPENS_WITHIN_MS = 30_000;
const GOES_WITHIN_MS = 3000;

interface WindowOptions extends Omit<RequestOptions, 'origin'> {
  profile: string;
  isHeadless: boolean;
  /** Also opens a debugging port on loopback, for tests. */
  hasDebuggingPort: boolean;
  /** The server under the host name that only this browser knows. */
  server: {
    host: string;
    port: number;
    cookie: { name: string; value: string };
    /** A path that sends the window on to its page once `letIn` is called, and refuses everybody at other times. */
    waitingPath: string;
    expectWindow(): void;
    letIn(): void;
  };
  /** Read at every close. */
  closeBehavior(): 'minimize' | 'close-window';
  closed(): void;
}

export interface ApplicationWindow {
  /** Opens the window already while the services start; it gets its page with `show`. */
  prepare(): Promise<void>;
  /** Opens the window, or restores and focuses the one that is open. */
  show(): Promise<void>;
  minimize(): Promise<void>;
  toggleMaximize(): Promise<void>;
  /** Closes as the close button does. */
  close(): Promise<void>;
  keepMinimumSize(): Promise<void>;
  /** The absolute path of a file that the page holds under `key`, "" when it has none. */
  pathOf(heldFiles: string, key: string): Promise<string>;
  /** Ends the browser with its window, whatever the close behaviour. */
  quit(): Promise<void>;
}

interface Page extends Session {
  targetId: string;
  windowId: number;
  /** Until then it may still go; a page that stays longer was only loading anew. */
  mayGoUntil: number;
}

export function createApplicationWindow(options: WindowOptions): ApplicationWindow {
  const origin = `http://${options.server.host}`;
  const waitingAddress = origin + options.server.waitingPath;
  const requests = createRequestRules({ ...options, origin });
  let browser: Promise<RunningBrowser> | undefined;
  let current: RunningBrowser | undefined;
  /** Settles when the browser before has ended: while it does, it would take over the next window and lose it. */
  let ended: Promise<void> | undefined;
  let page: Page | undefined;
  let opening: { resolve(): void; reject(error: Error): void } | undefined;
  let showing: Promise<void> | undefined;
  let isQuitting = false;

  function lost() {
    const wasOpen = Boolean(page);
    page = undefined;
    opening?.reject(new Error('The browser ended while its window was opening'));
    if (wasOpen) options.closed();
  }

  /** A browser and its window live and end together. */
  function end(ending: RunningBrowser) {
    if (ending !== current) return;
    browser = undefined;
    current = undefined;
    ended = endBrowser(ending);
    lost();
  }

  async function launch(): Promise<RunningBrowser> {
    await ended;
    const { host, port } = options.server;
    const started = await startBrowser(options.profile, [
      `--window-size=${SIZE.width},${SIZE.height}`,
      // Cookies ignore ports: under any other port the name must lead nowhere.
      `--host-resolver-rules=MAP ${host}:80 127.0.0.1:${port}, MAP ${host} ~NOTFOUND`,
      '--class=Trellisk',
      ...(options.isHeadless ? ['--headless', '--no-startup-window'] : [`--app=${waitingAddress}`, '--test-type']),
      ...(options.hasDebuggingPort ? ['--remote-debugging-port=0'] : []),
    ]);
    current = started;
    const { devTools } = started;
    devTools.on('Target.attachedToTarget', (target) => attached(started, target).catch(() => {}));
    for (const gone of ['Target.targetDestroyed', 'Target.targetCrashed']) {
      devTools.on(gone, ({ targetId }) => {
        if (targetId === page?.targetId) end(started);
      });
    }
    started.process.once('exit', () => end(started));
    await Promise.all([
      devTools.send('Target.setDiscoverTargets', { discover: true }),
      setCookie(started),
      requests.watchBrowser(devTools),
      devTools.send('Target.setAutoAttach', {
        autoAttach: true,
        waitForDebuggerOnStart: true,
        flatten: true,
        filter: [{ type: 'page' }],
      }),
      devTools.send('Browser.grantPermissions', {
        origin,
        permissions: ['clipboardReadWrite', 'clipboardSanitizedWrite', 'notifications'],
      }),
    ]);
    return started;
  }

  function running(): Promise<RunningBrowser> {
    browser ??= launch().catch((error) => {
      browser = undefined;
      throw error;
    });
    return browser;
  }

  interface Attached {
    sessionId: string;
    targetInfo: { targetId: string; openerId?: string };
  }

  async function attached({ devTools }: RunningBrowser, { sessionId, targetInfo }: Attached) {
    const session = devTools.session(sessionId);
    if (page || !opening || targetInfo.openerId) return refuseWindow(devTools, session, targetInfo);
    const { targetId } = targetInfo;
    const opened = { ...session, targetId, windowId: 0, mayGoUntil: 0 };
    page = opened;
    session.on('Page.javascriptDialogOpening', ({ type }) => {
      if (type === 'beforeunload') decideClose(opened).catch(() => {});
    });
    // The browser asks a page before closing it only once the user has touched it.
    const touch = () => session.send('Runtime.evaluate', { expression: '0', userGesture: true }).catch(() => {});
    session.on('Page.loadEventFired', touch);
    // A page that is on its way takes these as it arrives, and answers no sooner: letting it in must not wait for that.
    Promise.all([
      session.send('Page.enable'),
      requests.keepOnPage(session),
      session.send('Emulation.setLocaleOverride', { locale: 'zh-CN' }),
      session.send('Runtime.runIfWaitingForDebugger'),
    ]).then(touch, () => {});
    opened.windowId = (await devTools.send('Browser.getWindowForTarget', { targetId })).windowId;
    opening?.resolve();
  }

  /** There is never a second window; where it would have led opens in the system's browser. */
  function refuseWindow(devTools: Session, session: Session, { targetId, openerId }: Attached['targetInfo']) {
    const close = () => devTools.send('Target.closeTarget', { targetId }).catch(() => {});
    if (!openerId) return close();
    requests.sendOutside(session).then(close, () => {});
    session.send('Runtime.runIfWaitingForDebugger').catch(() => {});
    setTimeout(close, 3000).unref();
  }

  async function decideClose(closing: Page) {
    const staysOpen = !isQuitting && options.closeBehavior() === 'minimize';
    if (!staysOpen) closing.mayGoUntil = performance.now() + GOES_WITHIN_MS;
    await closing.send('Page.handleJavaScriptDialog', { accept: !staysOpen });
    if (staysOpen) await setBounds({ windowState: 'minimized' });
  }

  async function bounds(): Promise<{ windowState: string; width: number; height: number } | undefined> {
    if (!page) return;
    const { devTools } = await running();
    return (await devTools.send('Browser.getWindowBounds', { windowId: page.windowId })).bounds;
  }

  async function setBounds(wanted: Record<string, unknown>) {
    if (!page) return;
    const { devTools } = await running();
    await devTools.send('Browser.setWindowBounds', { windowId: page.windowId, bounds: wanted });
  }

  function setCookie({ devTools }: RunningBrowser) {
    const { name, value } = options.server.cookie;
    return devTools.send('Storage.setCookies', {
      cookies: [{ name, value, url: origin, httpOnly: true, sameSite: 'Strict' }],
    });
  }

  async function open() {
    options.server.expectWindow();
    const opened = new Promise<void>((resolve, reject) => {
      opening = { resolve, reject };
    });
    opened.catch(() => {}); // the launch below may fail first
    const timer = setTimeout(() => opening?.reject(new Error('The window did not open in time')), OPENS_WITHIN_MS);
    try {
      const { devTools } = await running();
      // With a display the browser brings its window along.
      if (options.isHeadless) await devTools.send('Target.createTarget', { url: waitingAddress, ...SIZE });
      await opened;
    } catch (error) {
      if (current) end(current);
      throw error;
    } finally {
      clearTimeout(timer);
      opening = undefined;
    }
  }

  function prepare(): Promise<void> {
    showing ??= open().catch((error) => {
      showing = undefined;
      throw error;
    });
    return showing;
  }

  /** A page that was told to close answers behind the news of it. One that hangs is not waited for. */
  async function hearOfClose(closing: Page) {
    const answered = closing.send('Runtime.evaluate', { expression: '0' }).catch(() => {});
    await Promise.race([answered, pause(GOES_WITHIN_MS)]);
  }

  async function focus() {
    if ((await bounds())?.windowState === 'minimized') await setBounds({ windowState: 'normal' });
    await page?.send('Page.bringToFront');
  }

  return {
    prepare,
    async show() {
      if (page && !showing) await hearOfClose(page);
      while (page && performance.now() < page.mayGoUntil) await pause(20);
      if (page && !showing) return focus();
      await prepare();
      showing = undefined;
      options.server.letIn();
    },
    minimize: () => setBounds({ windowState: 'minimized' }),
    async toggleMaximize() {
      const isMaximized = (await bounds())?.windowState === 'maximized';
      await setBounds({ windowState: isMaximized ? 'normal' : 'maximized' });
    },
    async close() {
      await page?.send('Page.close');
    },
    async keepMinimumSize() {
      const now = await bounds();
      if (now?.windowState !== 'normal' || (now.width >= MINIMUM.width && now.height >= MINIMUM.height)) return;
      await setBounds({
        width: Math.max(now.width, MINIMUM.width),
        height: Math.max(now.height, MINIMUM.height),
      });
    },
    async pathOf(heldFiles, key) {
      if (!page) return '';
      const expression = `globalThis[Symbol.for(${JSON.stringify(heldFiles)})](${JSON.stringify(key)})`;
      const { result } = await page.send('Runtime.evaluate', { expression });
      if (!result.objectId) return '';
      const { path } = await page.send('DOM.getFileInfo', { objectId: result.objectId });
      await page.send('Runtime.releaseObject', { objectId: result.objectId });
      return path;
    },
    async quit() {
      isQuitting = true;
      await browser?.catch(() => {});
      if (current) end(current);
      await ended;
    },
  };
}
