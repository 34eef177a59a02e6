// A service with very many models in the page of model services: how long the page stands still.
import type { Page } from 'playwright-core';
import { startTestCloud } from '#cloud-standin/testing';
import { startApplication } from '#e2e/application';
import { sendJson, startServer } from '#main/testing/httpServer';

const MODELS = 1000;
const FAMILIES = ['gpt-4o', 'deepseek-chat', 'text-embedding', 'flux-pro', 'qwen-coder', 'mystery'];

interface Watched {
  /** The longest time in which the page could not do anything else, in milliseconds */
  longestPause: number;
}

/**
 * Sets up a service that lists 1000 models, a cloud and an application that knows both, then opens
 * the page of model services. `prepare` runs before the watch begins, so only what `act` causes is
 * measured.
 */
async function longestPause(act: (page: Page) => Promise<unknown>, prepare?: (page: Page) => Promise<unknown>) {
  // The families alternate: index 7 gives `deepseek-chat-7`.
  const ids = Array.from({ length: MODELS }, (_, index) => `${FAMILIES[index % FAMILIES.length]}-${index}`);
  const service = await startServer((_request, response) =>
    sendJson(response, 200, { data: ids.map((id) => ({ id })) }),
  );
  const cloud = await startTestCloud();
  const application = startApplication({ env: { TRELLISK_CLOUD: cloud.url } });
  const page = await application.page();
  await page.evaluate((token) => desktop.secrets.set('cloud_token', token), await cloud.signIn());
  await page.evaluate(
    ([api_base, models]) => api.model.invoke('create', { name: 'many', type: 'openai', api_base, api_key: '', models }),
    [service.url, ids] as const,
  );
  // Loads the page anew after the token and the service have been stored, so that it starts out
  // with both.
  await page.reload();
  await page.getByRole('link', { name: '模型服务' }).click();
  await page.getByRole('button', { name: '编辑' }).waitFor();
  await prepare?.(page);
  // The two ports keep a message going round, each arrival sending the next. The gap between two
  // arrivals is the time the page was busy with something else: a task of 120 ms shows as a gap of
  // about 120. Nested timers would not do as well, as browsers hold them to at least 4 ms.
  await page.evaluate(() => {
    const { port1, port2 } = new MessageChannel();
    let latest = performance.now();
    const watched = { longestPause: 0 };
    port1.onmessage = () => {
      const now = performance.now();
      watched.longestPause = Math.max(watched.longestPause, now - latest);
      latest = now;
      port2.postMessage(0);
    };
    port2.postMessage(0);
    // Kept on the global object because the later `evaluate` shares no variables with this one.
    Object.assign(globalThis, { watched });
  });
  await act(page);
  const value = await page.evaluate(() => (globalThis as unknown as { watched: Watched }).watched.longestPause);
  await application.stop();
  service.stop();
  await cloud.stop();
  return { value, unit: 'ms', aim: 'at most 50 ms' };
}

async function edit(page: Page) {
  await page.getByRole('button', { name: '编辑' }).click();
  await page.getByLabel('搜索模型').waitFor();
  await page.waitForTimeout(300);
}

export const measurements = [
  {
    name: `the longest task while the query dialog opens with ${MODELS} models`,
    run: () =>
      longestPause(async (page) => {
        await page.getByRole('button', { name: '查询模型' }).click();
        await page.getByText(`共 ${MODELS} 个模型`).waitFor();
        // A pause is recorded only when the next message arrives, so the page gets time to finish
        // drawing before the value is read.
        await page.waitForTimeout(300);
      }),
  },
  {
    name: `the longest task while the search over ${MODELS} models is typed into`,
    run: () =>
      longestPause(async (page) => {
        await page.getByLabel('搜索模型').pressSequentially('gpt-4o-1', { delay: 30 });
        // Clearing the field in one step lifts the filter, so the return to the full list is
        // measured along with the typing.
        await page.getByLabel('搜索模型').fill('');
        await page.waitForTimeout(300);
      }, edit),
  },
  {
    name: `the longest task while all ${MODELS} models are unticked and ticked`,
    run: () =>
      longestPause(async (page) => {
        // The service was created with all its models, so the first click unticks them and the
        // second ticks them again.
        for (let time = 0; time < 2; time++) {
          await page.getByLabel(`全选 (${MODELS})`).click();
          await page.waitForTimeout(300);
        }
      }, edit),
  },
];
