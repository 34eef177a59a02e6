// Entering the user centre, also with very many models, and how soon a payment shows.
import { openAddress, type SignedIn } from '#e2e/signedIn';
import { inApplication, longestTaskOf } from '../tools';

const MODELS = 500;
/**
 * The delay is also the reference of the first measurement: a page that waited for the cloud would
 * need 5000 ms or more, one that paints what it already has stays far below.
 */
const CLOUD_DELAY_MS = 5000;

/** Runs in the page. Answers how long it took until the balances were painted. */
async function enterUserCenter(): Promise<number> {
  // Playwright sends only the source of this function to the page, so it can use browser globals
  // but nothing from this module.
  const frame = () => new Promise(requestAnimationFrame);
  const start = performance.now();
  location.hash = '/user-center';
  while (!document.querySelector('[aria-label="账户额度"] article')) await frame();
  // The article is found in a frame callback, which runs before that frame is painted. One more
  // frame puts the painting inside the measured time.
  await frame();
  return performance.now() - start;
}

async function enterWithSlowCloud({ page, cloud }: SignedIn) {
  // biome-ignore lint/suspicious/noThenProperty: the stand-in's name for what a rule does
  await cloud.control('POST /rules', { match: { path: '/api/*' }, then: { pass: true, delay_ms: CLOUD_DELAY_MS } });
  return page.evaluate(enterUserCenter);
}

/** Pays right after a poll, the worst moment. */
async function timeUntilPaymentShows({ page, cloud }: SignedIn) {
  await openAddress(page, '/plans-store');
  await page.getByRole('button', { name: '续费' }).click();
  const poll = await page.waitForResponse(/orders\/TK\w+$/);
  // The order number is cut from the address of the poll: the greedy pattern drops everything up
  // to the last slash, so `.../orders/TK12` leaves `TK12`.
  await cloud.control(`POST /orders/${poll.url().replace(/.*\//, '')}`, { status: 'paid' });
  const start = performance.now();
  await page.waitForFunction(() => document.querySelector('[role="dialog"]')?.textContent?.includes('支付成功'));
  return performance.now() - start;
}

async function longestTaskWithManyModels({ page, cloud }: SignedIn) {
  const token = await cloud.signIn();
  // The first model and the first rule serve as templates, so the copies keep every field that
  // isn't overridden below.
  const [model] = (await cloud.ask('/api/client/models', { token })).body.models;
  const [rule] = (await cloud.ask('/api/client/billing-rules', { token })).body.billing_rules;
  const ids = Array.from({ length: MODELS }, (_, index) => 1000 + index);
  await cloud.control('PATCH /data', {
    models: ids.map((id) => ({ ...model, id, model_id: `model-${id}`, name: `模型 ${id}` })),
    billing_rules: ids.map((id) => ({
      ...rule,
      cloud_model_id: id,
      model_id: `model-${id}`,
      model_name: `模型 ${id}`,
    })),
  });
  await openAddress(page, '/user-center');
  // The count of rules on the page proves that the patched data has arrived. Then the page moves
  // to another address, so that `enterUserCenter` really has to enter again.
  await page.getByText(`${MODELS} 条规则`).waitFor();
  await openAddress(page, '/recharge');
  await page.getByText('自定义金额').waitFor();
  return longestTaskOf(page, async () => {
    // The wait is set up before entering, as a quick response could otherwise pass unnoticed. Its
    // body and the next idle moment are awaited too, so the work that follows the fresh rules
    // still falls into the measured span.
    const reloaded = page.waitForResponse(/billing-rules/);
    await page.evaluate(enterUserCenter);
    await (await reloaded).finished();
    await page.evaluate(() => new Promise((idle) => requestIdleCallback(idle)));
  });
}

export const measurements = [
  {
    name: 'entering the user centre, beside the time that the cloud takes to answer',
    async run() {
      const value = await inApplication(enterWithSlowCloud);
      return { value, reference: CLOUD_DELAY_MS, unit: 'ms', aim: 'does not wait for the cloud' };
    },
  },
  {
    name: 'from a payment at the cloud until the dialog tells of it',
    run: async () => ({ value: await inApplication(timeUntilPaymentShows), unit: 'ms', aim: 'at most 2500 ms' }),
  },
  {
    name: `the longest task of the user centre with ${MODELS} models and price rules`,
    run: async () => ({ value: await inApplication(longestTaskWithManyModels), unit: 'ms', aim: 'none above 50 ms' }),
  },
];
