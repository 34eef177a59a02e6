/*
 * Plays one long scenario on fake timers to check which remembered orders are asked about, and
 * when. The test page answers from the `orders` table, and `askedIn` lists the orders asked about
 * within a span of time. Stored orders, `polledOrders` and the sign-in state carry over from step
 * to step, so their order matters.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import type { CloudUser } from '#common/cloud/account';
import type { PaymentOrder } from '#common/cloud/store';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { json, openTestPage } from '#shell/testing';
import { followOpenOrders, polledOrders, remembered } from './openOrders';

test('an order is asked about until it has ended, while its own account is signed in and no dialog asks', async () => {
  vi.useFakeTimers();
  const orders: Record<string, object> = { shown: { status: 'pending' }, left: { status: 'pending' } };
  const page = openTestPage(({ path }) => {
    const order = orders[path.split('/').at(-2) ?? ''];
    return order ? json(200, order) : json(404, { error: '订单不存在' });
  });
  setActivePinia(createPinia());
  const account = useCloudAuthStore();
  const fetchCloudData = vi.fn();
  const signIn = (id: number) => Object.assign(account, { isLoggedIn: true, user: { id }, fetchCloudData });
  async function askedIn(ms: number) {
    page.asked.length = 0;
    await vi.advanceTimersByTimeAsync(ms);
    return page.asked.map(({ path }) => path.split('/').at(-2));
  }

  followOpenOrders();
  // The id must be set before the creations, since `remembered` stores it with each order.
  account.user = { id: 1 } as CloudUser;
  const create = remembered(async (order_no: string) => ({ order_no }) as PaymentOrder);
  for (const orderNo of ['shown', 'left', 'unknown', 'left']) await create(orderNo);
  polledOrders.add('shown');
  signIn(1);
  // The second 'left' replaced the first and moved to the end. 'unknown' gets a 404 and is
  // forgotten, so the next round asks about 'left' alone.
  expect(await askedIn(0)).toEqual(['unknown', 'left']);
  expect(await askedIn(10_000)).toEqual(['left']);

  account.isLoggedIn = false;
  expect(await askedIn(20_000)).toEqual([]);
  signIn(2); // to whom the cloud would not know it
  expect(await askedIn(20_000)).toEqual([]);

  account.isLoggedIn = false;
  await askedIn(0);
  polledOrders.clear();
  orders.left = { status: 'paid', paid_at: '2026-01-01T00:00:00Z' };
  orders.shown = { status: 'expired' };
  signIn(1);
  expect(await askedIn(0)).toEqual(['shown', 'left']);
  // Both orders have ended, but only the paid one reloads the account.
  expect(fetchCloudData).toHaveBeenCalledOnce();
  expect(await askedIn(20_000)).toEqual([]);
});
