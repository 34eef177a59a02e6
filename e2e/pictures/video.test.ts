/*
 * Takes AI videos from prompt to saved file, against a cloud whose answers each test sets through
 * control requests. The tests run in order in one signed-in application and lean on what earlier
 * ones leave: the second submits the prompt rewritten by the first, and the id of its task leads
 * later tests to the record and its file. Results are checked in three places: the page, the
 * requests the cloud received, and the videos folder in the user data.
 */
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { plainPicture } from '#main/testing/pictures';
import { root, waitFor } from '../application';
import { buttonsOf, chooseIn } from '../controls';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

const VIDEO = readFileSync(join(root, 'cloud-standin/files/video.mp4'));

let running: SignedIn;
let page: Page;
let picture: Buffer;

beforeAll(async () => {
  running = await startSignedIn();
  page = running.page;
  // Orientation 6 means the 64 by 48 pixels are shown turned, as 48 by 64. With the GPS tag it
  // lets a later test check that the upload has the turn in its pixels and carries no EXIF.
  const photo = plainPicture(64, 48, 'teal').withExif({ IFD3: { GPSLatitudeRef: 'N' } });
  picture = await photo.withMetadata({ orientation: 6 }).png().toBuffer();
  // An hour, so no task finishes by itself during the run; a test completes or cancels its own.
  await running.cloud.control('PATCH /timing', { video_ms: 3_600_000 });
  await openAddress(page, '/ai-video');
});
afterAll(() => running.stop());

const { button } = buttonsOf(() => page);
const current = () => page.getByRole('region', { name: '当前任务' });
const details = () => page.getByRole('complementary', { name: '视频详情' });
const prompt = () => page.getByRole('textbox', { name: '视频提示词' });
const image = (name: string) => ({ name, mimeType: 'image/png', buffer: picture });
const savedFile = (id: string) => join(running.application.userData, 'videos', `Seedance Lite-${id}.mp4`);

const choose = (list: string, option: string) => chooseIn(page, list, option);

/**
 * Gives the body of the newest POST, passing over other methods and earlier submissions, such as a
 * refused one.
 */
async function lastSubmission() {
  const { requests } = await running.cloud.control('GET /requests?path=/api/client/videos/tasks');
  return requests.findLast(({ method }: { method: string }) => method === 'POST').body;
}

/**
 * Set by the second test once its record is listed; the library and deletion tests need it, so
 * they cannot run alone.
 */
let madeId: string;

test('a prompt is rewritten by a chat model, which is remembered; a blank answer leaves it, and typing goes first', async () => {
  await prompt().fill('海边的猫');
  // Replies are used up in order: the blank one meets the first click and leaves the prompt, the
  // second loses its outer space and newline before it replaces the prompt.
  await running.cloud.control('POST /replies', [{ content: ' ' }, { content: ' 橘猫沿着海岸奔跑，镜头跟随\n' }]);
  await button('英文优化').click();
  await page.getByText('AI 返回了空结果').waitFor();
  expect(await prompt().inputValue()).toBe('海边的猫');
  await button('中文优化').click();
  await expect.poll(() => prompt().inputValue()).toBe('橘猫沿着海岸奔跑，镜头跟随');

  // Holding the chat answer leaves time to type while the rewrite is pending. Deleting the rules
  // lets it through, and it is dropped because the prompt has changed since.
  await running.cloud.hold({ path: '/api/gateway/chat/*' });
  await button('英文优化').click();
  await page.getByText('正在优化视频提示词...').waitFor();
  await prompt().fill('橘猫沿着海岸奔跑，忽然停下');
  await running.cloud.control('DELETE /rules');
  await page.getByText('AI 返回的结果未采用').waitFor();
  expect(await prompt().inputValue()).toBe('橘猫沿着海岸奔跑，忽然停下');
  const remembered = () => page.evaluate(() => api.settings.invoke('get', 'aivideo_optimize_provider_id'));
  await expect.poll(remembered).toBe('cloud:default');
});

