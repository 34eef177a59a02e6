/*
 * Drives the real account store against a simulated page and cloud. `openTestPage` records each
 * request in `page.asked` and what the back end is given in `page.pushed`; answers come from
 * `ACCOUNT` unless a test puts its own into `special`. Every test starts with a new page, a new
 * Pinia and a fake clock, and ends signed out. Many tests hold an answer back or let it fail,
 * because the order in which loads, sign-outs and answers meet is what the store has to get right.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { getCloudToken, restoreCloudToken } from '../cloud/token';
import { type CloudAnswer, json, openTestPage, type TestPage } from '../testing';
import { useCloudAuthStore } from './cloudAuth';

/**
 * The answers of a healthy cloud by path. Some disagree on purpose: the credit is 5 in the balance
 * but 7 in the quotas, and `allow_ai_video` is false in the permissions but true in the policies.
 */
const ACCOUNT: Record<string, unknown> = {
  '/auth/login': { token: 't', user: { id: 1, username: 'demo' } },
  '/auth/register': { token: 't', user: { id: 2, username: 'new' }, bonus: { granted: true, token: 50 } },
  '/auth/me': { id: 1, username: 'demo', nickname: '小演' },
  '/client/models': { models: [{ id: 1, model_id: 'm', name: 'M', type: 'embedding' }] },
  '/client/permissions': { permissions: { allow_custom_provider: true, allow_ai_video: false } },
  '/client/balance': { balances: [{ type: 'credit', amount: 5 }] },
  '/client/quotas': { balances: { credit: { total: 7 } }, policies: { allow_ai_video: true } },
  '/client/billing-rules': { billing_rules: [{ cloud_model_id: 1 }] },
  '/client/my-plans': { plans: [{ id: 1 }] },
  '/client/announcement/current': { announcement: { id: '3', title: '维护' } },
};

let page: TestPage;
/**
 * Read anew at each request, so a test can change the cloud's behaviour between two calls.
 */
let special: CloudAnswer | undefined;

/**
 * The page has to stand before the store is made, and a new Pinia keeps the state of one test from
 * reaching the next.
 */
function open() {
  special = undefined;
  page = openTestPage(async (asked) => {
    // A 404 from `special` means "not mine" and falls through to `ACCOUNT`; a test therefore
    // cannot simulate a real 404 this way.
    const own = await special?.(asked);
    return own && own.status !== 404 ? own : json(200, ACCOUNT[asked.path]);
  });
  setActivePinia(createPinia());
  return useCloudAuthStore();
}
const askedFor = (path: string) => page.asked.filter((asked) => asked.path === path).length;
/**
 * Overrides a single path; the 404 for the others lets the usual answers through.
 */
const except = (path: string, answer: () => Response | Promise<Response>): CloudAnswer => {
  return (asked) => (asked.path === path ? answer() : json(404, {}));
};

let store: ReturnType<typeof useCloudAuthStore>;
beforeEach(() => {
  // Comes before the store, so that its timers and times are taken from the fake clock.
  vi.useFakeTimers();
  store = open();
});
afterEach(() => {
  // Has to precede the return of the real clock: the store's timers belong to the fake one and are
  // cleared there.
  store.logout();
  vi.useRealTimers();
});

test('a sign-in loads the account and gives the back end its part; a sign-out takes all of it away', async () => {
  await store.login('demo', 'x');
  // The announcement may arrive after `login` has resolved, hence the polling. Its id comes as the
  // text '3' and is kept as a number.
  await expect.poll(() => store.announcement).toMatchObject({ id: 3, title: '维护', content: '' });
  expect(store.permissions).toMatchObject({ allow_custom_provider: true, allow_ai_video: false });
  // The total of the quotas counts here, not the 5 of the balance.
  expect(store.availableBalance('credit')).toBe(7);
  expect(page.pushed.permissions).toEqual([
    { allow_custom_provider: true, allow_custom_embedding: true, allow_custom_matting_provider: false },
  ]);
  expect(page.pushed.embeddingModels).toEqual([[{ id: 1, model_id: 'm', name: 'M' }]]);

  // A refresh of the balances brings policies too, so a permission can change without a full load,
  // and the back end must hear of it.
  special = except('/client/quotas', () => json(200, { policies: { allow_custom_matting_provider: true } }));
  await store.refreshBalances();
  expect(store.permissions.allow_custom_matting_provider).toBe(true);
  expect(page.pushed.permissions?.at(-1)).toMatchObject({ allow_custom_matting_provider: true });

  store.logout();
  expect(store).toMatchObject({ user: null, models: [], plans: [], billingRules: [], isLoggedIn: false });
  expect(page.pushed.models?.at(-1)).toEqual([]);
  // Signing out pushes the defaults rather than nothing; custom embedding is allowed by default,
  // the other two are not.
  expect(page.pushed.permissions?.at(-1)).toEqual({
    allow_custom_matting_provider: false,
    allow_custom_provider: false,
    allow_custom_embedding: true,
  });
  // A timer left over would go on asking for balances after the sign-out.
  expect(vi.getTimerCount()).toBe(0);
});

