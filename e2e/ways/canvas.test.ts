import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { endWindow, startApplication } from '../application';
import { cardOf, openLayout } from '../canvas/canvasPages';
import { filmOf, videoTaskOf } from './film';
import { expectPictures, expectPlaying, install, postsTo, walk } from './walk';

test('text → picture → video → key frames finishes while it is left', async () => {
  const { page, cloud } = await install();
  const { button, click, see, visit } = walk(page);
  // An hour is far longer than the test, so the video cannot finish by itself. It ends when the
  // test sets its task to `completed` below.
  await cloud.control('PATCH /timing', { video_ms: 3_600_000 });
  const id = await openLayout(page, filmOf('雾中的灯塔'));
  await click('执行工作流');
  await visit('/image-gen', 'AI 生图');
  // This button shows on other pages that the run goes on. Its disappearance further down means
  // that the run is over, key frames included, and only then are pictures counted.
  await button('画布生成中').waitFor();
  const taskId = await videoTaskOf(page, id);
  await visit('/video-creations', '视频创作');
  await see('雾中的灯塔，镜头推近');
  await cloud.control(`POST /tasks/${taskId}`, { status: 'completed' });
  await button('画布生成中').waitFor({ state: 'detached' });

  await visit('/my-creations', '图片创作');
  // Just the generated picture counts here and in the gallery; the four key frames appear on their
  // card only.
  await expectPictures(page.locator('figure'), 1);
  await visit('/gallery', '本地图库');
  await expectPictures(page.locator('figure'), 1);
  await visit('/video-creations', '视频创作');
  await page.locator('.video-card', { hasText: '雾中的灯塔' }).click();
  await expectPlaying(page.getByRole('complementary', { name: '视频详情' }));

  await visit('/canvas', '流式画布');
  await click('短片');
  await expectPictures(cardOf(page, '文生图'), 1);
  await expectPictures(cardOf(page, '关键帧抽取'), 4);
  await expectPlaying(cardOf(page, '视频结果'));
});

test('a picture and a video whose window was closed come to their cards', async () => {
  const { page: first, cloud, application } = await install();
  // Closes the window but leaves the application running, then returns the page of the window that
  // a second start brings up. The page passed in is dead afterwards.
  async function reopenAfter(closing: Page) {
    await endWindow(closing, () => closing.evaluate(() => api.window.close()));
    await startApplication({ userData: application.userData }).ended; // it asks the running one for its window
    return application.page();
  }
  await cloud.control('PATCH /timing', { image_ms: 3_600_000 });
  const id = await openLayout(first, filmOf('雾中的灯塔'));
  await walk(first).click('执行工作流');
  // Closing before the task was submitted would test something else: here the cloud must already
  // be at work when the window goes.
  await application.printed(/Cloud task submitted/);

  const second = await reopenAfter(first);
  const again = walk(second);
  await again.visit(`/canvas/${id}`, '流式画布编辑');
  await cardOf(second, '文生图').getByText('生成中').waitFor();
  await cloud.control('PATCH /timing', { image_ms: 0 });
  await expectPictures(cardOf(second, '文生图'), 1);
  const order = '/api/client/videos/tasks';
  // Held back, the order is received but gets no answer, so the window can be closed between the
  // two. Deleting the rules below lets the answer through.
  await cloud.hold({ method: 'POST', path: order });
  await again.click('生成视频');
  await expect.poll(() => postsTo(cloud, order)).toHaveLength(1); // and not answered yet
  const page = await reopenAfter(second);
  await cloud.control('DELETE /rules');
  const { click, visit } = walk(page);
  await visit(`/canvas/${id}`, '流式画布编辑');
  await expectPlaying(cardOf(page, '视频结果'));
  await click('抽取关键帧');
  await expectPictures(cardOf(page, '关键帧抽取'), 4);
  // One order each for picture and video: a window that comes back must pick up the running task,
  // not order and pay for it again.
  for (const path of ['/api/gateway/images/*', order]) {
    expect(await postsTo(cloud, path)).toHaveLength(1);
  }
});

test('a picture whose application was killed comes to its card with the next start', async () => {
  const { page: first, cloud, application } = await install();
  await cloud.control('PATCH /timing', { image_ms: 3_600_000 });
  const id = await openLayout(first, filmOf('雾中的灯塔'));
  await walk(first).click('生成');
  await application.printed(/Cloud task submitted/);
  await first.evaluate(() => api.imageGen.invoke('awaitGeneration', '')); // its turn comes when the task is noted
  // SIGKILL cannot be caught, so nothing is saved on the way out. The next start knows only what
  // was already on disk.
  application.process.kill('SIGKILL');
  await application.ended;

  // This start becomes the running application and needs the cloud's address itself, unlike the
  // second starts above, which only call on a running one.
  const again = startApplication({ userData: application.userData, env: { TRELLISK_CLOUD: cloud.url } });
  const page = await again.page();
  await walk(page).visit(`/canvas/${id}`, '流式画布编辑');
  await cardOf(page, '文生图').getByText('生成中').waitFor();
  await cloud.control('PATCH /timing', { image_ms: 0 });
  await expectPictures(cardOf(page, '文生图'), 1);
  expect(await postsTo(cloud, '/api/gateway/images/*')).toHaveLength(1);
});
