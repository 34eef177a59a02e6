// The image pages under load: turning the history's pages, a folder of photos for a batch, a job with many references.
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { openAddress } from '#e2e/signedIn';
import { grainyPicture } from '#main/testing/pictures';
import { inApplication, longestTaskOf } from '../tools';
import { turnPages } from './galleryPage';

const PAGE = 25;
const PHOTOS = 50;

function photo(width: number, height: number) {
  return grainyPicture(width, height, 30).jpeg().toBuffer();
}

/** The file dialog answers with as many photos of 12 megapixels as are asked for. */
function withPhotos<Result>(photos: number, run: (page: Page) => Promise<Result>) {
  return inApplication(async ({ application, page }) => {
    const folder = join(application.userData, '..');
    writeFileSync(join(folder, 'photo.jpg'), await photo(4000, 3000));
    // A single answer that names the same file over and over; with 0 photos it is an empty list.
    application.answerDialogs(Array(photos).fill(join(folder, 'photo.jpg')));
    page.setDefaultTimeout(180_000);
    return run(page);
  });
}

/**
 * The exact match matters: `添加` is also the beginning of `添加参考图`, and a loose search would find
 * both.
 */
const button = (page: Page, name: string) => page.getByRole('button', { name, exact: true });

async function turnHistory(page: Page) {
  const picture = `data:image/jpeg;base64,${(await photo(400, 400)).toString('base64')}`;
  const paths = await page.evaluate(
    async ({ picture, count }) => {
      // Saves the one picture 200 times in turn, enough for the first page and the seven turns of
      // `turnPages`. Each save gives a path of its own, so the pages have different pictures to
      // show.
      const saved: string[] = [];
      while (saved.length < count)
        saved.push((await api.imageGen.invoke('saveLocalEdited', 'a.jpg', picture)).result_path);
      return saved;
    },
    { picture, count: 8 * PAGE },
  );
  // Opened only after the saves, so the history has its records when it loads.
  await openAddress(page, '/image-gen');
  return turnPages(page, paths, PAGE);
}

async function addPhotos(page: Page) {
  await openAddress(page, '/batch-gen');
  await button(page, '添加参考图').waitFor();
  // Only what happens inside the callback is measured; opening the page and waiting for its button
  // stay outside.
  return longestTaskOf(page, async () => {
    await button(page, '添加参考图').click();
    // The count appears in the text once all 50 have joined, which ends the measurement.
    await page.getByText(`${PHOTOS} 张参考图`).waitFor();
  });
}

async function startWithReferences(page: Page) {
  // The provider and model are stored before the page is opened, so that it can start with them.
  await page.evaluate(async () => {
    await api.settings.invoke('set', 'imagegen_provider_id', 'cloud:default');
    await api.settings.invoke('set', 'imagegen_model_id', 'gpt-image-1');
  });
  await openAddress(page, '/image-gen?prompt=cat');
  await button(page, '添加').click();
  // All ten references must be in before the clock starts, or their loading would count as part of
  // the generation.
  await page.getByText('10 / 10').waitFor();
  await page.getByLabel('批量数量').fill('10');
  return longestTaskOf(page, async () => {
    await button(page, '开始生成').click();
    // Counted from zero, so this is the tenth picture.
    await page.locator('figure img').nth(9).waitFor();
  });
}

export const measurements = [
  {
    name: `turning a page of the image history until all ${PAGE} are painted`,
    run: async () => ({ ...(await withPhotos(0, turnHistory)), unit: 'ms', aim: 'at most 2 times' }),
  },
  {
    name: `the page's longest task while ${PHOTOS} photos of 12 megapixels join a batch`,
    run: async () => ({ value: await withPhotos(PHOTOS, addPhotos), unit: 'ms', aim: 'at most 200 ms' }),
  },
  {
    name: "the page's longest task from the start to the end of ten pictures with ten references",
    run: async () => ({ value: await withPhotos(10, startWithReferences), unit: 'ms', aim: 'at most 50 ms' }),
  },
];
