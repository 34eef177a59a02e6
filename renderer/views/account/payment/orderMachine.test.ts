/*
 * Drives the order machine through openings, polls, cancels and switches with fake timers and
 * hand-given answers. Each request is parked in `waiting` until a test answers it by its path, so
 * answers can come late, overlap or arrive out of order. `beforeEach` builds a fresh store and
 * machine inside an effect scope. `afterEach` stops that scope and demands that no timer survives
 * it.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { type EffectScope, effectScope, ref } from 'vue';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useSiteConfigStore } from '#shell/stores/siteConfig';
import { openTestPage } from '#shell/testing';
import { followOpenOrders } from './openOrders';
import { type OrderMachine, useOrderMachine } from './orderMachine';

const PAID = { status: 'paid', paid_at: '2026-01-01T00:00:00Z' };
const PENDING = { status: 'pending' };

/** Requests that wait for the test's answer, by their path below the orders */
let waiting: { path: string; respond(status: number, body: unknown): void }[];
let scope: EffectScope;
let machine: OrderMachine;
let planId: number;
const onPaid = vi.fn();
const reloadAccount = vi.fn();

/**
 * Even with 0 ms this lets pending promises and watchers run, which every helper below relies on.
 */
const pass = (ms = 0) => vi.advanceTimersByTimeAsync(ms);
const asked = () => waiting.map(({ path }) => path);

/**
 * Of several requests with the same path the oldest is answered first. A path that was not asked
 * for throws, so each call also proves that the request was sent.
 */
async function answer(path: string, body: object, status = 200) {
  const index = asked().indexOf(path);
  if (index < 0) throw new Error(`"${path}" was not asked for`);
  waiting.splice(index, 1)[0]?.respond(status, body);
  await pass();
}
const fail = (path: string, error = '服务繁忙') => answer(path, { error }, 500);

/**
 * The order runs for 15 minutes, so the countdown reads 14:54 after 6 seconds.
 */
function order(order_no: string, more = {}) {
  const expires_at = new Date(Date.now() + 900_000).toISOString();
  return { order_no, code_url: `pay/${order_no}`, status: 'pending', expires_at, ...more };
}

async function show(visible: boolean) {
  machine.visible = visible;
  await pass();
}

async function openWith(orderNo: string, more = {}) {
  await show(true);
  await answer('', order(orderNo, more));
}

/**
 * The step's own promise is not awaited: it may hang on an answer that the test gives only later.
 */
async function run(step: () => unknown) {
  step();
  await pass();
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  waiting = [];
  planId = 1;
  openTestPage(
    ({ path }) =>
      new Promise((resolve) => {
        // A real response would be read on a clock that the test does not turn.
        const respond = (status: number, body: unknown) =>
          resolve({ status, ok: status === 200, json: async () => body } as Response);
        // Creations become '' or 'tianque', a query 'A', and a cancel 'A/cancel'.
        waiting.push({ path: path.replace(/^\/client\/orders\/?/, ''), respond });
      }),
  );
  setActivePinia(createPinia());
  // A payment is announced only while somebody is signed in.
  Object.assign(useCloudAuthStore(), { isLoggedIn: true, fetchCloudData: reloadAccount });
  scope = effectScope();
  scope.run(() => {
    machine = useOrderMachine({
      visible: ref(false),
      purchase: () => ({ key: String(planId), create: (channel) => channel.buy(planId) }),
      onPaid,
    });
  });
});

afterEach(() => {
  scope.stop();
  // Counted before the real timers return, as only the fake clock can tell what is left on it.
  const timersLeft = vi.getTimerCount();
  vi.useRealTimers();
  expect(timersLeft).toBe(0);
});

