/*
 * Follows prompts through the application: templates from the cloud or made from a picture, the
 * inspiration square, and pictures turned into prompts and presets. Several tests end on the image
 * generation page, where the text and pictures handed on are checked. The session, the page and
 * the stored templates are shared, so order matters: the first test stores one template, the
 * second adds 窗边的猫, and later ones submit, hide and finally lose it. Cloud failures and model
 * replies are set just before the click that meets them.
 */
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Locator, Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { buttonsOf } from '../controls';
import { noticed } from '../notices';
import { holdRequests } from '../requests';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

let running: SignedIn;
let page: Page;
let photo: string;

/**
 * Files go to the folder above the application's data, as a user's own pictures would, so that
 * deleting a template's cover can be told apart from deleting the original.
 */
const beside = (name: string) => join(running.application.userData, '..', name);

beforeAll(async () => {
  running = await startSignedIn({ dialogs: [] });
  page = running.page;
  await running.cloud.control('PATCH /timing', { chunk_ms: 0 });
  photo = beside('窗边的 猫.JPG');
  await plainPicture(1600, 1200, 'teal').jpeg().toFile(photo);
});
afterAll(() => running.stop());

const { button, click } = buttonsOf(() => page);
const dialog = (name: string) => page.getByRole('dialog', { name, exact: true });
const card = (title: string) => page.getByRole('listitem').filter({ has: page.getByText(title, { exact: true }) });
/**
 * The same text may stand in several places, and waitFor refuses a locator with more than one
 * match, hence first().
 */
const see = (text: string | RegExp, within: Page | Locator = page) => within.getByText(text).first().waitFor();
const stored = () => page.evaluate(() => api.creativeTemplate.invoke('list'));
const poll = <Value>(read: () => Promise<Value>) => expect.poll(read);

async function choose(list: Locator, option: string | RegExp) {
  await list.click();
  await page.getByRole('option', { name: option }).first().click();
  // A list that is still open could take the next click, so its end is awaited.
  await page.getByRole('listbox').waitFor({ state: 'detached' });
}

/** Long texts are written in the editor that their box opens. */
async function write(box: Locator, text: string) {
  await box.click();
  await page.locator('.prompt-editor textarea').fill(text);
  await click('保存', page.locator('.prompt-editor'));
}

async function openTemplates(tab: '云端模板' | '我的模板') {
  await openAddress(page, '/canvas-square');
  await page.getByRole('radiogroup', { name: '模板来源' }).getByText(tab).click();
}

async function expectGenerating(prompt: RegExp) {
  await page.getByRole('heading', { name: 'AI 生图' }).waitFor();
  // The heading can be there before the prompt is filled in, so the value is polled. The reference
  // pictures are returned for callers that check them too.
  await poll(() => page.locator('.prompt-box textarea').first().inputValue()).toMatch(prompt);
  return page.getByRole('region', { name: '参考图' }).locator('img');
}

test('a cloud template is found, filled in and taken to generation, or kept as a copy', async () => {
  // The rule must stand before the page is opened, since opening sends the first request; it is
  // lifted before the retry.
  await running.cloud.control('POST /rules', {
    match: { path: '/api/public/creative-templates/*' },
    then: { status: 503 },
  });
  await openTemplates('云端模板');
  await see(/^HTTP 503/);
  await running.cloud.control('DELETE /rules');
  await click('重试');
  await see('第 1 页 / 共 2 页（26 个模板）');
  await page.getByRole('tab', { name: '海报' }).click();
  await click('另存到本地', card('节日海报'));
  await click('导入');
  // toMatchObject also compares the length of arrays, so this holds that exactly one template was
  // stored.
  await poll(stored).toMatchObject([{ title: '节日海报', default_size: '3:4' }]);

  await click('使用', card('绘本插画'));
  await see('还有必填项未填写：画面元素');
  expect(await button('填入生图').isDisabled()).toBe(true);
  await click('星空');
  // In a replacement string of String.replace, $& means the matched text. It has to reach the
  // prompt unchanged, joined to the other choice by a comma.
  await page.getByPlaceholder('输入自定义选项后回车').fill('$& 鲸鱼');
  await page.keyboard.press('Enter');
  await page.keyboard.press('Escape'); // throws no form away
  await click('填入生图');
  await expectGenerating(/^儿童绘本插画，画面中有星空, \$& 鲸鱼，/);
});