test('a video is made from references, followed to its end, and saved without a click', async () => {
  await choose('生成模式', '首尾帧');
  await page.getByText('当前规格组合暂不可用').waitFor();
  expect(await button('提交生成').isDisabled()).toBe(true);
  await choose('生成模式', '图生视频');

  // The name has two dots to show that only the last extension changes: once chosen, it is listed
  // as `海岸.final.jpg`.
  const path = join(running.application.userData, '..', '海岸.final.webp');
  writeFileSync(path, await sharp(picture).webp().toBuffer());
  await page.evaluate((file) => api.gallery.invoke('addToCreation', file), path);
  await page
    .locator('input[type=file]')
    .setInputFiles([image('猫.png'), { name: '跑.mp4', mimeType: 'video/mp4', buffer: VIDEO }]);
  await page.getByText('参考视频1').waitFor();
  await button('从图库选择').click();
  await button('海岸.final.webp').click();
  await button(/^确[定认]/, page.getByRole('dialog')).click();
  await page.getByText('海岸.final.jpg').waitFor();
  await choose('参考图1的用途', '主体/角色');

  const refusal = { status: 402, body: { error: '积分余额不足，请充值后再试' } };
  const match = { method: 'POST', path: '/api/client/videos/tasks' };
  // Refuses one submission only, so the second click, with the form untouched, gets through.
  await running.cloud.control('POST /rules', { match, times: 1, then: refusal });
  await button('提交生成 · 12.00 积分').click();
  await page.getByText(refusal.body.error).waitFor();
  await button('提交生成 · 12.00 积分').click();
  await button('取消', current()).waitFor();
  const submission = await lastSubmission();
  // Labels count within a kind while `index` counts across all: picture, video and gallery picture
  // become 参考图1, 参考视频1 and 参考图2, the last at index 3. The notes cover pictures only, and one
  // without a chosen use gets 通用参考.
  expect(submission).toMatchObject({
    sku_key: 'seedance-lite-image_to_video-5-720p',
    reference_assets: [{ label: '参考图1' }, { label: '参考视频1' }, { label: '参考图2', index: 3 }],
    reference_asset_notes: '参考图说明：\n- 参考图1：主体/角色\n- 参考图2：通用参考',
  });
  const uploaded = await (await fetch(submission.reference_assets[0].url)).arrayBuffer();
  const { exif, ...sent } = await sharp(uploaded).metadata();
  expect([exif, sent.format, sent.width, sent.height]).toEqual([undefined, 'png', 48, 64]);

  const made = () => page.evaluate(() => api.videoGen.invoke('list', { search: '橘猫' }));
  madeId = await waitFor(async () => (await made()).items[0]?.id, 'the record');
  // Focused before the status changes, so the later check shows that the update keeps this element
  // instead of replacing it.
  await button('刷新', current()).focus();
  await running.cloud.control(`POST /tasks/${madeId}`, { status: 'completed' });
  await button('查看视频', current()).waitFor();
  expect(await current().locator('video').getAttribute('src')).toMatch(/^\/file\?/);
  expect(await button('刷新', current()).evaluate((element) => element === document.activeElement)).toBe(true);
  expect(readFileSync(savedFile(madeId)).equals(VIDEO)).toBe(true);
});

test('each frame keeps its slot, and a running task can be cancelled', async () => {
  await choose('模型', 'Veo Fast');
  await choose('生成模式', '首尾帧');
  // Filled last frame first, so the order expected in the submission can only come from the slots,
  // not from the order of choosing.
  for (const name of ['尾帧图', '首帧图']) {
    await page
      .getByRole('group', { name })
      .locator('input')
      .setInputFiles(image(`${name}.png`));
    await button('替换图片', page.getByRole('group', { name })).waitFor();
  }
  await button('提交生成 · 15.00 积分').click();
  await current().getByText('Veo Fast').waitFor();
  await button('取消', current()).click();
  await current().getByRole('definition').getByText('已取消').waitFor();
  expect((await lastSubmission()).reference_assets).toMatchObject([
    { original_name: '首帧图.png', role: 'first_frame' },
    { original_name: '尾帧图.png', role: 'last_frame' },
  ]);
});

test('the library finds a video, plays it, and saves it again when its file is gone', async () => {
  await button('创作记录').click();
  await page.getByRole('textbox').fill('橘猫');
  await page.getByRole('textbox').press('Enter');
  await choose('任务状态', '已完成');
  await details().getByText('视频 · 跑.mp4').waitFor();
  await expect.poll(() => page.locator('.video-card').count()).toBe(1);
  const still = page.locator('.video-card video');
  await expect.poll(() => still.evaluate((video: HTMLVideoElement) => video.videoWidth)).toBeGreaterThan(0);
  const sought = details()
    .locator('video')
    .evaluate(async (video: HTMLVideoElement) => {
      // `loadedmetadata` does not fire again for a video already loaded, so it is awaited only
      // while `readyState` is 0; otherwise the wait would never end.
      if (!video.readyState) await new Promise((done) => video.addEventListener('loadedmetadata', done));
      video.currentTime = 1;
      await new Promise((done) => video.addEventListener('seeked', done));
      return video.currentTime;
    });
  expect(await sought).toBe(1);

  // Set before the file is removed, so fetching it again fails until the rules are deleted; the
  // same button then succeeds.
  await running.cloud.control('POST /rules', { match: { path: `/files/videos/${madeId}*` }, then: { status: 503 } });
  rmSync(savedFile(madeId));
  await button('刷新').click();
  await details().getByText('视频尚未保存到本地').waitFor();
  await button('保存视频').click();
  await details().getByText('下载失败 HTTP 503').waitFor();
  await running.cloud.control('DELETE /rules');
  await button('保存视频').click();
  await button('查看视频', details()).waitFor();
});

test('a deleted video stays deleted, and its file goes only when the user says so', async () => {
  await button('删除记录').click();
  await page.getByRole('alertdialog').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('alertdialog').waitFor({ state: 'detached' });
  // Escape has left the record in place, so deletion can be asked for again. Here 确定 takes the
  // file too, whereas 取消 further down removes only the record and keeps the file of `vid-3`.
  await button('删除记录').click();
  await button('确定').click();
  await page.getByText('暂无视频创作记录').waitFor();

  await page.getByRole('textbox').fill('敞篷车');
  await page.getByRole('textbox').press('Enter');
  await button('查看视频').waitFor();
  await button('删除记录').click();
  await button('取消').click();
  await page.getByText('暂无视频创作记录').waitFor();
  await expect.poll(() => [savedFile(madeId), savedFile('vid-3')].map(existsSync)).toEqual([false, true]);

  await button('创建视频').first().click();
  await button('查看').first().waitFor();
  await expect
    .poll(() => page.locator('tbody .ui-tag').allTextContents())
    .toEqual(['已取消', '生成中', '失败', '已取消']);
});
