// The cut-out page and its runs with the largest pictures that they are meant for.
import { linkSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { chooseFiles } from '#e2e/realFiles';
import { openAddress, startSignedIn } from '#e2e/signedIn';

const PHOTOS = 60;

/**
 * Returns a pipeline that has not run yet, so callers can still add a size and a format.
 */
function noise(width: number, height: number, sigma: number) {
  const create = {
    width,
    height,
    channels: 3,
    background: 'grey',
    noise: { type: 'gaussian', mean: 128, sigma },
  } as const;
  return sharp({ create });
}

/** `run` gets the open page and the path of a photo of 24 megapixels. */
async function onPage<Result>(run: (page: Page, photo: string) => Promise<Result>): Promise<Result> {
  const { page, cloud, application, stop } = await startSignedIn();
  const photo = join(application.userData, 'photo.jpg');
  // Only the width is given, so the height follows from 3000 by 2000 and becomes 4000: 24
  // megapixels.
  await noise(3000, 2000, 20).resize(6000).jpeg().toFile(photo);
  // Takes the test cloud's own delay out of the runs.
  await cloud.control('PATCH /timing', { matting_ms: 0 });
  await openAddress(page, '/ai-matting');
  await page.getByText('张计费').waitFor();
  // Stops everything whether `run` succeeds or fails, and still passes on its result or error.
  return run(page, photo).finally(stop);
}

/** The longest time between two turns of the page's timers, or between two of its frames, while `act` goes on */
async function longestGap(page: Page, between: 'tasks' | 'frames', act: () => Promise<unknown>): Promise<number> {
  const watch = await page.evaluateHandle((kind) => {
    // The state lives in the page and is shared by the loop and the handle, so the loop keeps
    // running while `act` works from outside.
    const state = { longest: 0, last: performance.now(), isOver: false };
    (function turn() {
      state.longest = Math.max(state.longest, performance.now() - state.last);
      state.last = performance.now();
      // Nested timers are held back to about 4 ms by the browser, and frames follow the display,
      // so even an idle page has gaps. That is why the callers also measure a reference.
      if (!state.isOver) kind === 'frames' ? requestAnimationFrame(turn) : setTimeout(turn);
    })();
    return state;
  }, between);
  await act();
  // Reads the result and tells the loop to stop in one step; `Object.assign` returns the same
  // state.
  return watch.evaluate((state) => Object.assign(state, { isOver: true }).longest);
}

async function addPhotos(page: Page, photo: string) {
  const paths = Array.from({ length: PHOTOS }, (_, index) => photo.replace('.jpg', `${index}.jpg`));
  // Hard links give 60 paths to one file, without 60 copies on the disk. They lie beside the
  // original because a link cannot cross file systems.
  for (const path of paths) linkSync(photo, path);
  const value = await longestGap(page, 'tasks', async () => {
    await chooseFiles(page, paths);
    while (await page.evaluate((count) => document.querySelectorAll('li img').length < count, PHOTOS)) {
      await page.waitForTimeout(200); // Playwright's own waits would first load their script into the page
    }
  });
  // The same page left alone for three seconds, with the photos already in it.
  return { value, reference: await longestGap(page, 'tasks', () => page.waitForTimeout(3000)) };
}

async function dragDivider(page: Page, photo: string) {
  await chooseFiles(page, [photo]);
  await page.getByRole('button', { name: '开始抠图' }).click();
  // The slider is awaited for up to two minutes, as it shows up after the run. Hovering also puts
  // the pointer on it, ready to be pressed.
  await page.getByRole('slider').hover({ timeout: 120_000 });
  await page.waitForFunction(() => [...document.images].every(({ complete }) => complete));
  await page.waitForTimeout(3000); // both are painted
  // Four strokes of 30 steps make 120 pointer moves. The first sweep happens with the button held
  // down and drags the divider; the second repeats the same moves after its release.
  const sweep = async () => {
    for (const x of [420, 960, 420, 700]) await page.mouse.move(x, 400, { steps: 30 });
  };
  await page.mouse.down();
  const value = await longestGap(page, 'frames', sweep);
  await page.mouse.up();
  return { value, reference: await longestGap(page, 'frames', sweep) };
}

/** Runs in the page. Answers how long other calls had to wait during a run, and for as long again without one. */
async function waitsDuringRun(localPath: string) {
  async function longestWait(work: Promise<unknown>) {
    let [isDone, longest] = [false, 0];
    // Ends the loop on success and on failure alike; the result of the work itself is looked at by
    // the caller.
    void work.finally(() => (isDone = true));
    while (!isDone) {
      const start = performance.now();
      await api.dataDir.get();
      longest = Math.max(longest, performance.now() - start);
    }
    return longest;
  }
  const start = performance.now();
  const run = api.matting.invoke('segment', { localPath, source: 'cloud' });
  const value = await longestWait(run);
  // A failed run resolves with an `error` instead of rejecting, so it has to be checked, or a
  // short failure would count as a result.
  if ((await run).error) throw new Error((await run).error);
  // The comparison lasts as long as the run did: after a run of 8 seconds, the same small calls
  // are timed beside a timer of 8 seconds.
  return { value, reference: await longestWait(new Promise((done) => setTimeout(done, performance.now() - start))) };
}

async function runLargestPicture(page: Page, photo: string) {
  const path = photo.replace('.jpg', '.png');
  // Without compression the size follows from the pixels: 4400 × 3150 × 3 bytes are 41.58 million,
  // or 39.7 times 2 to the power of 20.
  await noise(4400, 3150, 60).png({ compressionLevel: 0 }).toFile(path); // 39.7 MB
  return page.evaluate(waitsDuringRun, path);
}

export const measurements = [
  {
    name: `the longest task while ${PHOTOS} photos of 24 megapixels are added, beside the idle page`,
    measure: addPhotos,
  },
  { name: 'the longest frame while the divider is dragged over them, beside the bare pointer', measure: dragDivider },
  { name: 'the longest wait of other calls during a run with 40 MB, beside none', measure: runLargestPicture },
].map(({ name, measure }) => ({
  name,
  // Each measurement gets a newly started application through `onPage`, so none inherits the
  // photos of another.
  run: async () => ({ ...(await onPage(measure)), unit: 'ms', aim: 'at most 50 ms' }),
}));
