// Files as a user brings them. Those of Playwright's `setInputFiles` reach our window without a path.
import { truncateSync, writeFileSync } from 'node:fs';
import type { Locator, Page } from 'playwright-core';

/** Answers the one file chooser of the page. */
export async function chooseFiles(page: Page, files: string[]) {
  const session = await page.context().newCDPSession(page);
  // Yields a handle to the first file input, which the next command needs as its `objectId`; a
  // page without such an input gives none.
  const { result } = await session.send('Runtime.evaluate', {
    expression: 'document.querySelector("input[type=file]")',
  });
  await session.send('DOM.setFileInputFiles', { files, objectId: result.objectId });
  await session.detach();
}

export async function dropFiles(target: Locator, files: string[]) {
  // Aims at the centre: x 100 and width 50 give 125. An element without a box gives the point 0,
  // 0.
  const { x = 0, y = 0, width = 0, height = 0 } = (await target.boundingBox()) ?? {};
  const drag = { x: x + width / 2, y: y + height / 2, data: { items: [], files, dragOperationsMask: 1 } };
  const session = await target.page().context().newCDPSession(target.page());
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...drag });
  }
  await session.detach();
}

/** Silence, of which a minute takes 10 MB */
export function writeRecording(path: string, seconds: number) {
  const header = Buffer.alloc(44);
  // 44,100 frames of two 16-bit channels make 176,400 bytes a second, so 60 seconds take
  // 10,584,000 bytes.
  const perSecond = 44100 * 4;
  header.write('RIFF');
  header.write('WAVEfmt ', 8);
  for (const [at, value] of [
    [4, 36 + seconds * perSecond],
    [16, 16],
    [24, 44100],
    [28, perSecond],
  ] as const) {
    header.writeUInt32LE(value, at);
  }
  for (const [at, value] of [
    [20, 1],
    [22, 2],
    [32, 4],
    [34, 16],
  ] as const)
    header.writeUInt16LE(value, at);
  header.write('data', 36);
  header.writeUInt32LE(seconds * perSecond, 40);
  writeFileSync(path, header);
  // Lengthens the file past its header with zero bytes, which are silence in 16-bit samples, so
  // the sound is never held in memory. The length must match the sizes in the header.
  truncateSync(path, 44 + seconds * perSecond);
}
