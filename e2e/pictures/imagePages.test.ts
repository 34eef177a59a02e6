/*
 * Walks one signed-in application through its picture pages: the form with its history, the batch,
 * the creations and the gallery, with a short visit to the editor. The tests share one page and
 * one set of records and have to run in order, since later ones count the pictures and rely on the
 * prompts and the model that earlier ones left. Failures and delays are set up at the cloud or by
 * holding the page's own requests. Outcomes are mostly read from the page, and otherwise from the
 * clipboard or from what the cloud received.
 */
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { buttonsOf, chooseIn } from '../controls';
import { noticed } from '../notices';
import { holdRequests } from '../requests';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

let running: SignedIn;
let page: Page;
let photos: string[];
let broken: string;

beforeAll(async () => {
  // No file dialog has an answer yet; a test that opens one supplies the paths first, through
  // answerDialogs.
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  // Without this the page could not read the clipboard back for the checks.
  await page.context().grantPermissions(['clipboard-read', 'clipboard-write']);
  // The space and the Chinese characters in the folder's name, like the upper-case ending of
  // b.PNG, make the paths harder to handle than usual.
  const folder = join(running.application.userData, '..', '照 片');
  mkdirSync(folder);
  const photo = await plainPicture(2000, 1500, 'teal').png().toBuffer();
  photos = ['a.png', 'b.PNG', 'c.png'].map((name) => join(folder, name));
  for (const path of photos) writeFileSync(path, photo);
  broken = join(folder, 'broken.png');
  // The name promises a PNG, so only reading the content can show that it is none.
  writeFileSync(broken, 'no picture');
  await openAddress(page, '/image-gen');
});
afterAll(() => running.stop());

/**
 * Takes a function, because `page` has no value until beforeAll has run.
 */
const { button } = buttonsOf(() => page);
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true });
const cards = () => page.locator('figure');
const shown = (count: number) => expect.poll(() => cards().count()).toBe(count);
/**
 * Counts only cards that hold an image, whereas `shown` counts failed ones too: one failure beside
 * two pictures is 3 shown and 2 finished.
 */
const finished = (count: number) => expect.poll(() => cards().locator('img').count()).toBe(count);
const clipboard = () => page.evaluate(() => navigator.clipboard.readText());
/**
 * The rule holds for one request, so a second try gets the usual answer. With status 200 it can
 * also plant an unusable success.
 */
const refuse = (path: string, status: number, body: unknown) =>
  running.cloud.control('POST /rules', { match: { path }, times: 1, then: { status, body } });

async function allSent(path: string): Promise<unknown[]> {
  const { requests } = await running.cloud.control(`GET /requests?path=${path}`);
  return requests.map(({ body }: { body: unknown }) => body);
}
/**
 * Gives undefined if nothing was sent to that path.
 */
const lastSent = async (path: string) => (await allSent(path)).at(-1);

const choose = (list: string, option: string | RegExp) => chooseIn(page, list, option, { exact: false });

/**
 * A click on the box opens a dialog; the text is typed there and reaches the form only on saving.
 */
async function writePrompt(box: string, text: string) {
  await page.getByRole('textbox', { name: box, exact: true }).click();
  await page.getByRole('dialog').getByRole('textbox').fill(text);
  await button('保存').click();
}