// `heard` separates "no plans" from "no answer about plans". One failing request leaves its own
// flag false and does not hold back the other three.
test('an account that the cloud has not told is not taken for an empty one', async () => {
  special = () => json(503, {});
  await store.fetchCloudData();
  expect(store.heard).toEqual({ models: false, balances: false, plans: false, billingRules: false });
  special = except('/client/my-plans', () => json(503, {}));
  await store.fetchCloudData();
  expect(store.heard).toMatchObject({ models: true, balances: true, plans: false, billingRules: true });
  special = undefined;
  await store.fetchCloudData();
  expect([store.heard.plans, store.plans.length]).toEqual([true, 1]);
});

test('a load that fails leaves what earlier ones have brought, or bring later', async () => {
  await store.login('demo', 'x');
  await expect.poll(() => store.plans).toHaveLength(1);
  special = except('/client/my-plans', () => json(503, {}));
  await store.fetchCloudData();
  expect([store.heard.plans, store.plans.length]).toEqual([true, 1]);

  const plans = (...ids: number[]) => json(200, { plans: ids.map((id) => ({ id })) });
  // Starts a load whose plans stay unanswered, and returns a function that answers them and waits
  // for that load to end. Waiting for the count makes sure the request is out before the caller
  // replaces `special`.
  async function loadSlowly() {
    let answer = (_: Response) => {};
    const before = askedFor('/client/my-plans');
    special = except('/client/my-plans', () => new Promise((resolve) => (answer = resolve)));
    const load = store.fetchCloudData();
    await expect.poll(() => askedFor('/client/my-plans')).toBe(before + 1);
    return (...ids: number[]) => {
      answer(plans(...ids));
      return load;
    };
  }
  // The later load fails, so the answer of the earlier one is still the newest there is, and its
  // two plans are taken.
  const answerPaid = await loadSlowly();
  special = () => json(503, {});
  await store.fetchCloudData();
  await answerPaid(1, 2);
  expect(store.plans).toHaveLength(2);

  // Here the later load succeeds with three plans, so the two that arrive afterwards are out of
  // date and are dropped.
  const answerOld = await loadSlowly();
  special = except('/client/my-plans', () => plans(1, 2, 3));
  await store.fetchCloudData();
  await answerOld(1, 2);
  expect(store.plans).toHaveLength(3);
});

test('a renewal on request keeps the new token, and signs out only when the login is refused', async () => {
  await store.login('demo', 'x');
  special = except('/auth/refresh', () => json(200, { token: 'new' }));
  await store.refreshToken();
  // A 502 says nothing about the login, so the token stays; the 401 below refuses it and ends the
  // session.
  special = except('/auth/refresh', () => json(502, {}));
  await expect(store.refreshToken()).rejects.toThrow('HTTP 502');
  expect(getCloudToken()).toBe('new');

  special = except('/auth/refresh', () => json(401, { error: 'Token expired' }));
  await expect(store.refreshToken()).rejects.toThrow('Token expired');
  expect([store.isLoggedIn, askedFor('/auth/refresh')]).toEqual([false, 3]);
});

test('an answer without a login is no sign-in', async () => {
  special = except('/auth/login', () => json(200, {}));
  await expect(store.login('demo', 'x')).rejects.toThrow('无效的响应');
  expect(store.isLoggedIn).toBe(false);
});

