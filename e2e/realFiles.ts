// Files as a user brings them. Those of Playwright's `setInputFiles` reach our window without a path.
import type { Locator, Page } from 'playwright-core';

/** Answers the one file chooser of the page. */
export async function chooseFiles(page: Page, files: string[]) {
  const session = await page.context().newCDPSession(page);
  const { result } = await session.send('Runtime.evaluate', {
    expression: 'document.querySelector("input[type=file]")',
  });
  await session.send('DOM.setFileInputFiles', { files, objectId: result.objectId });
  await session.detach();
}

export async function dropFiles(target: Locator, files: string[]) {
  const { x = 0, y = 0, width = 0, height = 0 } = (await target.boundingBox()) ?? {};
  const drag = { x: x + width / 2, y: y + height / 2, data: { items: [], files, dragOperationsMask: 1 } };
  const session = await target.page().context().newCDPSession(target.page());
  for (const type of ['dragEnter', 'dragOver', 'drop'] as const) {
    await session.send('Input.dispatchDragEvent', { type, ...drag });
  }
  await session.detach();
}
