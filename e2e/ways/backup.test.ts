/*
 * Fills one installation with pictures, videos, a canvas, knowledge, an agent and a template,
 * exports a full backup and restores it in a second installation, which is then moved to another
 * folder. `makeSomethingOfEverything` creates the content and `expectEverything` looks for it
 * through the pages, once after the restoration and once after the move. The two are tied by fixed
 * names and counts, so a change in one needs the same change in the other. Each restart yields a
 * new page, and `walk` must be called anew for it.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { TestCloud } from '#cloud-standin/testing';
import { plainPicture } from '#main/testing/pictures';
import { afterRestart } from '../application';
import { cardOf, openLayout } from '../canvas/canvasPages';
import { noticed } from '../notices';
import { driveEditor } from '../pictures/imageEditor';
import { driveToolkit } from '../pictures/toolkit';
import type { SignedIn } from '../signedIn';
import { filmOf } from './film';
import { expectPictures, expectPlaying, install, walk } from './walk';

/** The agent's picture and the canvas's, an edited one, its cut-out and four slices */
const GALLERY_PICTURES = 8;

async function makeSomethingOfEverything(running: SignedIn) {
  const { page, application } = running;
  const { button, click, visit, startConversation } = walk(page);
  // The photo and the note lie beside the user data, not in it. They are deleted before the
  // restoration, so what shows up later must come from the application's own copies.
  const photo = join(application.userData, '..', '茶 壶.png');
  await plainPicture(300, 200, 'teal').toFile(photo);
  const note = join(application.userData, '..', '保修.md');
  writeFileSync(note, '青釉茶壶的保修期是三年。');

  await page.evaluate(
    async ([file_path, cover_image]) => {
      // The order matters: the source of vectors is chosen first, the document needs the id of its
      // category, and `all` can only take in documents that already exist.
      await api.settings.invoke('set', 'vector_source', 'cloud');
      const { id } = await api.knowledge.invoke('createCategory', { name: '产品手册' });
      await api.knowledge.invoke('create', { category_id: id, name: '保修.md', file_path, file_type: 'md' });
      await api.vectorize.invoke('all');
      await api.bot.invoke('create', {
        name: '店员',
        kb_category_ids: [id],
        enable_image_gen: 1,
        tool_approval: 'off',
      });
      const category = await api.creativeTemplate.invoke('createCategory', { name: '器物' });
      const template = { category_id: category.id, title: '茶器海报', prompt_template: '茶器', cover_image };
      await api.creativeTemplate.invoke('create', template);
    },
    [note, `data:image/png;base64,${readFileSync(photo, 'base64')}`] as const,
  );
  const say = await startConversation();
  await say('/tool image_gen {"action":"generate","prompt":"窗台上的猫"}');
  await noticed(page, '图片已生成');
  // It waits for the notice above, when the conversation surely exists. The title set here is what
  // `expectEverything` clicks to find the conversation again.
  await page.evaluate(async () => {
    const [bot] = await api.bot.invoke('list');
    const [conversation] = await api.chat.invoke('listConversations', bot?.id ?? '');
    await api.chat.invoke('updateTitle', conversation?.id ?? '', '画猫');
  });

  await openLayout(page, filmOf('雾中的灯塔'));
  await click('执行工作流');
  // The five nodes are those of `filmOf`. Waiting for all of them makes sure that the key frames
  // are finished as well.
  await noticed(page, '5 个节点完成');
  await expectPlaying(cardOf(page, '视频结果'));

  await visit('/ai-video', 'AI 视频');
  await page.getByRole('textbox', { name: '视频提示词' }).fill('海浪');
  await click(/^提交生成/);
  // The button appears when the video can be watched. Going on earlier could leave an unfinished
  // video in the backup.
  await button('查看视频', page.getByRole('region', { name: '当前任务' })).waitFor();

  const editor = driveEditor(page);
  await editor.open(photo);
  await click('另存到图库');
  await page.getByLabel('文件名').fill('茶壶');
  await click('保存');
  await editor.toast('已保存到图库');
  await visit('/ai-matting', 'AI 抠图');
  // The picture to cut out is the one just saved under the name 茶壶, so the steps before must have
  // reached the gallery.
  await click('从图库选择');
  await click('茶壶.png');
  await click('确定');
  await click('开始抠图（1 张）');
  await click('去切图');
  // Two by two gives four slices, half of the eight pictures expected in the gallery.
  await click('2×2');
  await driveToolkit(running).save();
}

