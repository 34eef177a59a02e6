// The local picture tools with photos of 12 megapixels, beside bare workers in the same window.

import { mkdtempSync, readFileSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { storedFileUrl } from '#common/localFile';
import { root } from '#e2e/application';
import { driveToolkit } from '#e2e/pictures/toolkit';
import { startSignedIn } from '#e2e/signedIn';
import { durationOf, longestTaskOf } from '../tools';

type Toolkit = ReturnType<typeof driveToolkit>;

/**
 * Keeps the promise, not the bytes, so the photo is encoded once for all the measurements here,
 * even if a second one asks before it is done.
 */
let photo: Promise<Buffer> | undefined;

/** Soft shapes with grain: about 3 MB, as from a phone */
async function makePhoto() {
  const noise = (width: number, height: number, sigma: number) =>
    sharp({
      create: { width, height, channels: 3, background: 'gray', noise: { type: 'gaussian', mean: 128, sigma } },
    });
  // The grain is decoded again a moment later, so compressing its 36 MB of pixels would be wasted
  // time.
  const grain = await noise(4000, 3000, 7).png({ compressionLevel: 0 }).toBuffer();
  // Each of the 24 × 18 random pixels is stretched to about 167 × 167, and the interpolation
  // between them makes the soft shapes. Both sizes are 4:3, so nothing is cropped.
  const shapes = sharp(await noise(24, 18, 60).modulate({ saturation: 0.3 }).png().toBuffer()).resize(4000, 3000);
  return shapes
    .composite([{ input: grain, blend: 'overlay' }])
    .jpeg({ quality: 90 })
    .toBuffer();
}

/**
 * Writes `count` copies of the one photo into a new folder, starts a signed-in application and
 * hands `run` its page, the driver and the paths. The writing and the start lie outside whatever
 * `run` measures.
 */
async function withPhotos<Result>(
  count: number,
  run: (page: Page, toolkit: Toolkit, paths: string[]) => Promise<Result>,
) {
  photo ??= makePhoto();
  const bytes = await photo;
  const folder = mkdtempSync(join(tmpdir(), 'photos-'));
  const paths = Array.from({ length: count }, (_, index) => join(folder, `${index}.jpg`));
  for (const path of paths) writeFileSync(path, bytes);
  const running = await startSignedIn({ dialogs: [] });
  // Five minutes for each wait: Playwright's default of 30 seconds could end the wait for a slow
  // save before there is anything to measure.
  running.page.setDefaultTimeout(300_000);
  try {
    // The `await` matters: without it, `finally` would stop the application while `run` is still
    // at work in its page.
    return await run(running.page, driveToolkit(running), paths);
  } finally {
    await running.stop();
  }
}

/** `body` has `pictures()`, which decodes one photo after another, and answers the milliseconds that count. */
async function inBareWorker(page: Page, paths: string[], body: string): Promise<number> {
  // A draw function works only until its loop moves on. The generator then resumes at `close()`,
  // which frees the bitmap, so one decoded photo is held at a time and a body must draw before it
  // asks for the next. The last line awaits at the top level, which is why the worker has to be a
  // module.
  const script = `
    async function* pictures() {
      for (const address of ${JSON.stringify(paths.map((path) => storedFileUrl(path)))}) {
        const picture = await createImageBitmap(await (await fetch(address)).blob());
        yield (width, height) => {
          const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
          context.drawImage(picture, 0, 0, width, height);
          return context;
        };
        picture.close();
      }
    }
    postMessage(await (async () => { ${body} })());`;
  // A worker cannot resolve a package name from node_modules, so the module's text is read here
  // and served under an address that the body can import.
  const gifenc = readFileSync(join(root, 'node_modules/gifenc/dist/gifenc.esm.js'));
  // No such script exists on disk; the answer of this route is the script. Both routes must
  // therefore be in place before the worker is created below.
  await page.route('**/bare.js', (route) => route.fulfill({ contentType: 'text/javascript', body: script }));
  await page
    .context()
    .route('**/gifenc.js', (route) => route.fulfill({ contentType: 'text/javascript', body: gifenc }));
  return page.evaluate(
    () =>
      new Promise((resolve) => {
        // The worker posts one message, the number its body returned, and that settles the
        // promise.
        new Worker('/bare.js', { type: 'module' }).onmessage = ({ data }) => resolve(data);
      }),
  );
}

/**
 * The clock runs from the choice of the files until the page shows their count. The reference
 * decodes the same photos and encodes them again at full size, one after another in a single
 * worker: if that takes 10 s, the tool has 6 s.
 */
const loading = () =>
  withPhotos(20, async (page, toolkit, paths) => {
    await toolkit.clickCard('格式转换');
    const value = await durationOf(async () => {
      await toolkit.choose(paths);
      await page.getByText('20 张').waitFor();
    });
    // The clock starts before the first photo is fetched, so reading and decoding count here,
    // unlike in the body for the GIF.
    const body = `const start = performance.now();
      for await (const draw of pictures()) await draw(4000, 3000).canvas.convertToBlob({ type: 'image/jpeg', quality: 1 });
      return performance.now() - start;`;
    return { value, reference: await inBareWorker(page, paths, body), unit: 'ms', aim: 'at most 0.6 times' };
  });

const gif = () =>
  withPhotos(30, async (page, toolkit, paths) => {
    await toolkit.openTool('GIF 制作', paths);
    await page.getByLabel('输出尺寸').fill('1020');
    // The photos are loaded and the size is set before the clock starts. It stops when the field
    // for the file name appears.
    const value = await durationOf(async () => {
      await toolkit.click('保存到图库');
      await page.getByLabel('文件名').waitFor();
    });
    // The frames are drawn and read back before the clock starts, so the reference holds nothing
    // but the choice of palettes, the mapping of pixels and the writing. The 30 frames wait in
    // memory meanwhile, at 1020 × 764 × 4 bytes or about 3.1 MB each.
    const body = `const { GIFEncoder, quantize, applyPalette } = await import('/gifenc.js');
      const frames = [];
      for await (const draw of pictures()) frames.push(draw(1020, 764).getImageData(0, 0, 1020, 764).data);
      const start = performance.now();
      const encoder = GIFEncoder();
      for (const pixels of frames) {
        const palette = quantize(pixels, 128);
        encoder.writeFrame(applyPalette(pixels, palette), 1020, 764, { palette });
      }
      encoder.finish();
      return performance.now() - start;`;
    return { value, reference: await inBareWorker(page, paths, body), unit: 'ms', aim: 'at most 1.5 times' };
  });

/** Tasks below 50 ms are not reported, and count as 0. */
async function longestTask(page: Page, run: () => Promise<unknown>) {
  return { value: await longestTaskOf(page, run), unit: 'ms', aim: 'at most 200 ms' };
}

/**
 * One watch spans the whole sequence, so the value is the worst task of any step, from loading the
 * photos to the last save. A step added here can raise the figure but not lower it.
 */
const everyKindOfWork = () =>
  withPhotos(20, (page, toolkit, paths) =>
    longestTask(page, async () => {
      await toolkit.openTool('图片压缩', paths);
      await toolkit.click('预估大小');
      await page.getByText('压缩约').waitFor();
      await toolkit.save();
      for (const tool of ['GIF 制作', '切图', '加水印']) {
        await toolkit.openTool(tool, paths.slice(0, 9));
        await toolkit.save();
      }
    }),
  );

const wholeFolder = () =>
  withPhotos(300, (page, toolkit, paths) =>
    longestTask(page, async () => {
      await toolkit.openTool('格式转换', paths);
      const { length } = await toolkit.save();
      // A run that lost photos on the way would have had less to do and would look better than it
      // is, so it fails instead.
      if (length !== paths.length) throw new Error(`Only ${length} photos were filed`);
    }),
  );

/** Drags across the element and back for three seconds, and counts how often the preview changes. */
async function picturesPerSecond(page: Page, toolkit: Toolkit, dragged: Locator) {
  // Waits for the drawing that earlier settings have caused, which would otherwise be counted as
  // an effect of the drag.
  const preview = await toolkit.settledPreview();
  await dragged.hover();
  const { x = 0, y = 0, width = 0, height = 0 } = (await dragged.boundingBox()) ?? {};
  // A handle leaves the object in the page, where the observers go on counting into it; a plain
  // `evaluate` would bring back a copy that stays at 0.
  const changes = await preview.evaluateHandle((canvas) => {
    const changes = { count: 0 };
    const count = () => changes.count++;
    // Setting a canvas's width is recorded as a mutation even if the number stays the same, so a
    // redraw at an unchanged size counts. Changes within one turn of the loop reach the callback
    // together and count once.
    new MutationObserver(count).observe(canvas, { attributeFilter: ['width'] });
    // Catches a control under the same parent whose value changes while the canvas keeps its
    // width.
    new MutationObserver(count).observe(canvas.parentNode as Node, {
      subtree: true,
      attributeFilter: ['aria-valuenow'],
    });
    return changes;
  });
  await page.mouse.down();
  const start = performance.now();
  for (let step = 0; performance.now() - start < 3000; step++) {
    // The pointer swings around the middle along a sine, one full swing in about 12.6 steps. An
    // element 100 px wide gives 40 px to each side, so the pointer stays inside it; from 150 px
    // on, the limit of 60 px holds.
    await page.mouse.move(x + width / 2 + Math.min(60, width / 2.5) * Math.sin(step / 2), y + height / 2);
  }
  // Read before the button is released, so a redraw caused by the release does not count. The time
  // is taken anew because the last move can end after the three seconds: 33 changes in 3.3 s make
  // 10 a second.
  const value = (await changes.jsonValue()).count / ((performance.now() - start) / 1000);
  await page.mouse.up();
  await toolkit.settledPreview();
  return { value, unit: 'a second', aim: 'at least 10' };
}

/**
 * Takes a function instead of a locator, since the page that the locator belongs to exists only
 * once `withPhotos` has started the application.
 */
const collage = (dragged: (page: Page) => Locator) => () =>
  withPhotos(9, async (page, toolkit, paths) => {
    await toolkit.openTool('拼图拼接', paths);
    await page.getByLabel('输出宽度').fill('3000');
    return picturesPerSecond(page, toolkit, dragged(page));
  });

const watermark = () =>
  withPhotos(1, async (page, toolkit, paths) => {
    await toolkit.openTool('加水印', paths);
    await page.getByLabel('平铺整张图').check();
    // Small letters and a narrow gap, repeated over the whole picture, give each redraw many marks
    // to place.
    await page.getByLabel('字号').fill('12');
    await page.getByLabel('间距').fill('40');
    return picturesPerSecond(page, toolkit, page.getByLabel('旋转'));
  });

const cutLine = () =>
  withPhotos(1, async (page, toolkit, paths) => {
    await toolkit.openTool('切图', paths);
    await toolkit.click('自由');
    return picturesPerSecond(page, toolkit, page.getByLabel('竖线 1'));
  });

export const measurements = [
  { name: 'loading 20 photos into the conversion tool', run: loading },
  { name: 'a GIF of 30 frames at 1020 px', run: gif },
  { name: 'the longest task while photos are loaded, estimated, encoded and saved', run: everyKindOfWork },
  {
    name: 'new pictures while a slider of a collage of 108 megapixels is dragged',
    run: collage((page) => page.getByLabel('间距')),
  },
  { name: 'new pictures while a photo in that collage is dragged', run: collage((page) => page.locator('canvas')) },
  { name: 'new pictures while the densest watermark is turned', run: watermark },
  { name: 'new pictures while a cut line is dragged', run: cutLine },
  { name: 'the longest task while 300 photos are converted and filed', run: wholeFolder },
];