test('a payment is handled once, whatever overlapping polls say after it, and the dialog closes 2.5 s later', async () => {
  await openWith('A');
  // Polls go out at 2, 4 and 6 s and all wait. The first answer starts the closing timer at 6 s,
  // so the dialog is still open at 8 s and gone at 8.5 s.
  await pass(6000);
  expect(machine.countdownText).toBe('14:54');
  await answer('A', PAID);
  await pass(2000);
  await answer('A', PENDING);
  await answer('A', PAID);
  expect([machine.order?.status, machine.visible]).toEqual(['paid', true]);
  await pass(500);
  expect([machine.visible, asked(), onPaid.mock.calls.length, reloadAccount.mock.calls.length]).toEqual([
    false,
    [],
    1,
    1,
  ]);
});

test('an order that is paid at its creation goes the same way; a close before the time is the only one', async () => {
  await openWith('A', { status: 'paid' });
  expect(onPaid).toHaveBeenCalledOnce();
  await run(machine.close);
  await openWith('B');
  // Had the closing timer of A outlived its dialog, it would now close B.
  await pass(2500);
  expect(machine.visible).toBe(true);
});

test('an order that has ended is changed by its payment alone', async () => {
  await openWith('A');
  await pass(6000);
  await answer('A', { status: 'expired' });
  await answer('A', PENDING);
  expect([machine.order?.status, vi.getTimerCount()]).toEqual(['expired', 0]);
  await answer('A', PAID);
  expect(machine.order?.status).toBe('paid');
});

test('the late creation of another plan never brings its code, nor releases the key of the one that waits', async () => {
  await show(true);
  await show(false);
  planId = 2;
  await show(true);
  // Two creations wait under the same path, and the older one, for plan 1, is answered. It removes
  // only its own key, so the reopening below joins the waiting creation for plan 2 instead of
  // sending another.
  await answer('', order('first plan'));
  expect([machine.order, machine.creating, vi.getTimerCount()]).toEqual([null, true, 0]);

  await show(false);
  await show(true);
  expect(asked()).toEqual(['']);
  await answer('', order('second plan'));
  expect(machine.order?.code_url).toBe('pay/second plan');
});

test('late answers about an earlier order leave the one on screen as it is', async () => {
  await openWith('A');
  await pass(2000);
  await run(machine.refresh);
  await run(() => machine.switchTo('tianque'));
  // The poll, the refresh, the cancel of A by the switch, and the creation in the new channel.
  expect(asked()).toEqual(['A', 'A', 'A/cancel', 'tianque']);
  await answer('tianque', order('B'));
  // This answers the poll and the next line fails the refresh. The payment still counts, but must
  // neither mark B as paid nor start the closing timer.
  await answer('A', PAID);
  await fail('A');
  await answer('A/cancel', { status: 'closed' });
  await pass(2500);
  expect(machine).toMatchObject({ visible: true, tip: '', refreshing: false, order: { order_no: 'B', ...PENDING } });
  expect(asked()).toEqual(['B/tianque-sync']);
});

// The steps are wrapped in functions because `machine` does not exist yet when this table is
// built.
test.each([
  { how: 'cancels', step: () => machine.cancel(), path: 'A/cancel', shown: 'paid' },
  { how: 'closes', step: () => machine.close(), path: 'A', shown: undefined },
  { how: 'switches', step: () => machine.switchTo('tianque'), path: 'A/cancel', shown: undefined },
])('whoever pays and at once $how has paid', async ({ step, path, shown }) => {
  await openWith('A');
  await run(step);
  await answer(path, PAID);
  expect([onPaid.mock.calls.length, reloadAccount.mock.calls.length, machine.order?.status]).toEqual([1, 1, shown]);
  expect(asked()).not.toContain('A/cancel');
});

test('a close cancels an order that is still open, unless the next opening is handed the same one', async () => {
  await openWith('A');
  await run(machine.close);
  await answer('A', PENDING);
  await answer('A/cancel', { status: 'closed' });

  await openWith('B');
  await run(machine.close);
  await show(true);
  // B is still open, but the cancel waits for the creation under way. That one hands back B, which
  // is on screen again, so no cancel follows.
  await answer('B', PENDING);
  await answer('', order('B', { reused: true }));
  expect([asked(), machine.order?.status]).toEqual([[], 'pending']);
});

