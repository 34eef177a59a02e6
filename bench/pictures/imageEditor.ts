// The image editor with a photo of 12 megapixels, beside the same browser doing the bare work.
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { driveEditor } from '#e2e/pictures/imageEditor';
import { startSignedIn } from '#e2e/signedIn';
import { grainyPicture } from '#main/testing/pictures';
import { median } from '../tools';

type Editor = ReturnType<typeof driveEditor>;
/**
 * The application's time and that of the bare browser work, both in milliseconds.
 */
interface Times {
  value: number;
  reference: number;
}

const ROUNDS = 5;

/**
 * Kept as text because the saving measurement serves it under the address `/bare.js`. It draws the
 * bitmap it is sent, encodes it and answers with a data URL. `FileReaderSync` exists only in
 * workers.
 */
const BARE_WORKER = `onmessage = async ({ data: picture }) => {
  const canvas = new OffscreenCanvas(picture.width, picture.height);
  canvas.getContext('2d').drawImage(picture, 0, 0);
  postMessage(new FileReaderSync().readAsDataURL(await canvas.convertToBlob()));
};`;

/**
 * Starts an application of its own for each measurement and stops it even when `run` throws. The
 * photo is enlarged four times from 1000 by 750 to 4000 by 3000, which makes the 12 megapixels.
 */
async function withPhoto<Result>(tool: string, run: (page: Page, editor: Editor, path: string) => Promise<Result>) {
  const { page, application, stop } = await startSignedIn();
  try {
    const path = join(application.userData, '..', 'photo.jpg');
    const grain = grainyPicture(1000, 750, 50);
    await sharp(await grain.png().toBuffer())
      .resize(4000, 3000)
      .toFile(path);
    await page.setViewportSize({ width: 1280, height: 800 });
    const editor = driveEditor(page);
    await editor.open(path, { tool });
    // The `await` matters: without it `finally` would stop the application while `run` was still
    // working.
    return await run(page, editor, path);
  } finally {
    await stop();
  }
}

/**
 * Rounds never overlap, since each is awaited before the next begins. Value and reference get a
 * median each, so one slow round shifts neither much.
 */
async function inRounds(round: (index: number) => Promise<Times>, rounds = ROUNDS) {
  const all: Times[] = [];
  for (let index = 0; index < rounds; index++) all.push(await round(index));
  const middleOf = (key: keyof Times) => median(all.map((times) => times[key]));
  return { value: middleOf('value'), reference: middleOf('reference'), unit: 'ms' };
}

/** Runs in the page. A canvas draws only when its pixels are asked for. */
async function timeBarePhoto(path: string) {
  const start = performance.now();
  // The start time in the address makes it a new one in every round, so the browser cannot answer
  // from its cache.
  const photo = await createImageBitmap(await (await fetch(`/file?p=${encodeURIComponent(path)}&v=${start}`)).blob());
  // Splits the work: `opening` counts loading, decoding and drawing, while `drawing` counts only
  // what comes after this point.
  const decoded = performance.now();
  const context = new OffscreenCanvas(photo.width, photo.height).getContext('2d');
  context?.drawImage(photo, 0, 0);
  context?.getImageData(0, 0, 1, 1);
  const end = performance.now();
  // Frees the pixels at once, about 48 million bytes at four per pixel, instead of leaving them to
  // the garbage collector between rounds.
  photo.close();
  return { opening: end - start, drawing: end - decoded };
}

/** Runs in the page. Opens an address or presses a button, and answers how long the new picture took to be painted. */
async function timeNewPicture(action: string) {
  // The inline style of the sheet serves as the sign that a new picture is in place. Without a
  // sheet it is undefined, so when coming from another page the first sheet with a style ends the
  // wait. An action that left the style unchanged would keep the loop below waiting for good.
  const placeOf = () => document.querySelector<HTMLElement>('[data-sheet]')?.style.cssText;
  const before = placeOf();
  const start = performance.now();
  // A leading slash marks an address; anything else must be the exact text of a button, apart from
  // blanks around it.
  if (action.startsWith('/')) location.hash = action;
  else [...document.querySelectorAll('button')].find((button) => button.textContent.trim() === action)?.click();
  do await new Promise(requestAnimationFrame);
  while (placeOf() === before);
  await new Promise((resolve) => setTimeout(resolve)); // the rest of this frame
  // Reading one pixel forces the drawing that the canvas may have put off, so that it counts.
  document.querySelector('canvas')?.getContext('2d')?.getImageData(0, 0, 1, 1);
  return performance.now() - start;
}