test('a sentence becomes a picture of the size that the form told', async () => {
  await page.getByText('开始创作你的图片').waitFor();
  await writePrompt('提示词', '窗台上的橘猫');
  // A prompt alone is not enough: the button stays disabled while no model is chosen.
  expect(await button('开始生成').isDisabled()).toBe(true);
  await choose('生图模型', 'Cloud Models');
  await choose('生图模型：模型', /GPT Image 2/);

  await page.getByText('横', { exact: true }).click();
  await button('自定义比例或像素').click();
  // Typed without a click, so this relies on the width having the focus. 4:1 is refused, while 3:1
  // is accepted and gives 3840x1280.
  await page.keyboard.type('4');
  await page.getByRole('spinbutton', { name: '高' }).fill('1');
  expect(await button('确认').isDisabled()).toBe(true);
  await page.getByRole('spinbutton', { name: '宽' }).fill('3');
  await page.keyboard.press('Enter');
  await page.getByText('输出 3840x1280').waitFor();
  expect(await page.getByRole('radiogroup', { name: '分辨率档位' }).innerText()).toBe('4K');

  // This model does not keep the 3:1 but falls back to 1536x1024, and that size must also be in
  // the request below.
  await choose('生图模型：模型', /GPT Image 1/);
  await page.getByText('输出 1536x1024').waitFor();
  await page.getByText('高', { exact: true }).click();
  await page.getByText(/^2 积分|^2 金币/).waitFor();
  await button('开始生成').click();
  await finished(1);
  expect(await lastSent('*/images/generations')).toMatchObject({
    prompt: '窗台上的橘猫',
    size: '1536x1024',
    quality: 'high',
  });
});

test('a model rewrites the prompt, and a failure leaves it alone', async () => {
  await choose('提示词优化模型', 'Cloud Models');
  await choose('提示词优化模型：模型', /GPT-4o mini/);
  const prompt = page.getByRole('textbox', { name: '提示词', exact: true });
  // The failure comes first, while the old prompt still stands, so the check can tell that it was
  // left alone. The rule is then used up, and the second rewrite succeeds.
  await refuse('*/chat/completions', 400, { error: '内容不合规' });
  await button('中文优化').click();
  await noticed(page, '内容不合规');
  expect(await prompt.inputValue()).toBe('窗台上的橘猫');
  await running.cloud.control('POST /replies', [{ content: 'a ginger cat' }]);
  await button('英文优化').click();
  await expect.poll(() => prompt.inputValue()).toBe('a ginger cat');
});

test('a failed picture tells why, and is made again from its record with the references', async () => {
  // The two good files hold the same bytes. The unreadable one is named in a notice, and one
  // reference remains in the form.
  running.application.answerDialogs([photos[0], broken, photos[1]]);
  await button('添加').click();
  await noticed(page, '无法读取图片：broken.png');
  await page.getByText('1 / 10').waitFor();
  // With a reference the order goes to the edits path, not to generations.
  await refuse('*/images/edits', 400, { error: '上游请求超时' });
  await button('开始生成').click();
  await button('详情').click();
  await button('复制', dialog('生成失败详情')).first().click();
  await noticed(page, '已复制');
  expect(JSON.parse(await clipboard())).toMatchObject({ channel: 'cloud' });
  await button('复制', dialog('生成失败详情').locator('footer')).click();
  // Polled, because the clipboard holds the JSON of the first copy until the second one has been
  // written.
  await expect.poll(clipboard).toMatch(/^请求超时，请检查网络后重试\n\n原始信息：Image API error 400/);
  await button('关闭').last().click();

  // The form loses its reference first, so the one that the new picture shows further down can
  // only come from the record.
  await button('移除参考图 1').click();
  await button('重新生成', cards().first()).click();
  await button('重新生成', dialog('重新生成')).click();
  await finished(2);
  // Three cards stand here, two pictures and the failure; clearing the failure leaves two.
  await button('清理失败 (1)').click();
  await page.getByRole('alertdialog').getByRole('button').last().click();
  await shown(2);

  await button('a ginger cat').click();
  await button('查看大图').click();
  await button('查看参考图 1').waitFor();
  await page.keyboard.press('Escape');
  await button('重新生成', dialog('创作详情')).click();
  await button('取消', dialog('重新生成')).click();
  await button('使用提示词').click();
  await page.getByText('1 / 10').waitFor();
});

