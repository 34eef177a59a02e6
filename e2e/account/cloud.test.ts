// The cloud for development as others meet it: a web page of another origin, a shell, and the application.
import { type ChildProcess, fork, spawn } from 'node:child_process';
import { once } from 'node:events';
import { type AddressInfo, createServer as createNetServer } from 'node:net';
import { join } from 'node:path';
import { createInterface } from 'node:readline';
import { chromium } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { startCloud } from '#cloud-standin/index';
import { findBrowsers } from '#desktop/browsers';
import { startServer } from '#main/testing/httpServer';
import { root } from '../application';

/**
 * The built program, so the tests that spawn or fork it need a build beforehand, while startCloud
 * above is called directly.
 */
const program = join(root, 'build/cloud/cli.js');

/** An empty page of an origin of its own, in the installed browser. */
async function openEmptyPage() {
  // Served from a port of its own, the page has a real origin that differs from the cloud's, so
  // the browser applies its cross-origin rules to each request.
  const server = await startServer((_request, response) => {
    response.setHeader('Content-Type', 'text/html').end('<!doctype html>');
  });
  const browser = await chromium.launch({ executablePath: findBrowsers()[0] });
  onTestFinished(async () => {
    await browser.close();
    server.stop();
  });
  const page = await browser.newPage();
  await page.goto(server.url);
  return page;
}

test('a page of another origin signs in, uploads, reads pictures and plays videos from any position', async () => {
  const cloud = await startCloud({ port: 0 });
  onTestFinished(() => cloud.stop());
  const page = await openEmptyPage();
  // This function runs inside the browser and cannot reach variables of the test, which is why the
  // address is handed over as an argument.
  const seen = await page.evaluate(async (address) => {
    const ask = async (path: string, init?: RequestInit) => (await fetch(`${address}/api${path}`, init)).json();
    const login = { username: 'demo_user', password: 'demo1234' };
    // A JSON content type and custom headers make the browser send a preflight request first, so
    // the cloud has to allow each of these by name.
    const headers = { 'Content-Type': 'application/json', 'X-Device-Id': 'd', 'X-OEM-Project-Key': 'k' };
    const { token } = await ask('/auth/login', { method: 'POST', headers, body: JSON.stringify(login) });
    const signedIn = { Authorization: `Bearer ${token}` };

    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d') as CanvasRenderingContext2D;
    context.fillStyle = '#ff0000';
    context.fillRect(0, 0, canvas.width, canvas.height);
    const picture = await new Promise<Blob | null>((done) => canvas.toBlob(done));
    const form = new FormData();
    form.append('file', picture as Blob, 'red.png');
    form.append('asset_type', 'image');
    // No content type is set here, because the browser has to add the multipart boundary itself.
    const upload = { method: 'POST', headers: signedIn, body: form };
    const { asset } = await ask('/client/videos/reference-assets', upload);

    const image = new Image();
    // Without this a picture from another origin would taint the canvas, and getImageData and
    // toDataURL would throw.
    image.crossOrigin = 'anonymous';
    image.src = asset.url;
    await image.decode();
    // Wipes the red drawn earlier, so that a red pixel can come only from the uploaded picture.
    context.clearRect(0, 0, canvas.width, canvas.height);
    context.drawImage(image, 0, 0);
    const pixel = [...context.getImageData(5, 5, 1, 1).data];

    const { data } = await ask('/client/videos/tasks', { headers: signedIn });
    const { result } = data.find(({ status }: { status: string }) => status === 'completed');
    const video = document.createElement('video');
    video.crossOrigin = 'anonymous';
    video.src = result.video_url;
    const frames = [canvas.toDataURL()];
    // Seeks forward to 3 and then back to 0.5. Together with the red picture that frames starts
    // with, this must give three different images.
    for (const time of [3, 0.5]) {
      video.currentTime = time;
      await new Promise((done, fail) => {
        video.onseeked = done;
        video.onerror = () => fail(new Error(video.error?.message));
      });
      // The new frame may come a moment after the seek has ended.
      do {
        await new Promise((next) => setTimeout(next, 20));
        context.drawImage(video, 0, 0, canvas.width, canvas.height);
      } while (canvas.toDataURL() === frames.at(-1));
      frames.push(canvas.toDataURL());
    }
    return { pixel, duration: video.duration, differentFrames: new Set(frames).size };
  }, cloud.url);
  expect(seen).toEqual({ pixel: [255, 0, 0, 255], duration: 4, differentFrames: 3 });
});

/**
 * Output is piped so that the test can read it, while errors go straight to the test's own output.
 * The child is killed when the test finishes.
 */
function runCloud(args: string[]): ChildProcess {
  const child = spawn(process.execPath, [program, ...args], { stdio: ['ignore', 'pipe', 'inherit'] });
  onTestFinished(() => void child.kill());
  return child;
}

test('alone it prints its address first, then the accounts, and takes a free port for a taken one', async () => {
  const readLines = async (child: ChildProcess) => {
    const lines: string[] = [];
    for await (const line of createInterface(child.stdout as NodeJS.ReadableStream)) {
      lines.push(line);
      // The cloud keeps running, so its output does not end by itself; without this break the loop
      // would wait on.
      if (lines.length === 3) break;
    }
    return lines;
  };
  const [address = '', demo, basic] = await readLines(runCloud(['--port', '0']));
  expect([demo, basic]).toEqual([expect.stringContaining('demo1234'), expect.stringContaining('basic1234')]);
  // The first cloud still holds this port, so the second has to move to another, and both must
  // answer afterwards.
  const [other = ''] = await readLines(runCloud(['--port', new URL(address).port]));
  expect(other).not.toBe(address);
  for (const url of [address, other]) expect((await fetch(`${url}/api/public/site-config`)).status).toBe(200);
});

test('beside the application it serves on the given port, outlives Ctrl+C and ends with the application', async () => {
  const server = createNetServer();
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  // The empty execArgv keeps Node flags of the test process from being passed on to the child.
  const child = fork(program, [], { execArgv: [] });
  onTestFinished(() => void child.kill('SIGKILL'));
  const handle = Reflect.get(server, '_handle');
  // The listening socket itself is sent to the child. The server here closes only after the
  // message has gone, so the port stays open throughout and later connections are left to the
  // child.
  await new Promise((done) => child.send({ listen: true }, handle, () => server.close(done)));
  const ask = async () => (await fetch(`http://127.0.0.1:${port}/api/public/site-config`)).status;
  // Until the child accepts, the connection waits in the queue of the socket, so the request is
  // delayed instead of refused.
  expect(await ask()).toBe(200); // asked before it has loaded
  child.kill('SIGINT');
  expect(await ask()).toBe(200);
  child.disconnect();
  // Closing the channel is what the child would notice if its parent ended. Code 0 with no signal
  // means that it left by itself and was not killed.
  expect(await once(child, 'exit')).toEqual([0, null]);
});
