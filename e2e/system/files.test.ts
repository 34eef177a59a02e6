// The user's files as the pages meet them: shown, sought, chosen, copied and filed.

import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startServer } from '#main/testing/httpServer';
import { plainPicture } from '#main/testing/pictures';
import { type Application, newUserData, startApplication } from '../application';
import { writeRecording } from '../realFiles';

const userData = newUserData();
const pictures = join(userData, 'pictures');
let application: Application;
let page: Page;

beforeAll(async () => {
  mkdirSync(pictures, { recursive: true });
  const background = { r: 255, g: 0, b: 0, alpha: 0.5 };
  const picture = plainPicture(800, 400, background, 4);
  // Both files come from one picture, so they share the size of 800 by 400 and the half
  // transparency the tests look for.
  for (const name of ['a.png', 'b.webp']) await picture.clone().toFile(join(pictures, name));
  // The dialogs are answered in this order: the first gives a.png, and null cancels the second.
  // The thumbnail test uses up both, so another test that opens a dialog needs an entry of its own
  // in the right place.
  application = startApplication({ userData, dialogs: [join(pictures, 'a.png'), null] });
  page = await application.page();
});
afterAll(async () => {
  await application.stop();
  rmSync(join(userData, '..'), { recursive: true });
});

test('a long recording can be sought without loading it whole', async () => {
  // The recording must be longer than the 550 seconds sought below, since a media element does not
  // seek past its end.
  writeRecording(join(userData, 'long.wav'), 600);
  const { at, loaded } = await page.evaluate(async () => {
    const video = document.createElement('video');
    const happened = (event: string) =>
      new Promise((resolve) => video.addEventListener(event, resolve, { once: true }));
    // The listener is in place before src is set, and the one for seeked before currentTime
    // changes, so neither event can fire unheard.
    const ready = happened('loadeddata');
    video.src = 'local-file://video?rel=long.wav';
    await ready;
    const sought = happened('seeked');
    video.currentTime = 550;
    await sought;
    const ranges = Array.from({ length: video.buffered.length }, (_, index) => [
      video.buffered.start(index),
      video.buffered.end(index),
    ]);
    // Adds up the buffered stretches in seconds: 0 to 20 and 540 to 600 would give 80. A recording
    // loaded whole would give about 600 and miss the limit of 400.
    return { at: video.currentTime, loaded: ranges.reduce((sum, [start = 0, end = 0]) => sum + end - start, 0) };
  });
  expect(at).toBe(550);
  expect(loaded).toBeLessThan(400);
});

test('a chosen picture is shown as a thumbnail once it is made', async () => {
  const sizes = await page.evaluate(async () => {
    const { filePaths } = await api.dialog.openFile({ title: '选择图片', properties: ['openFile'] });
    const widthOf = async (v: number) => {
      const image = new Image();
      // v makes the two addresses differ, so the second image is not simply the one the browser
      // already holds for the first.
      image.src = `/file?p=${encodeURIComponent(filePaths[0] ?? '')}&thumb=1&v=${v}`;
      await image.decode();
      return image.naturalWidth;
    };
    // Before the thumbnail is made the address must still give an image that decodes, as decode
    // would reject otherwise. That early image is 32 wide, the finished thumbnail 360.
    const early = await widthOf(1);
    await api.imageGen.invoke('preloadThumbnails', filePaths);
    return [early, await widthOf(2), (await api.dialog.openFile({})).canceled];
  });
  expect(sizes).toEqual([32, 360, true]);
});

test('a copied picture lies on the clipboard with its transparency', async () => {
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  const copied = await page.evaluate(async (path) => {
    const result = await api.clipboard.writeImage(path);
    const [item] = await navigator.clipboard.read();
    const picture = await createImageBitmap((await item?.getType('image/png')) as Blob);
    const canvas = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;
    canvas.drawImage(picture, 0, 0);
    // The fourth byte of a pixel is its alpha. Half of 255 is 127.5, which arrives as 128; a
    // picture that lost its transparency would give 255.
    return [result.success, picture.width, canvas.getImageData(0, 0, 1, 1).data[3]];
  }, 'pictures/b.webp');
  expect(copied).toEqual([true, 800, 128]);
});

test('a canvas reads a picture of another host through the relay', async () => {
  const png = await plainPicture(7, 5, 'blue').png().toBuffer();
  // The server sends no CORS header, so an image drawn straight from it would taint the canvas and
  // getImageData would throw. Through the relay the image belongs to the page's own origin.
  const host = await startServer((_request, response) => response.setHeader('Content-Type', 'image/png').end(png));
  const address = `${host.url}/a.png`;
  const blue = await page.evaluate(async (url) => {
    const image = new Image();
    image.src = `/relay?url=${encodeURIComponent(url)}`;
    await image.decode();
    const canvas = new OffscreenCanvas(1, 1).getContext('2d') as OffscreenCanvasRenderingContext2D;
    canvas.drawImage(image, 0, 0);
    return canvas.getImageData(0, 0, 1, 1).data[2];
  }, address);
  host.stop();
  expect(blue).toBe(255);
});

test('a folder goes into the gallery', async () => {
  const listed = await page.evaluate(async (folder) => {
    const { id } = await api.gallery.invoke('createCategory', { name: '旅行' });
    const added = await api.gallery.invoke('addFolder', id, folder, true);
    const { items } = await api.gallery.invoke('listItemsPaged', id, '', 1, 30);
    // Sorting makes the check independent of the order in which the gallery lists the files.
    return [added, items.map(({ name, width }) => [name, width]).sort()];
  }, pictures);
  expect(listed).toEqual([
    { added: 2, skipped: 0 },
    [
      ['a.png', 800],
      ['b.webp', 800],
    ],
  ]);
});