test('a batch starts with the same model, tells where a lost picture lies, and tries that task again', async () => {
  await openAddress(page, '/batch-gen');
  await page.getByRole('region', { name: '批量生图配置' }).getByText('GPT Image 1').waitFor();
  // The three files are equal in content, yet each becomes a task of its own.
  running.application.answerDialogs(photos);
  await button('添加参考图').click();
  await writePrompt('默认提示词', '水彩风格');
  await button('开始生成 (3 张)').waitFor();

  // Only the last task gets its own size. The greater height makes it a portrait, which is sent as
  // 1024x1536.
  await button('自定义设置').last().click();
  await choose('尺寸', '自定义…');
  await expect.poll(() => page.evaluate(() => document.activeElement?.ariaLabel)).toBe('宽');
  await page.getByRole('spinbutton', { name: '高' }).fill('2');
  await page.keyboard.press('Enter');

  // The signature is 600 characters long, and the copied details must still give the address in
  // full.
  const url = `${running.cloud.url}/files/gone.png?signature=${'0123456789'.repeat(60)}`;
  // The service reports success, but the picture cannot be fetched. As the rule works once, the
  // other two tasks complete.
  await refuse('*/images/edits', 200, { data: [{ url }] });
  await button('开始生成 (3 张)').click();
  const done = () => page.getByText('完成', { exact: true }).count();
  await expect.poll(done).toBe(2);
  await button('详情').click();
  await button('复制', dialog('生成失败详情')).click();
  // Given a string, toMatch looks for it as plain text, so the question mark in the address is no
  // pattern.
  await expect.poll(clipboard).toMatch(`图片地址：${url}`);
  await button('关闭').last().click();
  // Searches all requests, since the three tasks need not have been sent in the order of the list.
  expect(JSON.stringify(await allSent('*/images/edits'))).toContain('1024x1536');
  await button('重试').click();
  await button('重试', dialog('重试当前任务')).click();
  await expect.poll(done).toBe(3);
  await button('开始生成 (3 张)').click();
  await noticed(page, '全部已完成。要重新生成，请移除图片后再次添加');
});

test('a creation is found by its prompt, shared with its references, and taken back into the form', async () => {
  await openAddress(page, '/my-creations');
  // Two pictures from the form and three from the batch. The failed first try of the batch has a
  // card but no image.
  await finished(5);
  await page.getByLabel('搜索创作').fill('水彩');
  await finished(3);
  await button('水彩风格').first().click();
  await button('分享到灵感广场').click();
  expect(await button('上传到灵感广场').isDisabled()).toBe(true);
  await page.getByLabel('标题').fill('我的水彩');
  await choose('分类', '风景');
  // The body is empty, so the message has to follow from the status 403. The second click then
  // finds the rule used up.
  await refuse('/api/client/inspirations', 403, {});
  await button('上传到灵感广场').click();
  await dialog('分享到灵感广场').getByText('当前账号未开启灵感投稿权限').waitFor();
  await button('上传到灵感广场').click();
  await noticed(page, '已上传到灵感广场');
  const [shared] = (await running.cloud.ask('/api/public/inspiration/list')).body.items;
  expect(shared).toMatchObject({ title: '我的水彩', prompt_cn: '水彩风格', ref_images: [expect.any(String)] });

  await button('使用提示词').click();
  const prompt = page.getByRole('textbox', { name: '提示词', exact: true });
  await expect.poll(() => prompt.inputValue()).toBe('水彩风格');
});

