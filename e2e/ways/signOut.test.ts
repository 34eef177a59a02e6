import { expect, test } from 'vitest';
import { CLOUD_MODELS, cardOf, openLayout, storedNodes } from '../canvas/canvasPages';
import { allAnswered } from '../requests';
import { signInByForm } from '../signedIn';
import { filmOf, videoTaskOf } from './film';
import { expectPictures, install, postsTo, walk } from './walk';

const PICTURES = '/api/gateway/images/generations';

test('nothing of an account stays when it signs out amid its work', async () => {
  const { page, cloud, application } = await install();
  const { button, click, visit, choose, describePicture, startConversation } = walk(page);
  await page.clock.install();
  await cloud.control('PATCH /timing', { video_ms: 3_600_000 });
  const own = {
    name: '自建',
    type: 'openai' as const,
    api_base: 'http://127.0.0.1:9',
    api_key: 'key',
    models: ['flux-dev'],
  };
  const provider = await page.evaluate((service) => api.model.invoke('create', service), own);

  await page.evaluate(() => api.bot.invoke('create', { name: '助手' }));
  const say = await startConversation();
  await cloud.control('POST /replies', [{ content: '说来话长。'.repeat(300), gap_ms: 10_000 }]);
  await say('讲个故事');
  await button('中断当前回复').waitFor();

  // A video that its card follows, and a run whose second picture waits for the first.
  const film = await openLayout(page, filmOf('雾中的灯塔'));
  await click('执行工作流');
  const taskId = await videoTaskOf(page, film);
  await click(/停止/);
  await button('执行工作流').waitFor();
  await cloud.control('PATCH /timing', { image_ms: 3_600_000 });
  const chain = await openLayout(page, {
    project: { title: '两张', ...CLOUD_MODELS },
    nodes: [
      ['textInput', 0, 0, { text: '画布的' }],
      ['text2img', 340, 0],
      ['img2img', 700, 0, { prompt: '画布的第二张' }],
    ],
    edges: [
      [0, 1, 'text-input'],
      [1, 2, 'image-input'],
    ],
  });
  await click('执行工作流');

  await visit('/ai-video', 'AI 视频');
  await page.getByRole('textbox', { name: '视频提示词' }).fill('海浪');
  await click(/^提交生成/);
  await button('取消', page.getByRole('region', { name: '当前任务' })).waitFor();

  // A picture on its way with another in the queue, and the form left on an own service.
  await visit('/image-gen', 'AI 生图');
  await describePicture('表单的', /GPT Image 2/);
  await click('开始生成');
  await expect.poll(() => postsTo(cloud, PICTURES)).toHaveLength(3);
  await click(/^生成中/);
  await choose('生图模型', '自建');
  await choose('生图模型：模型', 'flux-dev');

  await visit('/user-center', '用户中心');
  await click('退出登录');
  // The next account is offered only the chat models.
  const { models } = (await cloud.ask('/api/client/models', { token: await cloud.signIn() })).body;
  await cloud.control('PATCH /data', { models: models.filter(({ type }: { type: string }) => type === 'chat') });
  await signInByForm(page, 'basic_user', 'basic1234');

  // What was paid for arrives; what had not begun is not begun at the cost of the newcomer.
  await cloud.control('PATCH /timing', { image_ms: 0 });
  await expect.poll(() => application.output().match(/\[ImageGen\] result/g)).toHaveLength(3);
  await visit('/image-gen', 'AI 生图');
  await expectPictures(page.locator('figure'), 3);
  await expect.poll(async () => (await storedNodes(page, chain))[2]?.data.status).toBe('skipped');
  await button('画布生成中').waitFor({ state: 'detached' });
  expect(await postsTo(cloud, '/api/gateway/images/*')).toHaveLength(3);

  expect(await page.getByRole('link', { name: '模型服务' }).count()).toBe(0);
  expect(await button('开始生成').isDisabled()).toBe(true);
  const order = { prompt: '猫', modelProviderId: provider.id, modelId: 'flux-dev', size: '1:1' };
  const refused = await page.evaluate((order) => api.imageGen.invoke('generate', order), order);
  expect(refused).toMatchObject([{ error: 'Custom provider is disabled by admin' }]);
  expect(await page.evaluate(() => api.cloud.getEmbeddingState())).toMatchObject({ models: [], active: '' });

  await visit('/bots', '智能体');
  await click('开始对话');
  await click(/^(讲个故事|New Chat)/);
  await page.getByRole('article', { name: '你' }).waitFor();
  expect(await button('中断当前回复').count()).toBe(0);

  // The newcomer's page asks for the first account's tasks, and again for that of a card whose project it opens.
  await expect
    .poll(async () => (await storedNodes(page, film))[2]?.data)
    .toMatchObject({ status: 'idle', cloud_task_id: taskId });
  const answered = page.waitForResponse(new RegExp(`${taskId}/refresh$`));
  await visit(`/canvas/${film}`, '流式画布编辑');
  expect((await answered).status()).toBe(404);
  await allAnswered(page);

  // However much time passes, nobody asks for them any more.
  await visit('/user-center', '用户中心');
  const since = (await cloud.control('GET /requests')).requests.at(-1).n;
  await page.clock.runFor(70_000);
  const asked = async () =>
    (await cloud.control(`GET /requests?since=${since}`)).requests.map(({ path }: { path: string }) => path);
  await expect.poll(asked).toContain('/api/client/balance');
  expect((await asked()).join()).not.toMatch(/videos|images/);

  // Back in the first account, the card takes its video up again.
  await click('退出登录');
  await cloud.control(`POST /tasks/${taskId}`, { status: 'completed' });
  await signInByForm(page);
  await visit(`/canvas/${film}`, '流式画布编辑');
  await cardOf(page, '视频结果').locator('video').waitFor();
});
