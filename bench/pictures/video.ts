// Saving a large video, a library full of stills, and the cost of following a task.
import { createWriteStream, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { Page } from 'playwright-core';
import { storedFileUrl } from '#common/localFile';
import { root } from '#e2e/application';
import { openAddress } from '#e2e/signedIn';
import { sendRequest } from '#main/core/http';
import { startServer } from '#main/testing/httpServer';
import { plainPicture } from '#main/testing/pictures';
import { videoGenOperations as videos } from '#main/video/operations';
import { finishedTask } from '#main/video/testing';
import { inApplication, medianTime, useTemporaryStore } from '../tools';

const MB = 1024 * 1024;
const LISTED = 20;

/** Answers `/<n>` with n megabytes. */
function serveMegabytes() {
  // One buffer serves as each chunk of an answer. The server runs in the process whose memory is
  // measured, so a body of 1 GB built here would show up in the result of the save.
  const megabyte = Buffer.alloc(MB, 1);
  return startServer(({ url = '' }, response) => {
    // `/1024` gives a count of 1024 and so a length of 1,073,741,824 bytes.
    const count = Number(url.slice(1));
    response.writeHead(200, { 'Content-Length': count * MB });
    Readable.from(Array.from({ length: count }, () => megabyte)).pipe(response);
  });
}

let saves = 0;
/**
 * Only the save itself is timed. The task has to be synced first, so that `save` has a finished
 * task under this id, and the counter makes the id new for each call.
 */
async function saveAndDelete(address: string): Promise<number> {
  const id = `saved-${++saves}`;
  videos.syncTask({ task: finishedTask(id, address) });
  const start = performance.now();
  const { error } = await videos.save(id);
  const time = performance.now() - start;
  // A failed save is answered, not thrown. Unchecked, it would pass for a very quick one.
  if (error) throw new Error(error);
  videos.delete(id, true);
  return time;
}

async function streamToDisk(address: string): Promise<number> {
  const path = join(useTemporaryStore(), 'straight.mp4');
  const start = performance.now();
  // With `flush`, the data is synced to disk before the file is closed, so the reference does not
  // end while the bytes are still in the system's cache.
  await pipeline((await sendRequest(address)).body ?? [], createWriteStream(path, { flush: true }));
  const time = performance.now() - start;
  rmSync(path);
  return time;
}

/**
 * Samples the memory of the whole process, test server included, every 5 ms. A timer fires only
 * when the loop is free, so a peak within one long synchronous stretch can go unseen, and work
 * that ends before the first sample gives 0.
 */
async function peakMegabytes(during: () => Promise<unknown>): Promise<number> {
  let peak = 0;
  const sampling = setInterval(() => (peak = Math.max(peak, process.memoryUsage.rss())), 5);
  await during().finally(() => clearInterval(sampling));
  return peak / MB;
}

/** The stand-in's video, filled up with a box that players pass over. */
function videoOf(bytes: number): Buffer {
  const video = readFileSync(join(root, 'cloud-standin/files/video.mp4'));
  // `bytes` must exceed the video's length by at least 8, the size of a box header; a negative
  // size makes `alloc` throw.
  const filler = Buffer.alloc(bytes - video.length);
  // An MP4 box opens with its whole length, header included, as four big-endian bytes, followed by
  // a type of four letters. A filler of 1000 bytes thus begins with 00 00 03 E8 and then `free`.
  filler.writeUInt32BE(filler.length);
  filler.write('free', 4);
  return Buffer.concat([video, filler]);
}

/**
 * Has the application itself fetch the videos, one after another, through the same calls a page
 * would use. That makes 20 × 15 = 300 MB, and the server may stop only after the last save has
 * been answered.
 */
async function fillLibrary(page: Page) {
  const video = videoOf(15 * MB);
  const server = await startServer((_request, response) => response.end(video));
  for (let index = 0; index < LISTED; index++) {
    await page.evaluate(
      async (task) => {
        const record = await api.videoGen.invoke('syncTask', { task });
        await api.videoGen.invoke('save', record?.id ?? '');
      },
      finishedTask(`listed-${index}`, server.url),
    );
  }
  server.stop();
}

/** Runs in the page. Asks for the picture as soon as the stills are asked for, and answers how long it took. */
async function pictureAmongStills(address: string): Promise<number> {
  // Defined inside because Playwright sends only the text of the function to the page, where
  // nothing else of this module exists.
  const frame = () => new Promise(requestAnimationFrame);
  location.hash = '/video-creations';
  while (!document.querySelector('.video-card video[src]')) await frame();
  await frame();
  const start = performance.now();
  // `decode` settles once the picture is loaded and decoded, so the time includes any wait behind
  // the requests for the stills.
  await Object.assign(new Image(), { src: address }).decode();
  return performance.now() - start;
}

/** Runs in the page. The longest time for which it could not run a timer. */
async function longestStall(duringMs: number): Promise<number> {
  let longest = 0;
  for (const end = performance.now() + duringMs; performance.now() < end; ) {
    const start = performance.now();
    await new Promise((next) => setTimeout(next));
    // On an idle page a round takes a few milliseconds. If a task of 80 ms gets in between, the
    // timer has to wait behind it and the round takes about 80.
    longest = Math.max(longest, performance.now() - start);
  }
  return longest;
}

export const measurements = [
  {
    name: 'saving a video of 1 GB, beside the same download streamed straight to disk',
    async run() {
      useTemporaryStore();
      const server = await serveMegabytes();
      // Starting from infinity lets the first round win each `Math.min`. The best of three rounds
      // is the one least disturbed by other work on the machine.
      const times = { value: Number.POSITIVE_INFINITY, reference: Number.POSITIVE_INFINITY };
      for (let round = 0; round < 3; round++) {
        times.reference = Math.min(times.reference, await streamToDisk(`${server.url}/1024`));
        times.value = Math.min(times.value, await saveAndDelete(`${server.url}/1024`));
      }
      server.stop();
      return { ...times, unit: 'ms', aim: 'at most 1.2 times' };
    },
  },
  {
    name: 'memory while a video of 1 GB is saved, beside one of 128 MB',
    async run() {
      const server = await serveMegabytes();
      // The small video goes first: a process seldom gives memory back at once, so a large save
      // before it could raise this figure and hide a growth.
      const reference = await peakMegabytes(() => saveAndDelete(`${server.url}/128`));
      const value = await peakMegabytes(() => saveAndDelete(`${server.url}/1024`));
      server.stop();
      return { value, reference, unit: 'MB', aim: 'does not grow with the file' };
    },
  },
  {
    name: `a picture asked for while the stills of ${LISTED} videos of 15 MB load`,
    run: () =>
      inApplication(async ({ page, application }) => {
        await fillLibrary(page);
        const picture = plainPicture(400, 400, 'teal');
        mkdirSync(join(application.userData, 'images'), { recursive: true });
        writeFileSync(join(application.userData, 'images/one.png'), await picture.png().toBuffer());
        const value = await page.evaluate(pictureAmongStills, storedFileUrl('images/one.png'));
        return { value, unit: 'ms', aim: 'at most 500 ms' };
      }),
  },
  {
    name: `the back end mirroring ${LISTED} tasks`,
    async run() {
      useTemporaryStore();
      const task = { status: 'running', prompt: '海边的猫'.repeat(60) } as const;
      // The inputs are built once, outside the clock, and each of the 21 runs passes the same ids;
      // from the second run on they are repeats.
      const inputs = Array.from({ length: LISTED }, (_, index) => ({ task: { ...task, id: `polled-${index}` } }));
      return { value: medianTime(21, () => videos.syncTasks(inputs)), unit: 'ms', aim: 'at most 50 ms' };
    },
  },
  {
    name: `the longest task of the page during two polls of ${LISTED} tasks`,
    run: () =>
      inApplication(async ({ page, cloud }) => {
        await cloud.control('PATCH /timing', { video_ms: 120_000 });
        // The loop below asks for 20 tasks in one go, which the daily quota has to allow.
        await cloud.control('PATCH /account', { rights: { video_quota_per_day: 100 } });
        const token = await cloud.signIn();
        const specification = { mode: 'standard', duration_seconds: 6, resolution: '480p', aspect_ratio: '1:1' };
        const body = { ...specification, sku_key: 'grok-clip-standard', prompt: '海边的猫' };
        for (let index = 0; index < LISTED; index++) await cloud.ask('/api/client/videos/tasks', { token, body });
        await openAddress(page, '/ai-video');
        await page
          .getByRole('button', { name: '查看' })
          .nth(LISTED - 1)
          .click();
        await page.getByRole('progressbar').waitFor();
        return { value: await page.evaluate(longestStall, 7000), unit: 'ms', aim: 'at most 50 ms' };
      }),
  },
];