test('a model makes a template of a picture, which is stored on saving and handed on with its picture', async () => {
  await openTemplates('我的模板');
  await click('添加模板');
  await page.getByRole('button', { name: /^图片反推创建/ }).click();
  // The answer has to be ready before 本地添加 opens the file dialog.
  running.application.answerDialogs([photo]);
  await click('上传图片');
  await click('本地添加');
  // The first reply is the description of the picture. The other two hold no valid JSON, so
  // splitting it into a template fails, while the description stays on show.
  await running.cloud.control('POST /replies', [
    { content: '一只猫，坐在窗边' },
    { content: ' ' },
    { content: '好的 {' },
  ]);
  await click('反推并拆解为模板');
  await see('AI 拆解失败：返回内容不是有效 JSON');
  await see('一只猫，坐在窗边');
  await click('反推并拆解为模板');

  const editor = dialog('新建模板');
  // A blank title counts as none, and the missing size is told in the same message. Nothing may be
  // stored by then: the one template is still that of the first test.
  await editor.getByLabel('标题').fill(' ');
  await click('保存', editor);
  await see('请填写标题 请选择默认生成尺寸或不指定尺寸');
  await page.keyboard.press('Enter');
  expect(await stored()).toHaveLength(1);
  await editor.getByLabel('标题').fill('窗边的猫');
  await choose(editor.getByLabel('默认生成尺寸'), '16:9');
  await click('保存', editor);

  await click('使用', card('窗边的猫'));
  await click('填入生图');
  const references = await expectGenerating(/写实摄影风格$/);
  // getAttribute refuses more than one match, so this also holds that a single picture was handed
  // on, as data rather than as a path.
  expect(await references.getAttribute('src')).toMatch(/^data:image\/jpeg/);
});

test('a template goes to review, is refused, sent again and withdrawn', async () => {
  // The newest template has to come first: the refusal is sent for this id, but expected on the
  // card of 窗边的猫.
  const [{ id = '' } = {}] = await stored();
  const mine = card('窗边的猫');
  async function submit(action: string) {
    await click(action, mine);
    await click('确认投稿');
    await see('待审核', mine);
  }
  await openTemplates('我的模板');
  await submit('投稿');
  // The refusal is made in the cloud alone; the card learns of it, and of the reason in its tip,
  // through 同步投稿状态.
  await running.cloud.control(`POST /submissions/${id}`, { submission_status: 'rejected', reject_reason: '封面太暗' });
  await click('同步投稿状态');
  expect(await mine.getByText('已驳回').getAttribute('data-tip')).toBe('封面太暗');
  await submit('重新投稿');
  await click('撤回', mine);
  await see('已撤回', mine);
});

test('models can be chosen once those of last time are known', async () => {
  // While the settings requests are held, the models used last are unknown, and a choice made now
  // could be overwritten when they arrive.
  const release = await holdRequests(page, 'settings');
  const chat = page.getByLabel('拆解模型', { exact: true });
  const vision = page.getByLabel('视觉模型', { exact: true });
  // The attribute may sit on an element around the field, so the ancestors are searched as well.
  const isInert = (field: Locator) => field.evaluate((element) => Boolean(element.closest('[inert]')));
  await openTemplates('我的模板');
  await click('添加模板');
  await dialog('选择创建方式').waitFor();
  expect(await isInert(chat)).toBe(true);
  await page.keyboard.press('Escape');
  await openAddress(page, '/image-to-prompt');
  await see('反推配置');
  expect(await isInert(vision)).toBe(true);
  await release();
  await vision.getByText('Cloud Models').waitFor();
  expect(await isInert(vision)).toBe(false);
  await openTemplates('我的模板');
  await click('添加模板');
  await chat.getByText('Cloud Models').waitFor();
  // The next test begins on this page, so the dialog must not stay open.
  await page.keyboard.press('Escape');
});

test('a hidden template can be reached, and one that was deleted meanwhile keeps its form', async () => {
  const [{ cover_image = '' } = {}] = await stored();
  const mine = card('窗边的猫');
  await click('编辑', mine);
  await page.getByLabel('显示该模板').uncheck();
  await click('保存');
  await mine.waitFor({ state: 'detached' });
  await page.getByText('显示已隐藏').click();
  await click('编辑', mine);
  // Hiding a template must leave its cover file in place; only the deletion further down removes
  // it.
  expect(existsSync(cover_image)).toBe(true);

  await click('分类管理');
  // Deleting the category takes its templates along while the edit form is still open, so the save
  // that follows finds nothing to change.
  await click('删除', dialog('模板分类管理'));
  await click('删除', page.getByRole('alertdialog'));
  await see('尚未创建任何分类');
  await click('关闭', dialog('模板分类管理'));
  // The cover kept by the application goes, the user's own photo stays.
  await expect.poll(() => [cover_image, photo].map(existsSync)).toEqual([false, true]);
  await click('保存');
  await see('模板不存在或已被删除');
  await page.keyboard.press('Enter');
  expect(await dialog('编辑模板').getByLabel('标题').inputValue()).toBe('窗边的猫');
});

