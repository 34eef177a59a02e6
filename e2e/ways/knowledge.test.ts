/*
 * Takes two documents from a folder into the knowledge base, has an agent answer from them and
 * draw a picture, and sends the answer on to three other pages. The steps build on each other: the
 * agent needs the category, the answer needs the vectors, and `sendTo` needs the finished
 * conversation.
 */
import { copyFileSync, mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { root } from '../application';
import { noticed } from '../notices';
import { expectPictures, install, walk } from './walk';

/**
 * The same text is the cloud's reply and the value later expected in the prompt fields, which
 * shows that it was passed on unchanged.
 */
const ANSWER = '青釉茶壶，壶身绘有远山，保修三年。';

test('documents → knowledge → an answer and a picture → "发送到"', async () => {
  const running = await install();
  const { page, cloud, application } = running;
  const { button, click, see, arriveAt, prompt, visit, startConversation } = walk(page);
  const folder = join(application.userData, '..', '产品 资料');
  mkdirSync(folder);
  copyFileSync(join(root, 'main/knowledge/reading/fixtures/plan.pdf'), join(folder, 'plan.pdf'));
  writeFileSync(join(folder, '茶壶.md'), '青釉茶壶的壶身绘有远山，保修期是三年。');

  await visit('/settings', '设置');
  await page.getByText('云端模型', { exact: true }).click();
  await page.getByLabel('云端向量模型').waitFor();
  await visit('/knowledge', '知识库');
  await click('立即创建分类');
  await page.getByLabel('分类名称').fill('产品手册');
  await page.getByLabel('描述').press('Enter');
  await page.getByRole('link', { name: /产品手册/ }).click();
  // The dialog's answer is laid ready before the click that asks for it.
  running.application.answerDialogs([folder]);
  await click('绑定文件夹');
  // Two new documents: the copied PDF and the note written above.
  await see('同步完成：新增 2');
  await page.getByRole('link', { name: '返回' }).click();
  await page.getByRole('link', { name: '前往向量化 →' }).click();
  await click('全部增量向量化');
  // It polls because the counts change while the vectors are being made. Both documents must end
  // up in the first two numbers.
  await expect.poll(() => page.getByRole('definition').allTextContents()).toEqual(['2', '2', '0', '0', '0']);

  await visit('/bots', '智能体');
  await click('新建智能体');
  await page.getByLabel('名称', { exact: true }).fill('店员');
  await page.getByRole('checkbox', { name: '产品手册' }).check();
  await page.getByLabel('调用生图能力').check();
  await click('创建');
  const say = await startConversation();
  // The first reply is tied to the source line of the note, so it shows that the document reached
  // the model. The second one makes the agent call its picture tool.
  await cloud.control('POST /replies', [
    { content: ANSWER, contains: '来源: 茶壶.md' },
    { tool_calls: [{ name: 'image_gen', arguments: { action: 'generate', prompt: '绘有远山的茶壶' } }] },
  ]);
  await say('青釉茶壶的壶身绘有什么');
  // A locator searches anew at each use, so this one still finds the answer after the page has
  // been left and visited again.
  const answer = page.getByRole('article', { name: '回复' }).filter({ hasText: ANSWER });
  await button('发送到', answer).waitFor();
  await say('把它画出来');
  await noticed(page, '图片已生成');
  await expectPictures(page.getByRole('article'), 1);

  // Sending leads away from the chat, so each round returns to the conversation first. The wait at
  // the end keeps the next check from reading the page that is being left.
  async function sendTo(target: string) {
    await visit('/bots', '智能体');
    await click('开始对话');
    await click(/^青釉茶壶/);
    await answer.hover();
    await click('发送到', answer);
    await page.getByRole('menuitem', { name: target }).click();
    await page.waitForURL((url) => !url.hash.startsWith('#/chat'));
  }
  await sendTo('AI 生图');
  // The field may be filled a moment after the address has changed, hence the polling.
  await expect.poll(() => prompt().inputValue()).toBe(ANSWER);
  await expectPictures(page.locator('figure'), 1); // the agent's picture stands in the history
  await sendTo('批量生图');
  await arriveAt('批量生图');
  await expect.poll(() => prompt().inputValue()).toBe(ANSWER);
  await sendTo('流式画布');
  await page.getByRole('dialog', { name: '新建流式画布' }).getByLabel('画布名称').fill('茶壶');
  await page.keyboard.press('Enter');
  await button('返回画布列表').waitFor();

  await visit('/gallery', '本地图库');
  // Still the agent's single picture: passing a text on must not generate anything.
  await expectPictures(page.locator('figure'), 1);
});
