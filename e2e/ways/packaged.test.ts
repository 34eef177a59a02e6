// What users get: the packaged build, far from the sources and from every package that only developers have.
import { mkdtempSync, readdirSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { App } from 'vue';
import { grainyPicture } from '#main/testing/pictures';
import { afterRestart, root } from '../application';
import { layOut } from '../canvas/canvasPages';
import { noticed } from '../notices';
import { copyProject } from '../packaging/projectCopy';
import { driveToolkit } from '../pictures/toolkit';
import { filmOf } from './film';
import { expectPictures, install, walk } from './walk';

/** The vendor of cut-outs is never asked: the back end cannot look its name up. */
const WITHOUT_NAMES = `import dns from 'node:dns';
  const { lookup } = dns;
  dns.lookup = (name, ...rest) =>
    name.endsWith('.com') ? process.nextTick(rest.at(-1), new Error('no way to ' + name)) : lookup(name, ...rest);`;

/**
 * The Chinese characters and the space become part of the installed program's path, so everything
 * it loads has to cope with them.
 */
const folder = mkdtempSync(join(tmpdir(), 'trellisk-安装 '));
const program = join(folder, 'app');
const photo = join(folder, '照片.png');

beforeAll(async () => {
  const copy = copyProject();
  // The build is moved out before the copy of the project is removed, and the copy goes even if
  // building fails. The rename needs both places on one file system.
  try {
    renameSync(await copy.build(), program);
  } finally {
    copy.remove();
  }
  await grainyPicture(1024, 1024, 40).toFile(photo);
});
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/**
 * Reads the routes from the running application, which Vue attaches to the element it is mounted
 * on. A new page is thus visited without being listed here; routes without a title are left out.
 */
function listPages(page: Page) {
  return page.evaluate(() => {
    const { __vue_app__ } = document.querySelector('#app') as Element & { __vue_app__: App };
    const routes = __vue_app__.config.globalProperties.$router.getRoutes();
    return routes.flatMap(({ path, meta }) => (meta.title ? { path, title: String(meta.title) } : []));
  });
}

test('it signs in, chats and opens every page without an error in the console', async () => {
  const entries = readdirSync(program, { recursive: true, withFileTypes: true });
  expect(entries.filter((entry) => entry.isSymbolicLink())).toEqual([]); // a link could lead back to the sources
  const { page, cloud } = await install({ program, env: { TRELLISK_SKILLS: '' } });
  const { see, visit, startConversation } = walk(page);
  const errors: string[] = [];
  // The page's address is noted when the error arrives, so a failure names the page it happened
  // on. Listening starts before the reload below, which repeats the start.
  page.on('console', (message) => {
    if (message.type() === 'error') errors.push(`${page.url()}: ${message.text()} ${message.location().url}`);
  });
  await page.reload(); // what the start itself says counts too

  await page.evaluate(() => api.bot.invoke('create', { name: '助手' }));
  const say = await startConversation();
  await cloud.control('POST /replies', [{ content: '这样写：\n```js\nconst answer = 42;\n```' }]);
  await say('你好');
  // This class is put on the word `const` by the highlighter, so waiting for it shows that the
  // highlighter was packaged and loaded.
  await page.locator('code .hljs-keyword').waitFor();

  // Made smaller and turned into base64, because the picture has to reach the page as text.
  const picture = await sharp(photo).resize(200).toBuffer();
  const [category, edited] = await page.evaluate(
    (data) =>
      Promise.all([
        api.knowledge.invoke('createCategory', { name: '手册' }),
        api.imageGen.invoke('saveLocalEdited', 'a.png', data),
      ]),
    picture.toString('base64'),
  );
  // The keys are the routes' own patterns. These three pages need a record that exists, so one is
  // made for each.
  const ids: Record<string, string> = {
    '/knowledge/:categoryId': category.id,
    '/image-edit/:id': edited.id,
    '/canvas/:id': await layOut(page, filmOf('灯塔')),
  };
  const pages = await listPages(page);
  // Without this floor an empty list would let the loop pass without visiting a single page.
  expect(pages.length).toBeGreaterThan(30);
  for (const { path, title } of pages) {
    // For example, `/canvas/:id` becomes `/canvas/` followed by the id of the canvas laid out
    // above. Paths without a parameter stay as they are.
    await visit(path.replace(/:\w+/, ids[path] ?? ''), title);
    // The order counts: a spinner that has not appeared yet also passes as hidden, so the page
    // must first show something to click.
    await page.getByRole('main').locator('button, a').first().waitFor();
    await page.getByRole('main').locator('.ui-spinner').first().waitFor({ state: 'hidden' });
    if (path === '/image-edit/:id') await page.locator('[data-sheet]').waitFor();
    if (path === '/canvas/:id') await see('关键帧抽取');
  }
  expect(errors).toEqual([]);
  await expect.poll(() => page.evaluate(() => api.promptSkill.invoke('list'))).not.toEqual([]);
});

test('what loads on first use is in it', async () => {
  // `--import` runs the code before the program's own, so the replaced `lookup` is in place when
  // the first name is asked for. Encoding is needed because NODE_OPTIONS is split at spaces.
  const NODE_OPTIONS = `--import=data:text/javascript,${encodeURIComponent(WITHOUT_NAMES)}`;
  const running = await install({ program, env: { NODE_OPTIONS } });
  const { page } = running;
  const { click, see, visit } = walk(page);

  for (const name of ['plan.pdf', 'character-map.pdf', 'plan.docx', 'plan.doc', 'scores.xlsx', 'scores.xls']) {
    const path = join(root, 'main/knowledge/reading/fixtures', name);
    const read = await page.evaluate((path) => api.chat.invoke('readDocument', path), path);
    // One Chinese character is enough to show that the reader for this format was loaded and
    // decoded the text. The name tells which file failed.
    expect(read, name).toMatchObject({ ok: true, text: expect.stringMatching(/\p{Script=Han}/u) });
  }

  // The account is made up. The error from the replaced `lookup` shows that the vendor's client
  // was loaded and got as far as sending.
  const tried = await page.evaluate(async (photo) => {
    const account = { name: '主账号', access_key_id: 'LTAI56789', access_key_secret: 'hush' };
    return api.matting.invoke('testProvider', (await api.matting.invoke('createProvider', account)).id, photo);
  }, photo);
  expect(tried).toMatchObject({ ok: false, error: expect.stringContaining('no way to') }); // as far as its request

  await visit('/tools', '小工具');
  await click('添加工具');
  await page.getByLabel('实现代码 (JavaScript)').fill('return { product: 6 * 7 }');
  await click('运行测试');
  // The code holds only `6 * 7`, so 42 can appear only if it was really run.
  await see('"product": 42');

  // Grain makes an answer so large that a thread reads it.
  await visit('/image-gen', 'AI 生图');
  const order = { prompt: '噪点', modelProviderId: 'cloud:default', modelId: 'gpt-image-1', size: '1:1' };
  const b64_json = (await sharp(photo).toBuffer()).toString('base64');
  const grain = { status: 200, body: { data: [{ b64_json }] } };
  // The rule must stand before the order is given, as it answers the request with the grainy
  // photo.
  await running.cloud.control('POST /rules', { match: { path: '*/images/generations' }, then: grain });
  await page.evaluate((order) => api.imageGen.invoke('generate', order), order);
  await expectPictures(page.locator('figure'), 1);

  const toolkit = driveToolkit(running);
  // The same photo twice makes two frames, which are saved as one GIF.
  await toolkit.openTool('GIF 制作', [photo, photo]);
  expect(await toolkit.save()).toMatchObject([{ file_type: 'gif' }]);
  await visit('/gallery', '本地图库');
  await click('同步检测');
  // The two items are the generated picture and the GIF, and the same two must be back after the
  // restoration at the end.
  await see('检测完成：检查 2 项，全部有效');
  await click('知道了');

  await visit('/settings', '设置');
  await see('API 基础地址'); // the page grows with it, and would push the open menu out of the window
  await click('立即备份');
  await page.getByRole('menuitem', { name: '完整备份' }).click();
  await noticed(page, '备份完成');
  await click('恢复');
  // Restoring restarts the application, so the last check needs the returned page and a new `walk`
  // for it.
  const restored = await afterRestart(running, () => click('确认恢复'));
  await walk(restored).visit('/gallery', '本地图库');
  await expectPictures(restored.locator('figure'), 2);
});
