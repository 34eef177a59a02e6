/*
 * Runs two of the project's scripts in a throwaway copy and judges them by the files they leave
 * there. A new copy stands ready before each test and is removed after it, so no test sees what
 * another wrote. The icon is read back as raw pixels. For the inspirations, a local server plays
 * the gallery, the script is led to it through its environment, and the list is then read from the
 * copy.
 */
import { mkdirSync, readFileSync, rmSync } from 'node:fs';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { sendJson, startServer } from '#main/testing/httpServer';
import { copyProject, type ProjectCopy, SCRIPTS_ONLY } from './projectCopy';

let copy: ProjectCopy;
beforeEach(() => {
  copy = copyProject(SCRIPTS_ONLY);
});
afterEach(() => copy.remove());

test('the default icon has round corners, and its letters fill their box', async () => {
  expect(await copy.run(['scripts/gen-icon.mjs'])).toMatch(/^PNG done: \d+ bytes\n$/);
  const { data, info } = await sharp(copy.path('build/icon.png')).raw().toBuffer({ resolveWithObject: true });
  // Four bytes a pixel and 256 pixels a row put (128, 2) at byte 2560. The hex has no leading
  // zeros, so a wholly transparent black pixel reads '0'.
  const colourAt = (x: number, y: number) => data.readUInt32BE((y * 256 + x) * 4).toString(16);
  expect([info.width, info.height, colourAt(2, 2), colourAt(128, 2)]).toEqual([256, 256, '0', 'f27638ff']);
  const all = Array.from({ length: 256 }, (_, index) => index);
  // A column counts when one of its pixels is pure white; blended edges do not.
  const columns = all.filter((x) => all.some((y) => colourAt(x, y) === 'ffffffff'));
  const rows = all.filter((y) => all.some((x) => colourAt(x, y) === 'ffffffff'));
  expect([columns[0], rows[0], rows.at(-1)]).toEqual([53, 68, 187]);
  expect(columns.at(-1)).toBeGreaterThanOrEqual(201); // the leg ends in a point
});

const LIST = 'resources/inspirations.json';
const items = (count: number) => Array.from({ length: count }, (_, id) => ({ conversationId: id, prompt: 'a cat' }));
const shipped = () => readFileSync(copy.path(LIST), 'utf8');

/** Fetches from a gallery with these pages, which refuses any other. */
async function fetchFrom(pages: object[][], ...args: string[]) {
  const gallery = await startServer(({ url }, response) => {
    // Pages count from 1. Any other address gives NaN, finds no page and is refused, while an
    // empty page still counts as an answer.
    const data = pages[Number(/^\/search\?kind=image&page=(\d+)&pageSize=20$/.exec(url ?? '')?.[1]) - 1];
    sendJson(response, 200, data ? { errorCode: 0, result: { data } } : { errorCode: 7, errorMsg: 'busy' });
  });
  const env = { INSPIRATIONS_URL: `${gallery.url}/search?kind=image` };
  return copy.node(['scripts/fetch-inspirations.mjs', ...args], env).finally(gallery.stop);
}

test('the gallery’s items become the shipped inspirations', async () => {
  const tag = ['古建筑', 'b', 'c', 'd', 'e', '游戏角色'];
  // Six tags are cut to five, a tag that is no list gives none, and two items with the same id
  // both stay.
  await fetchFrom([
    [
      { conversationId: 7, prompt: 'a gate', tag, images: [{ url: 'https://a.example/1.png' }, { url: 'other' }] },
      { conversationId: 8, prompt: 'a cup', tag: 'no list' },
      { conversationId: 8, prompt: 'a lamp', tag: ['创意灯'], images: [] },
    ],
  ]);
  const texts = (prompt: string) => ({ prompt_cn: prompt, prompt_en: prompt });
  const pictures = { ref_image: 'https://a.example/1.png', cover_image: 'https://a.example/1.png' };
  const expected = [
    { id: 'ernie-7', title: '古建筑', ...texts('a gate'), category: '人物', tags: tag.slice(0, 5), ...pictures },
    { id: 'ernie-8', title: 'AI 创作', ...texts('a cup'), category: '创意', tags: [] },
    { id: 'ernie-8', title: '创意灯', ...texts('a lamp'), category: '设计', tags: ['创意灯'] },
  ];
  // Compared as text, so the order of keys and the indentation count too.
  expect(shipped()).toBe(JSON.stringify(expected, null, 2));
});

// Neither 'x' nor '0' works as a limit. The short page is the last one taken: 20 + 7 = 27.
test.each([
  { why: 'a short page', pages: [20, 7, 20], most: 'x', count: 27, stderr: '' },
  { why: 'a page that fails', pages: [20], most: '0', count: 20, stderr: 'Failed to fetch page 2: busy\n' },
  { why: 'the most pages asked for', pages: [20, 20, 20], most: '2', count: 40, stderr: '' },
])('fetching ends with $why and keeps what came', async ({ pages, most, count, stderr }) => {
  expect(await fetchFrom(pages.map(items), most)).toMatchObject({ code: 0, stderr });
  expect(JSON.parse(shipped())).toHaveLength(count);
});

test('when nothing comes the shipped list stays; that and a failed write are failures', async () => {
  await fetchFrom([items(3)]);
  // One gallery refuses its first page, the other answers with an empty one.
  expect([(await fetchFrom([])).code, (await fetchFrom([[]])).code]).toEqual([1, 1]);
  expect(JSON.parse(shipped())).toHaveLength(3);

  // A folder in the file's place makes the write fail whatever rights the user has.
  rmSync(copy.path(LIST));
  mkdirSync(copy.path(LIST));
  expect(await fetchFrom([items(3)])).toMatchObject({ code: 1, stderr: expect.stringContaining('EISDIR') });
});
