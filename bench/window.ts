// The window beside the bare browser, and the bridge beside a bare socket.
import { spawn } from 'node:child_process';
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { findBrowsers } from '../desktop/browsers.js';
import { newUserData, startApplication, waitFor } from '../e2e/application.js';
import { startDisplay } from '../e2e/display.js';

/**
 * Odd, so the sorted values have a true middle: index 7 >> 1 = 3 has three on either side.
 */
const ROUNDS = 7;
/**
 * Sorts the array it is given in place, so callers pass lists whose order they no longer need.
 */
const median = (values: number[]) => values.sort((a, b) => a - b)[values.length >> 1] as number;

/** When the page was first painted, on the clock of this machine. */
async function firstPaint(page: Page): Promise<number> {
  return page.evaluate(async () => {
    // Takes the first paint entry of whatever kind, so a painted background can be enough; no text
    // has to be there yet.
    const found = () => performance.getEntriesByType('paint')[0];
    while (!found()) await new Promise((next) => setTimeout(next, 5));
    // timeOrigin is the page's start in milliseconds since 1970. Adding the entry's offset makes
    // the sum comparable with Date.now() in this process.
    return performance.timeOrigin + (found()?.startTime ?? 0);
  });
}

/** A small text in the bare browser, in app mode and on a profile that has been used before. */
async function startBareBrowser(profile: string, env: NodeJS.ProcessEnv): Promise<number> {
  const file = join(profile, 'DevToolsActivePort');
  // The file tells the port of the running browser. If the last round's file stayed, the wait
  // below would end at once with a dead port.
  rmSync(file, { force: true });
  // Taken before the process is spawned, so its launch counts as part of the start.
  const started = Date.now();
  const args = [
    `--user-data-dir=${profile}`,
    '--remote-debugging-port=0',
    '--no-first-run',
    '--app=data:text/html,<p>page',
  ];
  // As root, Chromium starts only without its sandbox; on Windows there is no getuid, and the
  // optional call then leaves the arguments as they are.
  const child = spawn(findBrowsers()[0] as string, process.getuid?.() === 0 ? ['--no-sandbox', ...args] : args, {
    env: { ...process.env, ...env },
    stdio: 'ignore',
  });
  // Polls until the first line has text, because the file can be absent or still empty while the
  // browser starts.
  const port = await waitFor(() => existsSync(file) && readFileSync(file, 'utf8').split('\n')[0], 'the browser');
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const page = await waitFor(() => browser.contexts()[0]?.pages()[0], 'its page');
  const painted = (await firstPaint(page)) - started;
  // Listening before the kill makes sure the exit is seen. The caller starts the next browser on
  // the same profile, or deletes it, so the process must be gone first.
  const ended = new Promise((resolve) => child.once('exit', resolve));
  child.kill();
  await ended;
  return painted;
}

async function startToFirstPaint() {
  const display = await startDisplay();
  const profile = mkdtempSync(join(tmpdir(), 'trellisk-bench-'));
  const userData = newUserData();
  const own: number[] = [];
  const bare: number[] = [];
  // Runs eight rounds, 0 to 7, of which the last seven count. Our own start and the bare one
  // alternate, so a slow spell of the machine touches both.
  for (let round = 0; round <= ROUNDS; round++) {
    const started = Date.now();
    const application = startApplication({ userData, env: display.env });
    // For example, a start at 1,000 and a paint at 1,450 give 450 ms. The time spent reaching the
    // page isn't added, since the paint carries its own time.
    const painted = (await firstPaint(await application.page())) - started;
    // The application has to end before the bare browser starts, or it would take processor time
    // from it.
    await application.stop();
    const reference = await startBareBrowser(profile, display.env);
    if (round === 0) continue; // both profiles are made in the first round
    own.push(painted);
    bare.push(reference);
  }
  display.stop();
  rmSync(profile, { recursive: true, force: true });
  // The folder above the user data goes as well, so it must hold nothing but this run's data.
  rmSync(join(userData, '..'), { recursive: true, force: true });
  return { value: median(own), reference: median(bare), unit: 'ms', aim: 'at most 1.3 times the bare browser' };
}

