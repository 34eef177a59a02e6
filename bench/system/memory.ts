// What the page holds after it has shown every page again and again.
import { join } from 'node:path';
import type { CDPSession, Page } from 'playwright-core';
import sharp from 'sharp';
import { CLOUD_MODELS, layOut } from '#e2e/canvas/canvasPages';
import { openAddress, startSignedIn } from '#e2e/signedIn';
import { plainPicture } from '#main/testing/pictures';

const ROUNDS = 5;
const MB = 1024 * 1024;

interface Root {
  __vue_app__: { config: { globalProperties: { $router: { getRoutes(): { path: string; meta: object }[] } } } };
}

/** Puts something into the lists. Answers an address for each page of a single record, by the page's path. */
async function makeRecords(page: Page, folder: string): Promise<Record<string, string>> {
  const path = join(folder, 'picture.png');
  await plainPicture(1024, 1024, 'teal').toFile(path);
  const picture = `data:image/png;base64,${(await sharp(path).toBuffer()).toString('base64')}`;
  const { category, generation } = await page.evaluate(async (picture) => {
    const bot = await api.bot.invoke('create', { name: '助手' });
    await api.chat.invoke('createConversation', bot.id);
    const saved = Array.from({ length: 10 }, () => api.imageGen.invoke('saveLocalEdited', 'a.png', picture));
    const [generation] = await Promise.all(saved);
    return { category: await api.knowledge.invoke('createCategory', { name: '资料' }), generation };
  }, picture);
  const canvas = await layOut(page, {
    project: { title: '画布', ...CLOUD_MODELS },
    nodes: [
      ['textInput', 0, 0],
      ['text2img', 400, 0],
    ],
    edges: [[0, 1, 'input']],
  });
  return {
    '/knowledge/:categoryId': `/knowledge/${category.id}`,
    '/canvas/:id': `/canvas/${canvas}`,
    '/image-edit/:id': `/image-edit/${generation?.id}`,
  };
}

/** The paths of the router's own table that show a page in the frame. */
function listPaths(page: Page): Promise<string[]> {
  return page.evaluate(() => {
    const { $router } = (document.getElementById('app') as unknown as Root).__vue_app__.config.globalProperties;
    return $router.getRoutes().flatMap(({ path, meta }) => ('title' in meta ? [path] : []));
  });
}

/** Runs in the page. Settles when the frame holds a page that has stopped changing. */
function settled() {
  const main = document.querySelector('main') as HTMLElement;
  return new Promise<void>((resolve) => {
    let hasChanged = true;
    const observer = new MutationObserver(() => (hasChanged = true));
    observer.observe(main, { childList: true, subtree: true });
    const looking = setInterval(() => {
      if (!hasChanged && main.childElementCount > 0) {
        clearInterval(looking);
        observer.disconnect();
        resolve();
      }
      hasChanged = false;
    }, 200);
  });
}

/** Scripts' objects, elements and buffers, once the garbage is gone. The code that the engine compiles counts too. */
async function heldMegabytes(devTools: CDPSession): Promise<number> {
  for (let pass = 0; pass < 3; pass++) await devTools.send('HeapProfiler.collectGarbage');
  const { usedSize, embedderHeapUsedSize, backingStorageSize } = await devTools.send('Runtime.getHeapUsage');
  return (usedSize + embedderHeapUsedSize + backingStorageSize) / MB;
}

async function besideFirstRound() {
  const { application, page, stop } = await startSignedIn();
  try {
    const ofRecords = await makeRecords(page, join(application.userData, '..'));
    const addresses = (await listPaths(page)).map((path) => ofRecords[path] ?? path);
    const unknown = addresses.find((address) => address.includes(':'));
    if (unknown) throw new Error(`No record was made for ${unknown}`);
    const devTools = await page.context().newCDPSession(page);
    const held: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      for (const address of [...addresses, '/chat']) {
        await openAddress(page, address);
        await page.evaluate(settled);
      }
      held.push(await heldMegabytes(devTools));
    }
    return { value: held.at(-1), reference: held[0], unit: 'MB', aim: 'at most 1.2 times that after the first round' };
  } finally {
    await stop();
  }
}

export const measurements = [{ name: `the page's memory after ${ROUNDS} visits of every page`, run: besideFirstRound }];
