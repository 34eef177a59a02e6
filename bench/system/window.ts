// The bridge beside a bare socket.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium } from 'playwright-core';
import { WebSocketServer } from 'ws';
import { findBrowsers } from '#desktop/browsers';
import { startApplication } from '#e2e/application';
import { median } from '../tools';

/**
 * Odd, so that the median is a measured round. None is dropped here, as both pages are already
 * open and each value is itself a mean of 3,000 calls.
 */
const ROUNDS = 7;

async function oneCall() {
  const application = startApplication();
  const page = await application.page();
  const sockets = new WebSocketServer({ port: 0, host: '127.0.0.1' });
  // Sends each message back in the kind it came in; without the flag, text would return as binary,
  // because ws hands both over as buffers.
  sockets.on('connection', (socket) =>
    socket.on('message', (data, isBinary) => socket.send(data, { binary: isBinary })),
  );
  await new Promise((listening) => sockets.on('listening', listening));
  const { port } = sockets.address() as { port: number };
  const browser = await chromium.launch({ executablePath: findBrowsers()[0] });
  const echoPage = await browser.newPage();
  const echo = () =>
    echoPage.evaluate(async (address) => {
      // Each round opens its own socket, and the clock starts only once that is open.
      const socket = new WebSocket(address);
      await new Promise((opened) => socket.addEventListener('open', opened));
      const start = performance.now();
      for (let call = 0; call < 3000; call++) {
        // The handler is in place before the message goes out, and the next one waits for the
        // answer. So this times single round trips, not throughput.
        const answered = new Promise((resolve) => {
          socket.onmessage = resolve;
        });
        socket.send('0123456789012345678901234567890123456789');
        await answered;
      }
      return (performance.now() - start) / 3000;
    }, `ws://127.0.0.1:${port}`);
  const call = () =>
    page.evaluate(async () => {
      const start = performance.now();
      // One call at a time, like the echo, so the two means compare directly.
      for (let calls = 0; calls < 3000; calls++) await api.dataDir.get();
      return (performance.now() - start) / 3000;
    });
  const values: number[] = [];
  const references: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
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
  // Base64 turns 3 bytes into 4 characters, so 150,000,000 bytes come back as 200,000,000
  // characters, the length checked at the end.
  writeFileSync(file, Buffer.alloc(150_000_000));
  const value = await page.evaluate(async (path) => {
    let isDone = false;
    const text = 'a'.repeat(200_000_000);
    const takesText = api.dataDir.get as (text: string) => Promise<string>; // what it doesn't need crosses all the same
    // Not awaited here: the large text goes in, then the file comes back, while the loop below
    // keeps making small calls. finally ends that loop on failure as well.
    const done = takesText(text)
      .then(() => api.chat.invoke('readFileBase64', path))
      .finally(() => {
        isDone = true;
      });
    let slowest = 0;
    while (!isDone) {
      const start = performance.now();
      await api.dataDir.get();
      slowest = Math.max(slowest, performance.now() - start);
      // Leaves the page a gap between calls, so that the large transfer can get its turn.
      await new Promise((next) => setTimeout(next, 5));
    }
    // Awaiting done also brings up an error of the transfer, which the loop would otherwise pass
    // over.
    if ((await done).length !== 200_000_000) throw new Error('The text did not arrive whole');
    return slowest;
  }, file);
  await application.stop();
  return { value, reference: 0, unit: 'ms', aim: 'within a second' };
}

export const measurements = [
  { name: 'one call over the bridge', run: oneCall },
  { name: 'the slowest small call while 200 MB of text cross', run: besideLargeText },
];