/** Runs in the page. */
async function timeSliderStep({
  slider,
  level,
  filter,
}: {
  slider: number;
  level: number;
  filter: string;
}): Promise<Times> {
  const canvas = document.querySelector('canvas') as HTMLCanvasElement;
  const input = document.querySelectorAll<HTMLInputElement>('input[type="range"]')[slider] as HTMLInputElement;
  // Requested before the input event, so this callback runs ahead of any that the editor requests
  // for the same frame and marks where the frame's work begins.
  const frameStart = new Promise<number>((resolve) => requestAnimationFrame(() => resolve(performance.now())));
  const pressed = performance.now();
  input.value = String(level);
  // Setting `value` from a script fires no event, so the editor has to be told.
  input.dispatchEvent(new Event('input'));
  // Lets the microtasks queued by the handler run, so that they count as handling.
  await Promise.resolve();
  const handling = performance.now() - pressed;
  // Requested after the editor's handler has run, so it comes after a drawing callback requested
  // there, in the same frame.
  await new Promise(requestAnimationFrame);
  canvas.getContext('2d')?.getImageData(0, 0, 1, 1);
  // Leaves out the idle time between the handler and the frame. With 2 ms of handling, a frame
  // that begins at 110 and pixels read at 125, the value is 2 + 125 - 110 = 17 ms, however long
  // the frame was in coming.
  const value = handling + performance.now() - (await frameStart);

  // The reference filters a copy of the same canvas, so both sides handle the same number of
  // pixels.
  const picture = await createImageBitmap(canvas);
  const context = new OffscreenCanvas(canvas.width, canvas.height).getContext(
    '2d',
  ) as OffscreenCanvasRenderingContext2D;
  const start = performance.now();
  context.filter = filter;
  context.drawImage(picture, 0, 0);
  context.getImageData(0, 0, 1, 1);
  return { value, reference: performance.now() - start };
}

/** Runs in the page. */
async function timeSave(path: string): Promise<Times> {
  const button = [...document.querySelectorAll('button')].find(({ textContent }) => textContent.trim() === '覆盖保存');
  let start = performance.now();
  button?.click();
  // Waits once before the first look, which gives the click time to disable the button. The time
  // is exact only to about these 5 ms.
  do await new Promise((resolve) => setTimeout(resolve, 5));
  while (button?.disabled);
  const value = performance.now() - start;

  // Loaded and decoded before the clock starts again, because the editor also has its photo open
  // already when it saves.
  const photo = await createImageBitmap(await (await fetch(`/file?p=${encodeURIComponent(path)}`)).blob());
  const worker = new Worker('/bare.js');
  start = performance.now();
  // Moves the bitmap to the worker instead of copying it; it can't be used here afterwards. The
  // answer arrives as a later task, so the listener added on the next line does not miss it.
  worker.postMessage(photo, [photo]);
  const { data } = await new Promise<MessageEvent<string>>((resolve) => worker.addEventListener('message', resolve));
  // The bare way also ends with a save by the application, and that time is part of the reference.
  await api.imageGen.invoke('saveEditedImage', location.hash.split('/').at(-1) ?? '', data);
  worker.terminate();
  return { value, reference: performance.now() - start };
}

/** Twenty steps: strokes, texts that are typed into and moved, and all of them undone and redone */
async function annotate(page: Page, editor: Editor) {
  // Fifteen short strokes below each other on the left; the last goes from 0.882 to 0.912 of the
  // height, still inside the picture.
  for (let row = 1; row < 16; row++) await editor.drag([0.1, row / 17], [0.4, row / 17 + 0.03]);
  await editor.tool('文字');
  for (let row = 1; row <= 4; row++) {
    await editor.click('添加文字');
    // Relies on a new text lying at this starting point. Each is moved to the right, to 0.2, 0.4,
    // 0.6 or 0.8 of the height, and clicked there to be typed into.
    await editor.drag([0.47, 0.5], [0.7, row / 5]);
    await page.mouse.click(...(await editor.pointAt([0.7, row / 5])));
    await page.keyboard.type('春眠不觉晓');
    await page.keyboard.press('Escape');
  }
  // All 19 undos come first and then as many redos, so the run ends with the steps in place again.
  for (const key of ['Control+z', 'Control+y']) for (let step = 0; step < 19; step++) await page.keyboard.press(key);
}