test('nothing is sent when the page hides the dialog, nor for the aggregator, whose choice is kept', async () => {
  await openWith('A');
  // Hiding from outside only clears the machine, whereas `close` would also query the order and
  // cancel it.
  await show(false);
  expect([asked(), vi.getTimerCount()]).toEqual([[], 0]);

  await show(true);
  await fail('', '');
  expect(machine.createError).toBe('HTTP 500');
  await run(() => machine.switchTo('tianque'));
  await answer('tianque', order('B'));
  await run(machine.close);
  await show(true);
  await answer('tianque', order('B'));
  // This channel has no `cancel`, so the order is closed on screen without a request.
  await run(machine.cancel);
  expect([asked(), machine.order?.status]).toEqual([[], 'closed']);
});

test('only offered channels are used', async () => {
  const site = useSiteConfigStore();
  site.payment = { wechat: false, tianque: false };
  await show(true);
  expect([asked(), machine.creating]).toEqual([[], false]);
  await show(false);
  site.payment = { wechat: false, tianque: true };
  await show(true);
  // The machine starts on the first channel, which is not offered here, and falls back to the
  // first one that is.
  expect(asked()).toEqual(['tianque']);
});

test('the fifth failed poll in a row stops the polling alone, and a refresh takes it up', async () => {
  await openWith('A');
  for (let polls = 1; polls <= 5; polls++) {
    expect(machine.tip).toBe('');
    await pass(2000);
    await fail('A');
  }
  await pass(10_000);
  // Five polls and the pause take 20 s, and 15:00 less 20 s is 14:40: the countdown runs on while
  // polling rests.
  expect([asked(), machine.tip, machine.countdownText]).toEqual([[], '网络异常，已暂停轮询。请点击刷新状态', '14:40']);
  await run(machine.refresh);
  await answer('A', PENDING);
  await pass(2000);
  expect([asked(), machine.tip]).toEqual([['A'], '']);
});

test('a payment that is found behind the dialog is shown in it, also after its polls and a cancel', async () => {
  const account = useCloudAuthStore();
  scope.run(followOpenOrders);
  useSiteConfigStore().payment = { wechat: false, tianque: true };
  await show(true);
  await answer('tianque', order('A'));
  for (let polls = 1; polls <= 5; polls++) {
    await pass(2000);
    await fail('A/tianque-sync');
  }
  // After five failures the dialog no longer counts as polling, so the follower of open orders
  // takes over. Its answer reaches the dialog through `orderDialogs` and turns 'closed' into
  // 'paid'.
  await run(machine.cancel);
  await pass(10_000);
  expect([machine.order?.status, asked()]).toEqual(['closed', ['A/tianque-sync']]);
  await answer('A/tianque-sync', PAID);
  expect([machine.order?.status, onPaid.mock.calls.length]).toEqual(['paid', 1]);
  // Signing out ends the follower, and the wait lets its timers run out before `afterEach` counts
  // them.
  account.isLoggedIn = false;
  await pass(10_000);
});

test('a cancel that fails leaves the order open', async () => {
  await openWith('A');
  await run(machine.cancel);
  await fail('A/cancel');
  await pass(2000);
  expect([machine.order?.status, machine.tip, machine.cancelling, asked()]).toEqual([
    'pending',
    '服务繁忙',
    false,
    ['A'],
  ]);
});

test('at the end of its time the cloud is asked once; an end that is no time is none', async () => {
  await openWith('A', { expires_at: new Date(Date.now() + 1000).toISOString() });
  // The countdown ends after 1 s, before the first poll is due. It pauses the polling and sends
  // one refresh, the only request in these 5 s.
  await pass(5000);
  expect([asked(), machine.countdownText]).toEqual([['A'], '00:00']);
  await answer('A', { status: 'expired' });
  await run(machine.close);

  // A date that cannot be parsed starts no countdown, hence no refresh at its end, but polling
  // goes on as usual.
  await openWith('B', { expires_at: 'soon' });
  expect([asked(), machine.countdownText]).toEqual([[], '00:00']);
  await pass(2000);
  expect(asked()).toEqual(['B']);
});