test('a slow announcement keeps neither the sign-in nor the models waiting', async () => {
  // This promise stays pending, so `login` would hang here if it waited for the announcement.
  special = except('/client/announcement/current', () => new Promise(() => {}));
  await store.login('demo', 'x');
  expect(page.pushed.models?.at(-1)).toHaveLength(1);
});

test('an answer that belongs to an earlier login changes nothing', async () => {
  let answerLate = (_: Response) => {};
  special = except('/client/models', () => new Promise((resolve) => (answerLate = resolve)));
  const signedIn = store.login('demo', 'x');
  await expect.poll(() => askedFor('/client/models')).toBe(1);
  store.logout();
  answerLate(json(200, ACCOUNT['/client/models']));
  await signedIn;
  expect(store.models).toEqual([]);
  // The single push is the empty list of the sign-out; the late models reach neither the store nor
  // the back end.
  expect(page.pushed.models).toEqual([[]]);
});

test('calls after paid work share one refresh at the end of the 5 s; a forced one goes at once', async () => {
  await store.login('demo', 'x');
  for (let call = 0; call < 5; call++) store.refreshBalancesThrottled();
  // The one request is that of the sign-in. The five calls fall within 5 s of it and share one
  // timer, which brings the count to 2; the forced call then ignores the limit.
  expect(askedFor('/client/balance')).toBe(1);
  await vi.advanceTimersByTimeAsync(5000);
  expect(askedFor('/client/balance')).toBe(2);
  await store.refreshBalancesThrottled(true);
  expect(askedFor('/client/balance')).toBe(3);
});

// Counted from the sign-in, the focus at 10 s finds balances too fresh, and the one at 40 s finds
// them older than 30 s. The minute tick at 60 s meets a hidden page and is skipped; the tick at
// 120 s asks again.
test('balances are asked for when the window comes back after a while, and every minute while it is seen', async () => {
  await store.login('demo', 'x');
  await vi.advanceTimersByTimeAsync(10_000);
  page.window.dispatchEvent(new Event('focus'));
  expect(askedFor('/client/balance')).toBe(1);
  await vi.advanceTimersByTimeAsync(30_000);
  page.window.dispatchEvent(new Event('focus'));
  expect(askedFor('/client/balance')).toBe(2);
  page.document.hidden = true;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askedFor('/client/balance')).toBe(2);
  page.document.hidden = false;
  await vi.advanceTimersByTimeAsync(60_000);
  expect(askedFor('/client/balance')).toBe(3);
});

test('without a connection the account of the last run stays shown, and its data come with the connection', async () => {
  page.secrets.set('cloud_token', 'kept');
  page.stored.set('cloud_user', '{"id":1,"username":"demo"}');
  // A rejected fetch, unlike a status such as 401, means that the cloud was not reached, so it
  // must not end the login.
  special = () => Promise.reject(new TypeError('Failed to fetch'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  // Brings the kept token back into memory before `init` looks for a login.
  await restoreCloudToken();
  store.init();
  await expect.poll(() => askedFor('/auth/me')).toBe(1);
  expect(store).toMatchObject({ isLoggedIn: true, user: { username: 'demo' } });
  expect(getCloudToken()).toBe('kept');

  special = undefined;
  // Nobody asks again here: the store itself repeats the request within these 10 s.
  await vi.advanceTimersByTimeAsync(10_000);
  await expect.poll(() => store.models).toHaveLength(1);
  expect(store.user).toMatchObject({ nickname: '小演' });
  expect(askedFor('/auth/me')).toBe(2);
});

test('the back end hears whose login it holds, and never takes it for that of an account before', async () => {
  page.stored.set('cloud_user', '{"id":9,"username":"before"}');
  await store.login('demo', 'x');
  await store.fetchMe();
  // The first push names no account, rather than the 9 left in storage by the login before; the
  // second carries the 1 that the cloud has told.
  expect(page.pushed).toMatchObject({ token: ['t', 't'], account: [undefined, 1] });
});

test('the gift of a registration waits for its notice', async () => {
  await store.register({ username: 'new', password: 'x' });
  expect(store.consumeBonus()).toMatchObject({ token: 50 });
  // Taking the gift clears it, so its notice cannot appear twice.
  expect(store.consumeBonus()).toBeNull();
});
