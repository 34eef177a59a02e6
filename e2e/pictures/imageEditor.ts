// Drives the image editor, for its tests and its measurements.
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { openAddress } from '../signedIn';

/** A place on the picture, in shares of its width and height */
type Place = [x: number, y: number];

/**
 * Asks sharp for raw RGBA, so that a pixel is four bytes even in a file without alpha, and pixel
 * (x, y) starts at byte (y * width + x) * 4. `at` takes shares from 0 to 1 and scales by width -
 * 1: in a picture 101 wide, 0.5 is column 50 and 1 is column 100, the last one.
 */
export async function readPixels(file: string | Buffer) {
  const { data, info } = await sharp(file).ensureAlpha().raw().toBuffer({ resolveWithObject: true });
  const { width, height } = info;
  const pixel = (x: number, y: number) => [...data.subarray((y * width + x) * 4, (y * width + x + 1) * 4)];
  const at = (x: number, y: number) => pixel(Math.round(x * (width - 1)), Math.round(y * (height - 1)));
  return { data, size: [width, height], pixel, at };
}

export function driveEditor(page: Page) {
  const { button, click } = buttonsOf(() => page);
  const panel = (title: string) => page.getByRole('region', { name: title, exact: true });
  const tool = (name: string) => page.getByRole('toolbar').getByRole('button', { name, exact: true }).click();
  const toast = (text: string) => noticed(page, text);
  const slide = (name: string, value: number) => page.getByRole('slider', { name, exact: true }).fill(String(value));
  const sheet = page.locator('[data-sheet]');

  // Goes by way of the gallery, so that a sheet left from an earlier picture cannot satisfy the
  // wait in `open`.
  async function visit(address: string) {
    await openAddress(page, '/gallery');
    await page.getByRole('heading', { name: '本地图库', level: 1 }).waitFor();
    await openAddress(page, address);
  }

  async function open(path: string, query: Record<string, string> = {}) {
    await visit(`/image-edit/_local?${new URLSearchParams({ path, ...query })}`);
    await sheet.waitFor();
  }

  // Turns shares into viewport pixels: with the sheet at x 100 and 400 wide, 0.25 becomes 200. The
  // box is measured at each call, because a zoom changes it.
  async function pointAt([x, y]: Place): Promise<[number, number]> {
    const box = await sheet.boundingBox();
    if (!box) throw new Error('No picture is open');
    return [box.x + x * box.width, box.y + y * box.height];
  }

  async function drag(from: Place, to: Place) {
    await page.mouse.move(...(await pointAt(from)));
    await page.mouse.down();
    // The steps send moves in between, as a hand would, instead of one jump to the end.
    await page.mouse.move(...(await pointAt(to)), { steps: 4 });
    await page.mouse.up();
  }

  /** Turns the wheel over the middle of the picture, and waits until that has taken effect. */
  async function zoom(deltaY: number) {
    // The changed style is the sign that the zoom took effect; a wheel turn that alters nothing
    // would wait until the timeout.
    const before = await sheet.getAttribute('style');
    await page.mouse.move(...(await pointAt([0.5, 0.5])));
    await page.mouse.wheel(0, deltaY);
    await sheet.and(page.locator(`:not([style="${before}"])`)).waitFor();
  }

  /** Saves over the record, and answers the pixels of its file. */
  async function save() {
    await click('覆盖保存');
    await button('覆盖保存').waitFor();
    const path = await page.evaluate(async () => {
      // The record's id is the third piece of the hash: '#/image-edit/abc?x=1' splits into '#',
      // 'image-edit', 'abc' and 'x=1'.
      const record = await api.imageGen.invoke('getGeneration', location.hash.split(/[/?]/)[2] ?? '');
      return api.imageGen.invoke('getAbsolutePath', record?.result_path ?? '');
    });
    return readPixels(path);
  }

  /** The colour that the canvas shows there, after the next frame */
  async function shownAt(place: Place) {
    return page.evaluate(
      async ([x, y]) => {
        await new Promise(requestAnimationFrame);
        const canvas = document.querySelector('canvas') as HTMLCanvasElement;
        const { left, top, width } = canvas.getBoundingClientRect();
        // Canvas pixels for each CSS pixel: a canvas 1600 wide that is shown at 800 gives 2. The
        // same ratio serves for y, so both axes have to be scaled alike.
        const ratio = canvas.width / width;
        return [...(canvas.getContext('2d')?.getImageData((x - left) * ratio, (y - top) * ratio, 1, 1).data ?? [])];
      },
      await pointAt(place),
    );
  }

  return { button, panel, click, tool, toast, slide, sheet, visit, open, pointAt, drag, zoom, save, shownAt };
}
