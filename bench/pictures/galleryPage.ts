// Turning pages of a very large gallery, beside the same browser showing the same pictures alone.
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { startTestCloud } from '#cloud-standin/testing';
import { startApplication } from '#e2e/application';
import { openAddress } from '#e2e/signedIn';
import { closeDatabase, getDatabase } from '#main/core/store/database';
import { insertItems } from '#main/gallery/items';
import { plainPicture } from '#main/testing/pictures';
import { median, useTemporaryStore } from '../tools';

const ITEMS = 100_000;
const IMPORTED = 10_000;
const PAGE = 30;
const TURNS = 7;

/** The newest items have files, enough for every page that is turned to. */
async function fillGallery(folder: string): Promise<string[]> {
  // Throws if the folder is already there, so the store has to be a fresh one.
  mkdirSync(folder);
  const paths: string[] = [];
  // Eight pages of 30, which makes 240 files: the page shown at first and one for each of the
  // seven turns.
  for (let index = 0; index < (TURNS + 1) * PAGE; index++) {
    // Grain gives the JPEG files some substance; a flat colour would compress to almost nothing
    // and load too easily.
    const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
    const background = { r: index % 255, g: 120, b: 90 };
    const picture = sharp({ create: { width: 400, height: 400, channels: 3, background, noise } });
    const path = join(folder, `${index}.jpg`);
    writeFileSync(path, await picture.jpeg().toBuffer());
    paths.push(path);
  }
  getDatabase().exec('DELETE FROM gallery_items');
  // These 99,760 rows have no files behind them. They only make the table long, so a page that
  // reached them would have no picture to paint.
  const older = Array.from({ length: ITEMS - paths.length }, (_, index) => `/pictures/${index}.jpg`);
  const images = [...older, ...paths].map((path) => ({ path, width: 1024, height: 1024, size: 1_000_000 }));
  insertItems('__sys_creation__', images);
  // The application that `inGallery` starts next works on the same folder, so this process lets go
  // of the database first.
  closeDatabase();
  return paths;
}

/** Runs in the page. Answers how long both took until the last of the pictures was painted. */
async function turnPage(count: number): Promise<{ value: number; reference: number }> {
  const frame = () => new Promise(requestAnimationFrame);
  const cards = () => [...document.querySelectorAll<HTMLImageElement>('figure img')];
  // Looks the images up again on every frame, because the list may be replaced while it waits. An
  // image that failed to load also counts as complete, but then `decode` rejects, so a broken
  // picture ends the measurement instead of passing as a fast one.
  async function untilPainted(find: () => HTMLImageElement[]) {
    while (find().length < count || find().some((image) => !image.complete)) await frame();
    await Promise.all(find().map((image) => image.decode()));
    // A frame callback runs before its frame is painted. Only in the second one has the frame with
    // the decoded pictures gone through.
    await frame();
    await frame();
  }

  // The old cards can stay in place for a while after the click. Their addresses are noted so that
  // only new ones count, which requires that two neighbouring pages share no picture.
  const before = new Set(cards().map((image) => image.src));
  let start = performance.now();
  document.querySelector<HTMLElement>('[aria-label="下一页"]')?.click();
  await untilPainted(() => cards().filter((image) => !before.has(image.src)));
  const value = performance.now() - start;

  const addresses = cards().map((image) => `${image.src}0`); // another version is not in the browser's memory
  const alone = document.createElement('div');
  alone.style.cssText = 'position: fixed; inset: 0; display: grid; grid-template-columns: repeat(6, 168px)';
  // The clock starts after the addresses and the grid are ready, so the reference covers only
  // creating, loading and painting the images.
  start = performance.now();
  alone.append(
    ...addresses.map((address) => Object.assign(new Image(168, 168), { src: address, style: 'object-fit: cover' })),
  );
  document.body.append(alone);
  await untilPainted(() => [...alone.querySelectorAll('img')]);
  const reference = performance.now() - start;
  // The grid lies over the whole window and has to go before the next turn.
  alone.remove();
  return { value, reference };
}

/** Of any list of `figure`s with a pager, whose thumbnails are made beforehand */
export async function turnPages(page: Page, paths: string[], pageSize = PAGE) {
  await page.evaluate((all) => api.imageGen.invoke('preloadThumbnails', all), paths);
  // `nth` counts from zero, so this waits for the last card of the first page. Otherwise
  // `turnPage` could note an incomplete set of old pictures and take late ones for new.
  await page
    .locator('figure img')
    .nth(pageSize - 1)
    .waitFor();
  const turns: { value: number; reference: number }[] = [];
  // Each turn starts on the page where the one before ended, so they must run one after another.
  for (let turn = 0; turn < TURNS; turn++) turns.push(await page.evaluate(turnPage, pageSize));
  // The two medians are taken separately and may come from different turns.
  return { value: median(turns.map(({ value }) => value)), reference: median(turns.map(({ reference }) => reference)) };
}

async function inGallery<Result>(userData: string, run: (page: Page) => Promise<Result>): Promise<Result> {
  const cloud = await startTestCloud();
  const application = startApplication({ userData, env: { TRELLISK_CLOUD: cloud.url } });
  const page = await application.page();
  // The token is stored before the reload, so that the page starts up with it; the navigation is
  // then awaited before the gallery is opened.
  await page.evaluate((token) => desktop.secrets.set('cloud_token', token), await cloud.signIn());
  await page.reload();
  await page.getByRole('navigation', { name: '账号与设置' }).waitFor();
  await openAddress(page, '/gallery');
  const result = await run(page);
  await application.stop();
  await cloud.stop();
  return result;
}

/** Runs in the page. Answers how long other calls had to wait while the folder came in. */
async function importFolder(folder: string): Promise<number> {
  // Sends one small call after another while the import runs. If one is answered after 5 ms and
  // the next after 240 ms, the result is 240.
  let isDone = false;
  // Not awaited here, or the loop below could not run beside it. `finally` sets the flag after a
  // failure too, so the loop ends and the later `await adding` throws the error.
  const adding = api.gallery.invoke('addFolder', '__sys_creation__', folder, true).finally(() => {
    isDone = true;
  });
  let longest = 0;
  while (!isDone) {
    const start = performance.now();
    await api.dataDir.get();
    longest = Math.max(longest, performance.now() - start);
  }
  await adding;
  return longest;
}

export const measurements = [
  {
    name: `turning a page of the gallery with ${ITEMS} pictures until all ${PAGE} are painted`,
    async run() {
      const userData = useTemporaryStore();
      const paths = await fillGallery(join(userData, 'gallery-page'));
      const times = await inGallery(userData, (page) => turnPages(page, paths));
      return { ...times, unit: 'ms', aim: 'at most 2 times' };
    },
  },
  {
    name: `the longest wait of other calls while a folder of ${IMPORTED} pictures comes in`,
    async run() {
      const userData = useTemporaryStore();
      const folder = join(userData, 'gallery-import');
      mkdirSync(folder);
      const picture = await plainPicture(64, 64, 'red').png().toBuffer();
      // The picture is encoded once and written under 10,000 names, so only the writing is
      // repeated.
      for (let index = 0; index < IMPORTED; index++) writeFileSync(join(folder, `${index}.png`), picture);
      const value = await inGallery(userData, (page) => page.evaluate(importFolder, folder));
      return { value, unit: 'ms', aim: 'at most 300 ms' };
    },
  },
];