async function oneCall() {
  const application = startApplication();
  const page = await application.page();
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  // The echo does no work of its own, which leaves the cost of the socket alone as the reference.
  // Text stays text through the binary flag.
  sockets.on('connection', (socket) =>
    socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary })),
  );
  // The address can be read only after this event, as port 0 leaves the choice to the system.
  await new Promise((listening) => sockets.on('listening', listening));
  const { port } = sockets.address() as { port: number };
  const browser = await chromium.launch({ executablePath: findBrowsers()[0] });
  const echoPage = await browser.newPage();
  // Runs in a page of a plain browser, so both sides of the comparison pay for a page's own event
  // handling.
  const echo = () =>
    echoPage.evaluate(async (address) => {
      const socket = new WebSocket(address);
      await new Promise((opened) => socket.addEventListener('open', opened));
      const start = performance.now();
      for (let call = 0; call < 3000; call++) {
        const answered = new Promise((resolve) => {
          // Assigning onmessage replaces the handler of the call before, so handlers don't pile up
          // over 3,000 calls.
          socket.onmessage = resolve;
        });
        socket.send('0123456789012345678901234567890123456789');
        await answered;
      }
      // The mean of one round; the median over the rounds is taken afterwards.
      return (performance.now() - start) / 3000;
    }, `ws://127.0.0.1:${port}`);
  const call = () =>
    page.evaluate(async () => {
      const start = performance.now();
      for (let calls = 0; calls < 3000; calls++) await api.dataDir.get();
      return (performance.now() - start) / 3000;
    });
  const values: number[] = [];
  const references: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    // Call and echo take turns round by round, so neither gets all the quiet moments of the
    // machine.
    values.push(await call());
    references.push(await echo());
  }
  await browser.close();
  sockets.close();
  await application.stop();
  return { value: median(values), reference: median(references), unit: 'ms', aim: 'at most 2 times a bare echo' };
}

/** The slowest small call while a text of 200 MB crosses, there and back. */
async function besideLargeText() {
  const application = startApplication();
  const page = await application.page();
  const file = join(application.userData, 'large');
  // The size is chosen by the way back: 150,000,000 / 3 * 4 = 200,000,000 base64 characters,
  // without padding.
  writeFileSync(file, Buffer.alloc(150_000_000));
  const value = await page.evaluate(async (path) => {
    let isDone = false;
    const text = 'a'.repeat(200_000_000);
    const takesText = api.dataDir.get as (text: string) => Promise<string>; // what it doesn't need crosses all the same
    // Starts the large transfer without waiting for it, so the small calls below overlap both
    // directions. The flag is set on success and failure alike, or the loop would never end.
    const done = takesText(text)
      .then(() => api.chat.invoke('readFileBase64', path))
      .finally(() => {
        isDone = true;
      });
    let slowest = 0;
    while (!isDone) {
      const start = performance.now();
      await api.dataDir.get();
      // Keeps the worst call, not the mean, because a single long wait is what a user would
      // notice.
      slowest = Math.max(slowest, performance.now() - start);
      await new Promise((next) => setTimeout(next, 5));
    }
    // By now the transfer is over, so this only picks up its result or throws its error. The
    // length shows that nothing was cut off.
    if ((await done).length !== 200_000_000) throw new Error('The text did not arrive whole');
    return slowest;
  }, file);
  await application.stop();
  return { value, reference: 0, unit: 'ms', aim: 'within a second' };
}

export const measurements = [
  { name: 'from the start to the first painted page', run: startToFirstPaint },
  { name: 'one call over the bridge', run: oneCall },
  { name: 'the slowest small call while 200 MB of text cross', run: besideLargeText },
];
