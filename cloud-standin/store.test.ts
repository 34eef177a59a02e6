import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from './testing';

let cloud: TestCloud;
let token: string;
beforeEach(async () => {
  cloud = await startTestCloud();
  token = await cloud.signIn();
});
afterEach(() => cloud.stop());

const post = async (path: string, body: unknown = {}) => cloud.ask(`/api/client/${path}`, { token, body });
const get = async (path: string) => (await cloud.ask(`/api/client/${path}`, { token })).body;
const totals = async () => {
  const { token: tokens, credit } = (await get('quotas')).balances;
  return [tokens.total, credit.total];
};

test('a paid plan is granted before its order reports it, and an open order is handed back', async () => {
  const { body: order } = await post('orders', { plan_id: 14 });
  expect(order).toMatchObject({ amount: 99, status: 'pending', order_type: 'purchase', reused: false });
  expect((await post('orders', { plan_id: 14 })).body).toMatchObject({ order_no: order.order_no, reused: true });

  const page = await (await fetch(order.code_url)).text();
  expect(page).toContain('<button>支付</button>');
  expect((await get(`orders/${order.order_no}`)).paid_at).toBeUndefined();
  await fetch(order.code_url, { method: 'POST' });
  expect(await get(`orders/${order.order_no}`)).toMatchObject({ status: 'paid', paid_at: expect.any(String) });
  expect(await totals()).toEqual([1280.5 + 1000, 860 + 500]);
  expect((await get('my-plans')).plans[0]).toMatchObject({
    plan_id: 14,
    expires_at: null,
    quota_summary: { token: { granted: 1000, remaining: 1000 } },
  });
  const { body: cancelled } = await post(`orders/${order.order_no}/cancel`);
  expect(cancelled.status).toBe('paid');
});

test('a payment through the aggregator shows only after a synchronisation', async () => {
  const { body: order } = await post('recharge/order/tianque', { balance_type: 'credit', amount: 120 });
  expect(order.recharge).toEqual({ base_amount: 600, bonus_amount: 50, total_amount: 650 });
  await cloud.control(`POST /orders/${order.order_no}`, { status: 'paid' });
  expect((await get(`orders/${order.order_no}`)).status).toBe('pending');
  expect(await totals()).toEqual([1280.5, 860]);
  expect((await post(`orders/${order.order_no}/tianque-sync`)).body.status).toBe('paid');
  expect(await totals()).toEqual([1280.5, 860 + 650]);
});

test('a renewal prolongs the plan, and an upgrade replaces it', async () => {
  const [held] = (await get('my-plans')).plans;
  const { body: renewal } = await post('orders', { plan_id: 12 });
  expect(renewal.order_type).toBe('renew');
  await cloud.control(`POST /orders/${renewal.order_no}`, { status: 'paid' });
  const [renewed] = (await get('my-plans')).plans;
  expect(Date.parse(renewed.expires_at) - Date.parse(held.expires_at)).toBe(30 * 24 * 3600 * 1000);
  expect(renewed.quota_summary.token).toEqual({ granted: 1600, consumed: 400, remaining: 1200 });

  const { body: upgrade } = await post('orders/upgrade', { from_user_plan_id: held.id, plan_id: 13 });
  expect(upgrade).toMatchObject({ order_type: 'upgrade', amount: 540 });
  await cloud.control(`POST /orders/${upgrade.order_no}`, { status: 'paid' });
  expect((await get('my-plans')).plans).toMatchObject([
    { plan_id: 13, source: 'upgrade', status: 'active' },
    { plan_id: 12, status: 'revoked' },
    { plan_id: 11, status: 'expired' },
  ]);
  expect((await get('quotas')).balances.token).toEqual({ wallet: 880.5, plan: 12_000, total: 12_880.5 });
});

test('orders expire, close and can be set to any status', async () => {
  const { body: order } = await post('orders', { plan_id: 11 });
  await cloud.control('PATCH /timing', { order_s: 0 });
  expect((await get(`orders/${order.order_no}`)).status).toBe('expired');
  await cloud.control('PATCH /timing', { order_s: 900 });
  const { body: next } = await post('orders', { plan_id: 11 });
  expect((await post(`orders/${next.order_no}/cancel`)).body.status).toBe('closed');
  await cloud.control(`POST /orders/${next.order_no}`, { status: 'refunded' });
  expect((await get(`orders/${next.order_no}`)).status).toBe('refunded');
});

test('a redeem code works once for each account', async () => {
  expect((await post('redeem', { code: ' demo-token ' })).body).toEqual({ reward: { token: 100 } });
  expect(await post('redeem', { code: 'DEMO-TOKEN' })).toMatchObject({ status: 422, body: { error: '兑换码已使用' } });
  expect(await post('redeem', { code: 'NONE' })).toEqual({ status: 404, body: { error: '兑换码不存在' } });
  expect((await post('redeem', { code: 'DEMO-OLD' })).body).toEqual({ reward: { plan_id: 10, plan_archived: true } });
  const { reward } = (await post('redeem', { code: 'DEMO-PLAN' })).body;
  expect((await get('my-plans')).plans[0]).toMatchObject({ id: reward.user_plan_id, plan_id: 11, source: 'redeem' });
  expect(await totals()).toEqual([1280.5 + 100 + 200, 860 + 100]);
  expect((await get('balance-logs?change_type=redeem&per_page=1')).data[0]).toMatchObject({ change_amount: 100 });
});

test('a plan that has ended takes what was left of it', async () => {
  await cloud.control('PATCH /account', { plans: [{ expires_at: new Date(Date.now() - 1000).toISOString() }] });
  expect((await get('my-plans')).plans).toMatchObject([{ status: 'expired' }]);
  expect(await totals()).toEqual([880.5, 360]);
});