async function memoryOf(page: Page) {
  const session = await page.context().newCDPSession(page);
  // Collects garbage first, so that only what the page still holds is counted. The sum of script
  // heap, embedder heap and buffers is in bytes, and 31,457,280 of them give 30.
  await session.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await session.send('Runtime.getHeapUsage');
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / 2 ** 20;
}

/**
 * The 21 rounds go from level 30 to 50, a new level each time, so that every step has something to
 * redraw. `filterAt` gives the matching canvas filter: level 30 is `brightness(130%)` for one
 * slider and `blur(4.2px)` for the other.
 */
const sliderStep = (name: string, slider: number, filterAt: (level: number) => string) => ({
  name: `image editor: one step of the ${name} slider`,
  run: () =>
    withPhoto('filter', async (page) => {
      const step = (index: number) =>
        page.evaluate(timeSliderStep, { slider, level: 30 + index, filter: filterAt(30 + index) });
      return { ...(await inRounds(step, 21)), aim: 'at most 2 times' };
    }),
});

export const measurements = [
  {
    name: 'image editor: opening a photo',
    run: () =>
      withPhoto('draw', async (page, editor, path) => {
        const times = await inRounds(async () => {
          // Leaves the editor before each round. Setting the hash to the address that is already
          // open would do nothing.
          await editor.visit('/gallery');
          const value = await page.evaluate(timeNewPicture, `/image-edit/_local?tool=draw&path=${path}`);
          return { value, reference: (await page.evaluate(timeBarePhoto, path)).opening };
        });
        return { ...times, aim: 'at most 2 times' };
      }),
  },
  sliderStep('brightness', 0, (level) => `brightness(${100 + level}%)`),
  sliderStep('blur', 3, (level) => `blur(${level * 0.14}px)`),
  {
    name: 'image editor: a quarter turn',
    run: () =>
      withPhoto('rotate', async (page, _editor, path) => {
        const times = await inRounds(async () => {
          // The photo is already open when it is turned, so only the bare drawing is the
          // reference, without loading and decoding.
          const { drawing } = await page.evaluate(timeBarePhoto, path);
          return { value: await page.evaluate(timeNewPicture, '右转 90'), reference: drawing };
        });
        return { ...times, aim: 'at most 4 times' };
      }),
  },
  {
    name: 'image editor: saving',
    run: () =>
      withPhoto('select', async (page, _editor, path) => {
        // Has to be in place before `timeSave` creates its worker from this address.
        await page
          .context()
          .route('**/bare.js', (route) => route.fulfill({ contentType: 'text/javascript', body: BARE_WORKER }));
        return { ...(await inRounds(() => page.evaluate(timeSave, path), 3)), aim: 'at most 1.5 times' };
      }),
  },
  {
    name: 'image editor: the longest task of drawing, typing, moving, undo and redo (0: none above 50 ms)',
    run: () =>
      withPhoto('draw', async (page, editor) => {
        await editor.shownAt([0.5, 0.5]);
        // The handle keeps the array alive in the page, where the observer goes on adding to it
        // while `annotate` works from outside. It is read once at the end.
        const tasks = await page.evaluateHandle(() => {
          // Starts with zero so that the maximum of a run without long tasks is 0 and not minus
          // infinity.
          const durations = [0];
          const note = (list: PerformanceObserverEntryList) =>
            durations.push(...list.getEntries().map(({ duration }) => duration));
          new PerformanceObserver(note).observe({ type: 'longtask' });
          return durations;
        });
        await annotate(page, editor);
        return { value: Math.max(...(await tasks.jsonValue())), unit: 'ms', aim: 'at most 50 ms' };
      }),
  },
  {
    name: "image editor: the page's heap after 20 such steps, beside that after the first",
    run: () =>
      withPhoto('draw', async (page, editor) => {
        // The first stroke comes before the reference, so whatever the editor sets up once for
        // drawing is in both figures.
        await editor.drag([0.5, 0.1], [0.6, 0.1]);
        const reference = await memoryOf(page);
        await annotate(page, editor);
        return { value: await memoryOf(page), reference, unit: 'MB', aim: 'at most 1.2 times' };
      }),
  },
];