test('the square keeps its page through a failure, and hands an inspiration on', async () => {
  await openAddress(page, '/inspiration');
  await see('第 1 页 / 共 2 页（43 个灵感）');
  const cards = page.getByRole('main').getByRole('listitem');
  await page.getByRole('tab', { name: '风景' }).click();
  // 0 is a list still loading and 40 the unfiltered page, so any other count shows the filter at
  // work. The second click on the tab lifts it.
  await poll(async () => [0, 40].includes(await cards.count())).toBe(false);
  await page.getByRole('tab', { name: '风景' }).click();
  await poll(() => cards.count()).toBe(40);

  await running.cloud.control('POST /rules', {
    match: { path: '/api/public/inspiration/list' },
    times: 1,
    then: { status: 500 },
  });
  // The first click meets the failure and must not move the page on: the second one has to reach
  // page two with its 43 − 40 = 3 cards, not ask for a third page.
  await click('下一页');
  await poll(() => cards.count()).toBe(40);
  await click('下一页');
  await poll(() => cards.count()).toBe(3);

  const answerNothing = () =>
    running.cloud.control('POST /rules', {
      match: { path: '/api/public/inspiration/list' },
      times: 1,
      then: { status: 200, body: { items: [], total: 43 } },
    });
  await answerNothing();
  await click('上一页');
  await see('暂无匹配的灵感');
  await openAddress(page, '/gallery');
  await page.getByRole('heading', { name: '本地图库' }).waitFor();
  await openAddress(page, '/inspiration');
  await poll(() => cards.count()).toBe(40);
  await answerNothing();
  await click('下一页');
  await poll(() => cards.count()).toBe(40);
  await cards.first().click();
  await click('Use Prompt');
  await expectGenerating(/^[A-Za-z]/);
});

test('pictures become prompts, and a prompt becomes a preset that a model improves', async () => {
  writeFileSync(beside('坏.png'), 'no picture');
  await openAddress(page, '/image-to-prompt');
  // Three of these are the good photo, yet the batch below counts two: those ahead of the
  // unreadable file are kept, the one behind it is not added.
  running.application.answerDialogs([photo, photo, beside('坏.png'), photo]);
  await click('添加图片');
  await noticed(page, '选择图片失败');
  await running.cloud.control('POST /rules', {
    match: { path: '/api/gateway/chat/*' },
    times: 1,
    then: { status: 400, body: { error: '图片内容不合规' } },
  });
  // The number counts pictures still without a prompt. One of the two meets the refusal, so it
  // goes from 2 to 1, and after the second run to 0.
  await click('批量反推 (2 张)');
  await page.getByPlaceholder('图片内容不合规').waitFor();
  await click('批量反推 (1 张)');
  await button('批量反推 (0 张)').waitFor();
  // & and % have a meaning in addresses, so they would show if the text were damaged on its way to
  // the preset form.
  await write(page.getByRole('listitem').getByRole('textbox').last(), '一只猫 & 50% 的光');
  await click('存入预设');

  const form = dialog('新建提示词');
  await choose(form.getByLabel('分类'), '人像');
  await form.getByLabel('名称').fill('我的猫');
  // The address must end at the page itself, with nothing of the handed text left behind it.
  await expect.poll(() => page.url()).toMatch(/#\/prompts$/);
  await click('Ai优化提示词');
  await choose(dialog('AI 优化提示词').getByLabel('服务商'), 'Cloud Models');
  await choose(dialog('AI 优化提示词').getByLabel('模型'), /·/);
  await click('开始优化');
  await dialog('AI 优化提示词').waitFor({ state: 'detached' });
  await click('创建');
  await see(/^一只猫 & 50% 的光，主体突出/, card('我的猫'));

  await click('隐藏', card('人像精修'));
  await button('显示', card('人像精修')).waitFor();
  await click('删除', page.getByRole('navigation', { name: '分类' }).getByRole('listitem').filter({ hasText: '人像' }));
  // The test stops at the question, so nothing is deleted.
  await see('删除分类"人像"将同时删除其下 3 条提示词，确定删除？');
});
