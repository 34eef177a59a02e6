/*
 * Drives the model page against two local servers: a test cloud that holds the account with its
 * rights, and a model service with a fixed list and a fixed answer. The tests build on one
 * another: the first creates the provider, the second renames it and empties its models, the third
 * deletes it under its open form and creates it again. Application and page are shared variables
 * that a restart replaces, so the helpers look up the page at each call.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import { sendJson, startServer, type TestServer } from '#main/testing/httpServer';
import { type Application, newUserData, startApplication } from '../application';
import { buttonsOf } from '../controls';

const userData = newUserData();
/**
 * The first test leans on these names: two of them contain "4o", and each of the five falls into a
 * different group of the dialog that lists the models.
 */
const OFFERED = ['gpt-4o', 'bge-rerank', 'mystery', 'deepseek-chat', 'gpt-4o-audio'];
let cloud: TestCloud;
let service: TestServer;
let application: Application;
let page: Page;

async function start() {
  application = startApplication({ userData, env: { TRELLISK_CLOUD: cloud.url } });
  page = await application.page();
}

beforeAll(async () => {
  cloud = await startTestCloud({ seed: 'empty' });
  // The key is checked before the path, so a wrong one gets 401 everywhere. With the right key,
  // every address but the model list gets the same chat answer.
  service = await startServer((request, response) => {
    if (request.headers.authorization !== 'Bearer key-1')
      sendJson(response, 401, { error: { message: 'no such key' } });
    else if (request.url === '/v1/models') sendJson(response, 200, { data: OFFERED.map((id) => ({ id })) });
    else {
      // The statistics show these figures again: 2000 in total as 2.0K, then 1.5K / 500 for prompt
      // and completion.
      const usage = { prompt_tokens: 1500, completion_tokens: 500, total_tokens: 2000 };
      sendJson(response, 200, { choices: [{ message: { content: '你好' } }], usage });
    }
  });
  await start();
  // The token goes straight into the stored secrets instead of through the login form, and the
  // reload lets the page begin with it.
  await page.evaluate((token) => desktop.secrets.set('cloud_token', token), await cloud.signIn());
  await page.reload();
});
afterAll(async () => {
  await application.stop();
  service.stop();
  await cloud.stop();
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

async function open(address: string) {
  // A new hash alone does not load the document again. The reload does, and so drops a form that
  // the previous test left open.
  await page.evaluate((hash) => {
    location.hash = hash;
  }, address);
  await page.reload();
}
beforeEach(() => open('/models'));

/**
 * Takes a function because a restart puts another page into the variable.
 */
const { button } = buttonsOf(() => page);
/**
 * Without exact, a label matches as a substring, and gpt-4o would also find gpt-4o-audio.
 */
const field = (label: string) => page.getByLabel(label, { exact: true });
const stored = () => page.evaluate(async () => (await api.model.invoke('list'))[0]);

test('from an empty list to an answer of the user’s own service, and to its figures', async () => {
  await page.getByText('暂无模型服务商').waitFor();
  await button('添加服务商').click();
  await button('创建').click();
  await page.getByText('请输入名称').waitFor();
  await page.keyboard.press('Enter');
  await field('名称').fill('自己的服务');
  await field('API 基础地址').fill(service.url);
  await field('API 密钥').fill('wrong');
  await button('从 API 获取模型').click();
  await page.getByText('认证失败: no such key，请检查 API 密钥').waitFor();
  await field('API 密钥').fill('key-1');
  await button('从 API 获取模型').click();
  await field('deepseek-chat').check();
  await field('搜索模型').fill('4O');
  // Selecting all covers just the two names the search left, and the earlier tick on deepseek-chat
  // stays. With the audio model taken out again, deepseek-chat and gpt-4o remain.
  await field('全选 (2)').check();
  await field('gpt-4o-audio').uncheck();
  await button('创建').click();

  const card = page.getByRole('listitem').filter({ hasText: '自己的服务' });
  await card.getByText(`地址: ${service.url}/v1`).waitFor();
  const { id, models, api_key } = (await stored()) ?? {};
  expect([models, api_key]).toEqual([['deepseek-chat', 'gpt-4o'], 'key-1']);

  // This function runs inside the page and cannot see the test's variables, so the provider's id
  // is handed over as an argument.
  const ask = (provider: string) => api.llm.invoke('call', provider, 'gpt-4o', [{ role: 'user', content: '?' }]);
  expect(await page.evaluate(ask, id ?? '')).toBe('你好');
  await button('统计').click();
  await page.getByRole('row', { name: 'gpt-4o 1 次 2.0K 1.5K / 500' }).waitFor();
  await button('清除统计').click();
  await page.getByText('暂无用量数据').waitFor();
  await button('关闭').click();

  await button('查询模型').click();
  await page.getByText('共 5 个模型').waitFor();
  expect(await page.getByRole('dialog').getByRole('heading').allTextContents()).toEqual([
    '自己的服务 - 可用模型',
    '语言模型 (1)',
    '视觉/多模态 (1)',
    '嵌入模型 (1)',
    '语音/音频 (1)',
    '其他 (1)',
  ]);
});

test('a service whose key cannot be read here is edited without losing the key', async () => {
  const file = join(userData, 'device-id.txt');
  const deviceId = readFileSync(file);
  // The file changes only while the application is stopped. The original id is kept as a Buffer,
  // so it goes back byte for byte.
  const restartAs = async (id: string | Buffer) => {
    await application.stop();
    writeFileSync(file, id);
    await start();
  };
  await restartAs('another machine');
  // The page opened before this test ended with the restart, so the address has to be opened
  // again.
  await open('/models');
  await button('编辑').click();
  expect(await field('API 密钥').inputValue()).toBe('');
  await field('名称').fill('改名');
  for (const name of ['移除 deepseek-chat', '移除 gpt-4o']) await button(name).click();
  await button('更新').click();
  await page.getByText('未配置模型').waitFor();
  await restartAs(deviceId);
  // With the old id back the key reads key-1 again, so saving with an empty key field kept the
  // stored key instead of overwriting it.
  expect(await stored()).toMatchObject({ name: '改名', api_key: 'key-1', models: [], api_base: `${service.url}/v1` });
});

test('a save that fails, and a service that is deleted meanwhile, leave the form as it was', async () => {
  await button('编辑').click();
  await button('高级配置（生图请求扩展）').click();
  await field('请求覆盖 patch（JSON）').fill('[]');
  // An empty array is valid JSON but is refused as a patch; the object filled in next is accepted.
  expect(await button('更新').isDisabled()).toBe(true);
  await field('请求覆盖 patch（JSON）').fill('{"seed": 1}');
  // The provider is deleted while its form stays open. From then on the form offers to create, and
  // saving makes a new record from what it still holds.
  await button('删除').click();
  await page.evaluate(() => {
    // Fails a single call: the replacement puts the original back before it rejects, so the second
    // attempt reaches the store.
    const { invoke } = api.model;
    api.model.invoke = () => {
      api.model.invoke = invoke;
      return Promise.reject(new Error('磁盘已满'));
    };
  });
  await button('创建').click();
  await page.getByText('保存失败: 磁盘已满').waitFor();
  await page.keyboard.press('Enter');
  await button('创建').click();
  await button('编辑').waitFor();
  // The key was typed nowhere in this test; it comes from the form as it was filled before the
  // deletion.
  expect(await stored()).toMatchObject({ name: '改名', api_key: 'key-1', request_override_patch: { seed: 1 } });
});

test('the tabs follow the rights of the account, and the address follows the tabs', async () => {
  const address = () => page.evaluate(() => location.hash);
  const tabs = () => page.getByRole('tab').allTextContents();
  // Installed before the reload in open, so the timers the page sets are those that fastForward
  // moves.
  await page.clock.install();
  await open('/video-models?from=menu');
  await page.getByText('敬请期待，更多能力即将上线。').waitFor();
  await expect.poll(address).toBe('#/models?tab=video');
  await page.getByRole('tab', { name: '通用模型' }).click();
  await button('添加服务商').click();
  await field('名称').fill('未完成');
  await page.getByRole('tab', { name: '抠图接口' }).click();
  await button('添加服务商').waitFor({ state: 'detached' });
  await expect.poll(address).toBe('#/models?tab=matting');

  await cloud.control('PATCH /account', { rights: { allow_custom_matting_provider: false } });
  await page.clock.fastForward(61_000); // the rights come with the balances
  // The open tab loses its right, so the address falls back to the general tab, where the
  // unfinished form must still hold its name.
  await expect.poll(address).toBe('#/models?tab=general');
  expect(await tabs()).toEqual(['通用模型', '视频模型']);
  expect(await field('名称').inputValue()).toBe('未完成');

  await cloud.control('PATCH /account', { rights: { allow_custom_video_provider: false } });
  await page.clock.fastForward(61_000);
  // Without the video right only the general tab would be left, and then no tabs are shown at all.
  await expect.poll(tabs).toEqual([]);
  expect(await field('名称').inputValue()).toBe('未完成');
});