test('the gallery hands over a picture at full size, and its picker adds a reduced one', async () => {
  await openAddress(page, '/gallery');
  await button('作为参考图生图').first().click();
  const references = page.getByRole('region', { name: '参考图' }).locator('img');
  // The format tells the two ways apart: the picture handed over stays a PNG, while the reduced
  // one from the picker is a JPEG.
  await expect.poll(() => references.first().getAttribute('src')).toMatch(/^data:image\/png/);
  await button('图库').click();
  await dialog('从图库选择').locator('img').first().click();
  await button('确定').click();
  const widths = () => references.evaluateAll((all: HTMLImageElement[]) => all.map((each) => each.naturalWidth));
  // An image that has not loaded has width 0 and is filtered out, so this waits for both.
  await expect.poll(async () => (await widths()).filter(Boolean).length).toBe(2);
  expect(await references.last().getAttribute('src')).toMatch(/^data:image\/jpeg/);

  const drawing = join(running.application.userData, '..', 'icon.svg');
  writeFileSync(drawing, '<svg xmlns="http://www.w3.org/2000/svg" width="30" height="20"/>');
  await page.evaluate((path) => api.gallery.invoke('addToCreation', path), drawing);
  await openAddress(page, '/gallery');
  await button('作为参考图生图', cards().filter({ hasText: 'icon' })).click();
  // The width is the drawing's own 30, and the list has one entry: the two earlier references are
  // gone.
  await expect.poll(widths).toEqual([30]);
});

test('the way back from the editor does not lay a prompt from the address over what was typed since', async () => {
  const prompt = page.getByRole('textbox', { name: '提示词', exact: true });
  await openAddress(page, '/my-creations');
  await page.getByLabel('搜索创作').waitFor();
  await openAddress(page, '/image-gen?prompt=given');
  await expect.poll(() => prompt.inputValue()).toBe('given');
  await writePrompt('提示词', '改了很久的');
  await button('编辑').first().click();
  await button('返回').click();
  await prompt.waitFor();
  // The hash must have lost its query as well, since a prompt still in the address could be
  // applied again.
  expect([new URL(page.url()).hash, await prompt.inputValue()]).toEqual(['#/image-gen', '改了很久的']);
});

test('a service that is chosen while the form still loads stays chosen', async () => {
  const api_base = 'http://127.0.0.1:9/v1';
  const own = { name: '我的服务', type: 'openai' as const, api_base, api_key: 'key', models: [] };
  await page.evaluate((provider) => api.model.invoke('create', provider), own);
  await openAddress(page, '/my-creations');
  await page.getByLabel('搜索创作').waitFor();
  // Holds back the settings, so that the choice falls into the time when the form is still
  // loading.
  const release = await holdRequests(page, 'settings');
  await openAddress(page, '/image-gen?prompt=loaded');
  await choose('生图模型', own.name);
  await release();
  // The prompt from the address shows that loading has ended. Checked any sooner, the choice could
  // look kept and still be overwritten.
  await expect.poll(() => page.getByRole('textbox', { name: '提示词', exact: true }).inputValue()).toBe('loaded');
  expect(await page.getByRole('combobox', { name: '生图模型', exact: true }).innerText()).toBe(own.name);
});

test('a picture whose file is gone cannot be copied, but deleted', async () => {
  await finished(5);
  await button('删除', cards().filter({ has: button('详情') })).click(); // the first try of the batch
  await shown(5);
  // A page of one record gives the newest, which is also the first card; its file is deleted
  // behind the application's back.
  const { items } = await page.evaluate(() => api.imageGen.invoke('listAllGenerations', 1, 1));
  rmSync(join(running.application.userData, items[0]?.result_path ?? 'none'));
  await button('复制图片', cards().first()).click();
  await noticed(page, '复制失败: 文件不存在');
  await button('删除', cards().first()).click();
  await finished(4);
});