/**
 * The cloud is passed apart from the page because it stays the same while each restart brings
 * another page.
 */
async function expectEverything(page: Page, cloud: TestCloud) {
  const { click, see, visit, startConversation } = walk(page);
  await visit('/gallery', '本地图库');
  await expectPictures(page.locator('figure'), GALLERY_PICTURES);
  await visit('/my-creations', '图片创作');
  // Only the agent's and the canvas's pictures were generated. The edited one, the cut-out and the
  // slices count in the gallery alone.
  await expectPictures(page.locator('figure'), 2);
  await visit('/canvas-square', '创意模板');
  await page.getByRole('radiogroup', { name: '模板来源' }).getByText('我的模板').click();
  await expectPictures(page.getByRole('listitem').filter({ hasText: '茶器海报' }), 1);

  await visit('/canvas', '流式画布');
  await click('短片');
  await expectPictures(cardOf(page, '文生图'), 1);
  // Four key frames belong to the card. They are not among the gallery's eight pictures.
  await expectPictures(cardOf(page, '关键帧抽取'), 4);
  await expectPlaying(cardOf(page, '视频结果'));
  await visit('/video-creations', '视频创作');
  const details = page.getByRole('complementary', { name: '视频详情' });
  for (const prompt of ['海浪', '雾中的灯塔']) {
    await page.locator('.video-card', { hasText: prompt }).click();
    await details.getByText(prompt).waitFor();
    await expectPlaying(details);
  }

  await visit('/bots', '智能体');
  await click('开始对话');
  await click('画猫');
  await expectPictures(page.getByRole('article'), 1);
  const say = await startConversation();
  // The reply is tied to the note's sentence, so seeing it shows that the restored knowledge was
  // searched and reached the model. It must be in place before the question is sent.
  await cloud.control('POST /replies', [{ content: '保修三年。', contains: '青釉茶壶的保修期是三年' }]);
  await say('青釉茶壶的保修期是多久');
  await see('保修三年。');
}

test('everything comes back in another installation, and outlasts a move', async () => {
  // Two separate installations, each with its own cloud and folders, can start at the same time.
  const [first, second] = await Promise.all([install(), install()]);
  await makeSomethingOfEverything(first);
  // The archive lies with the second installation, because the folders of the first are deleted
  // below. The space and the Chinese characters test the path as well.
  const archive = join(second.application.userData, '..', '备 份.zip');
  const leaving = walk(first.page);
  await leaving.visit('/settings', '设置');
  await leaving.click('立即备份');
  await first.page.getByRole('menuitem', { name: '完整备份' }).click();
  await noticed(first.page, '备份完成');
  // The answer has to be ready before the click that opens the dialog. The later dialogs follow
  // the same order.
  first.application.answerDialogs(archive);
  await leaving.click('导出');
  await noticed(first.page, '已导出');
  // Nothing of the first computer can be reached from the second.
  await first.application.stop();
  // Without `force` a missing name throws, so this also proves that the files were where the test
  // believes them to be.
  for (const name of ['data', '茶 壶.png', '保修.md'])
    rmSync(join(first.application.userData, '..', name), { recursive: true });

  const arriving = walk(second.page);
  await arriving.visit('/settings', '设置');
  second.application.answerDialogs(archive);
  // The restoration restarts the application, so `second.page` and `arriving` are of no use
  // afterwards and the returned page takes their place.
  const restored = await afterRestart(second, () => arriving.click('从文件恢复...'));
  await expectEverything(restored, second.cloud);

  const moving = walk(restored);
  await moving.visit('/settings', '设置');
  second.application.answerDialogs(join(second.application.userData, '..', '新 硬盘'));
  await moving.click('更改');
  // Two restarts are needed: the first comes up with the question of what to do with the old data,
  // and the second carries out the answer.
  const asking = await afterRestart(second, () => moving.click('立即重启'));
  const migrating = walk(asking);
  await migrating.click('迁移数据');
  await asking.getByLabel('同时删除旧目录中的数据').check();
  const moved = await afterRestart(second, () => migrating.click('立即重启'));
  // With the old pictures gone, the check that follows can only be met from the new folder.
  expect(existsSync(join(second.application.userData, 'images'))).toBe(false);
  await expectEverything(moved, second.cloud);
});
