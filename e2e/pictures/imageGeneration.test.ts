// Pictures from the stand-in cloud, ordered through the real window's bridge and by an agent.
import { readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { GenerateImagesOptions, ImageGenProgressEvent } from '#common/records/imageGeneration';
import { grainyPicture, plainPicture } from '#main/testing/pictures';
import { newUserData, noProcessLeft, startApplication } from '../application';
import { noticed } from '../notices';
import { cutPageOff } from '../requests';
import { openAddress, type SignedIn, startSignedIn } from '../signedIn';

/**
 * Made here and not left to startSignedIn, because the last test starts a second application on
 * the same folder.
 */
const userData = newUserData();
let running: SignedIn;

beforeAll(async () => {
  running = await startSignedIn({ userData });
  await running.cloud.control('PATCH /timing', { image_ms: 1 });
});
afterAll(async () => {
  // The application stops before its folder is removed. After the last test it has already ended,
  // and only the rest is left to stop.
  await running.stop();
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

const ORDER = { prompt: '青釉茶壶', modelProviderId: 'cloud:default', modelId: 'gpt-image-1', size: '16:9' };

/**
 * Runs in the page, so the order takes the way of the real bridge. It listens before it orders, or
 * the 'start' event could be missed; given options win over those of ORDER.
 */
function generate(options: Partial<GenerateImagesOptions>) {
  return running.page.evaluate(
    async (order) => {
      const events: ImageGenProgressEvent[] = [];
      const stop = api.imageGen.onProgress((event) => events.push(event));
      const records = await api.imageGen.invoke('generate', order);
      stop();
      return { records, types: events.map(({ type }) => type) };
    },
    { ...ORDER, ...options },
  );
}

const open = (record?: { result_path: string }) => sharp(join(userData, record?.result_path ?? ''));

test('an agent draws over a reload: the picture appears in the conversation and lies in its workspace', async () => {
  const { page, cloud } = running;
  // An hour, so that the picture is surely still pending when the page reloads.
  await cloud.control('PATCH /timing', { image_ms: 3_600_000 });
  const botId = await page.evaluate(async () => {
    const bot = await api.bot.invoke('create', { name: '画师', enable_image_gen: 1, tool_approval: 'off' });
    const model = (model_id: string) => ({ provider_id: 'cloud:default', model_id });
    await api.chat.invoke('createConversation', bot.id, '画猫', model('gpt-4o-mini'), model('gpt-image-2'));
    return bot.id;
  });
  await openAddress(page, `#/chat?botId=${botId}`);
  await page.getByRole('button', { name: '画猫', exact: true }).click();
  const input = page.getByRole('textbox', { name: '编辑消息' });
  await input.fill('/tool image_gen {"action":"generate","prompt":"窗台上的猫"}');
  await input.press('Enter');
  await page.getByRole('article').getByText('已为你提交生图任务').waitFor();
  await page.reload();
  await page.getByText('正在生成图片').waitFor();
  // Shortened only once the reloaded page shows the pending work. The picture already ordered has
  // to finish under the new time, or the notice would not come.
  await cloud.control('PATCH /timing', { image_ms: 1 });
  await noticed(page, '图片已生成');
  await page.getByRole('button', { name: /^\/tool/ }).click();
  const picture = page.getByRole('article').getByRole('img', { name: '窗台上的猫' });
  // naturalWidth is 0 until the image has loaded, hence the polling.
  await expect.poll(() => picture.evaluate((image: HTMLImageElement) => image.naturalWidth)).toBe(2048);
  // Searches all workspaces at every depth, so a second copy anywhere would fail the test too.
  const copies = readdirSync(join(userData, 'workspaces'), { recursive: true, encoding: 'utf8' });
  expect(copies.filter((path) => path.endsWith('.png'))).toHaveLength(1);
});

// Every row orders 16:9 at the 4k tier, but the first model answers in 3:2, as 1536 / 1024 is 1.5.
// `answer` serves the test's title only.
test.each([
  { modelId: 'gpt-image-1', answer: 'data', width: 1536, height: 1024 },
  { modelId: 'seedream-4#@高速线路', answer: 'an address', width: 2048, height: 1152 },
  { modelId: 'gpt-image-2', answer: 'a task', width: 3840, height: 2160 },
])('$modelId answers with $answer, though the login has expired', async ({ modelId, width, height }) => {
  await cutPageOff(running.page, running.cloud); // it would renew the login too, or end it
  await running.cloud.control('POST /tokens', { expire: true });
  const { records, types } = await generate({ modelId, tierId: '4k', batchCount: 2 });
  // Both pictures are under way before the first one completes, while 'start' and 'done' come once
  // for the whole batch.
  expect(types).toEqual(['start', 'generating', 'generating', 'completed', 'completed', 'done']);
  for (const record of records) expect(await open(record).metadata()).toMatchObject({ width, height });
});

test('a mask still covers its half of a reference that had to be reduced', async () => {
  // Grain compresses badly, which makes the reference a large file; the plain mask stays small.
  const grey = grainyPicture(1200, 1200, 4);
  const white = plainPicture(600, 1200, 'white');
  const [reference = '', mask] = await Promise.all(
    [grey, white.extend({ left: 600, background: 'black' })].map(async (image) =>
      (await image.png().toBuffer()).toString('base64'),
    ),
  );
  const { records } = await generate({ size: '1:1', refImages: [reference], mask });
  // The mean distance of all colour values from middle grey: 128, 124 and 130 give (0 + 4 + 2) / 3
  // = 2. The strip is 480 wide, so 0 and 544 leave out the 64 columns around the middle of a
  // picture 1024 wide, where the mask's border belongs.
  const distanceFromGrey = async (left: number) => {
    const pixels = await open(records[0])
      .extract({ left, top: 0, width: 480, height: 1024 })
      .removeAlpha()
      .raw()
      .toBuffer();
    return pixels.reduce((sum, value) => sum + Math.abs(value - 128), 0) / pixels.length;
  };
  // The black half must have kept the grey reference, and the white half must have been painted
  // anew. A border that had moved would mix the two.
  expect(await distanceFromGrey(0)).toBeLessThan(4);
  expect(await distanceFromGrey(544)).toBeGreaterThan(8);
});

test('a refused renewal ends the login; a quit waits for no service, and the next start marks what was open', async () => {
  const { cloud, page, application } = running;
  await cloud.hold({ path: '/api/gateway/images/*' }, 1);
  // Not awaited, since its answer is held back. The catch takes the rejection that may come when
  // the application stops beneath it.
  generate({ prompt: '画不完的' }).catch(() => {});
  const asked = async () => JSON.stringify(await cloud.control('GET /requests?path=/api/gateway/images/generations'));
  // The first order must have reached the service before the tokens expire, or it could fail like
  // the second one.
  await expect.poll(asked).toContain('画不完的');

  await cutPageOff(page, cloud);
  await cloud.control('POST /tokens', { expire: true, refresh: 'refuse' });
  const { records } = await generate({});
  // The refusal comes back as a record with an error; the call itself does not reject.
  expect(records).toMatchObject([{ error: 'Image API error 401: Token expired' }]);
  await page.getByLabel('用户名', { exact: true }).waitFor();

  // The first order is still held here, so a quit that waited for it would not get through.
  await application.stop();
  // The next start uses the same folder, so the old processes have to be gone first.
  await noProcessLeft(userData);
  const again = startApplication({ userData });
  const recent = await (await again.page()).evaluate(() => api.imageGen.invoke('listRecentGenerations', 2));
  await again.stop();
  expect(recent[0]).toMatchObject({ prompt: '画不完的', status: 'error', error: '应用上次异常关闭，任务未完成' });
});