test('a selection reaches across pages among the creations, and not in the history', async () => {
  const data = (await plainPicture(8, 8, 'red').png().toBuffer()).toString('base64');
  await page.evaluate(async (png) => {
    // Saved one after the other; with the four pictures that remain this makes 28, so a page of 25
    // leaves 3 for the second.
    for (let index = 0; index < 24; index++) await api.imageGen.invoke('saveLocalEdited', `${index}.png`, png);
  }, data);
  await openAddress(page, '/my-creations');
  await page.getByText('共 28 条').waitFor();
  await button('选择').click();
  await cards().first().click();
  await button('下一页').click();
  await shown(3);
  await button('本页全选').click();
  // One from the first page and three from the second: the selection outlived the change of page.
  await page.getByText('4 项已选').waitFor();

  await openAddress(page, '/image-gen');
  await page.getByRole('region', { name: '生成结果' }).getByText('共 28 条').waitFor();
  await button('选择').click();
  await cards().first().click();
  // Keeps the second page from arriving, so that the selection is made while the change of page is
  // still under way.
  const release = await holdRequests(page, 'imageGen');
  await button('下一页').click();
  await button('本页全选').click();
  await page.getByText('25 项已选').waitFor(); // those of the first page, which still stands there
  await release();
  await shown(3);
  // As the new page arrives the 25 are dropped, so the deletion below can only hit the three that
  // are visible.
  await page.getByText('0 项已选').waitFor();
  await button('本页全选').click();
  await page.getByText('3 项已选').waitFor();
  await button('删除所选').click();
  await shown(25);
});

test('what waits in a running batch keeps its model, whatever another page chooses meanwhile', async () => {
  running.application.answerDialogs(photos);
  await openAddress(page, '/batch-gen');
  // The finished tasks of the earlier batch are still in the list.
  await button('清空全部').click();
  await button('添加参考图').click();
  await button('开始生成 (3 张)').waitFor();
  // Keeps the batch unfinished during the change of model; deleting the rules below lets it go on.
  await running.cloud.hold({ path: '*/images/edits' });
  await button('开始生成 (3 张)').click();
  await openAddress(page, '/image-gen');
  await choose('生图模型：模型', /GPT Image 2/);
  await openAddress(page, '/batch-gen');
  await running.cloud.control('DELETE /rules');
  await expect.poll(() => page.getByText('完成', { exact: true }).count()).toBe(3);
  expect(JSON.stringify(await lastSent('*/images/edits'))).toContain('gpt-image-1');
  await openAddress(page, '/image-gen');
  // Puts the model back, because the next test counts on its price of 2.
  await choose('生图模型：模型', /GPT Image 1/);
});

test('what the balance cannot pay for is held back, and without the right nothing speaks of sharing', async () => {
  const poor = { wallet: { credit: 1 }, plan: { credit: 0 }, rights: { inspiration_uploader: false } };
  await running.cloud.control('PATCH /account', poor);
  // The page has to load the account anew to learn of the smaller balance and the missing right.
  await page.reload();
  await openAddress(page, '/my-creations');
  await cards().first().click();
  // Waits for the open details first; before that, finding no word of sharing would prove nothing.
  await button('使用提示词').waitFor();
  await expect.poll(() => page.getByText('分享').count()).toBe(0);
  await button('使用提示词').click();
  await page.getByText('余额不足，请先购买套餐或充值').waitFor();
  await button('开始生成').click();
  expect(await dialog('余额不足').innerText()).toMatch(/预计需要\s*2\s*当前可用\s*1/);
  // The order was stopped before any card for a running picture appeared.
  expect(await page.getByText('生成中').count()).toBe(0);
});

test('a resolution that is chosen while the form still loads stays chosen', async () => {
  // Closes the dialog about the balance that the test before left open.
  await button('稍后再说').click();
  await choose('生图模型：模型', /GPT Image 2/);
  await openAddress(page, '/my-creations');
  await page.getByLabel('搜索创作').waitFor();
  const release = await holdRequests(page, 'settings');
  await openAddress(page, '/image-gen?prompt=loaded');
  // Chosen while the settings are held back; as with the service above, the prompt then tells when
  // loading is over and the check means something.
  await page.getByText('4K', { exact: true }).click();
  await release();
  await expect.poll(() => page.getByRole('textbox', { name: '提示词', exact: true }).inputValue()).toBe('loaded');
  expect(await page.getByRole('radio', { name: '4K' }).isChecked()).toBe(true);
});
