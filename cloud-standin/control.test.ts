import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { startTestCloud, type TestCloud } from './testing';

let cloud: TestCloud;
let token: string;
beforeEach(async () => {
  cloud = await startTestCloud();
  token = await cloud.signIn();
});
afterEach(() => cloud.stop());

const MODELS = '/api/client/models';

test('the newest rule answers, as often as it says, and the rest goes its usual way', async () => {
  // Each call sends one request and so uses up one turn of a matching rule.
  const status = async () => (await cloud.ask(MODELS, { token })).status;
  await cloud.control('POST /rules', { match: { path: '/api/client/*' }, then: { status: 503 } });
  // This newer rule lets the first request by, which falls to the older rule and gets 503. It
  // answers the second by passing it on, hence 200, and is then used up, so the third gets 503
  // again.
  await cloud.control('POST /rules', {
    match: { path: MODELS, method: 'GET' },
    skip: 1,
    times: 1,
    then: { pass: true },
  });
  // The calls are awaited one after another; sent together, their order and so the result would be
  // open.
  expect([await status(), await status(), await status()]).toEqual([503, 200, 503]);
  await cloud.control('DELETE /rules');
  expect(await status()).toBe(200);
});

test('a rule plays error pages, cut connections and late answers', async () => {
  // With times set to 1, each rule is spent by the request that follows it and can't disturb the
  // next step.
  const play = (then: object) => cloud.control('POST /rules', { match: { path: MODELS }, times: 1, then });
  await play({ status: 502, text: '<html>Bad Gateway</html>' });
  const page = await cloud.fetch(MODELS, { token });
  expect([page.status, page.headers.get('content-type'), await page.text()]).toEqual([
    502,
    'text/html; charset=utf-8',
    '<html>Bad Gateway</html>',
  ]);
  // Without this header a browser would hide the played error page from the application.
  expect(page.headers.get('access-control-allow-origin')).toBe('*');

  await play({ close_after: 0 });
  await expect(cloud.fetch(MODELS, { token })).rejects.toThrow();
  // The cut may show in fetch or only while the body is read, so the expectation covers both.
  await play({ pass: true, close_after: { bytes: 10 } });
  await expect(cloud.fetch(MODELS, { token }).then((response) => response.text())).rejects.toThrow();

  await play({ pass: true, delay_ms: 100 });
  const asked = performance.now();
  expect((await cloud.ask(MODELS, { token })).status).toBe(200);
  // Slightly less than the delay of 100, to leave room for the rounding of timers.
  expect(performance.now() - asked).toBeGreaterThan(95);

  await cloud.hold({ path: MODELS });
  const countAsked = async () => (await cloud.control(`GET /requests?path=${MODELS}`)).requests.length;
  // The steps above have already asked for this path, so the count is compared with the one
  // before.
  const before = await countAsked();
  // Not awaited here: the answer is held back until the rules are deleted. Awaiting it now would
  // hang the test.
  const held = cloud.ask(MODELS, { token });
  // Proves that the request has arrived while it is still unanswered. Deleting the rules earlier
  // could let it through without ever being held.
  await expect.poll(countAsked).toBe(before + 1);
  await cloud.control('DELETE /rules');
  expect((await held).status).toBe(200);
});

test('broken requests are refused in words, and a forgotten route shows on the console', async () => {
  const printed = vi.spyOn(console, 'error').mockImplementation(() => {});
  // Restores the console even when an expectation fails on the way.
  onTestFinished(() => printed.mockRestore());
  // Plain fetch, so that the cut-off JSON is sent exactly as written.
  const broken = await fetch(`${cloud.url}/api/auth/login`, { method: 'POST', body: '{"username":' });
  expect([broken.status, await broken.json()]).toEqual([400, { error: '请求内容不是有效的 JSON' }]);
  expect(await cloud.ask('/api/client/forgotten?secret=1', { token })).toMatchObject({ status: 404 });
  // Exactly one line, without the query, so that values in addresses don't land on the console. It
  // also shows that the broken JSON above printed nothing.
  expect(printed.mock.calls).toEqual([['Nothing answers GET /api/client/forgotten']]);

  await cloud.control('PATCH /data', { site_config: null }); // makes the stand-in itself fail
  const failed = await cloud.ask('/api/auth/register', { body: {} });
  expect(failed).toEqual({ status: 500, body: { error: '服务器内部错误' } });
  // One failed request must not take the server down with it.
  expect((await cloud.ask('/api/client/balance', { token })).status).toBe(200);
});

test('the request log shows what was sent', async () => {
  const { requests: before } = await cloud.control('GET /requests');
  const form = new FormData();
  form.append('title', '标题');
  form.append('image', new File(['abc'], 'a.png', { type: 'image/png' }));
  await cloud.ask('/api/auth/password', { token, body: form });
  await cloud.ask('/api/client/balance?page=2', { token });
  // The sign-in before each test is already in the log, so there is always a last entry to count
  // from.
  const since = before.at(-1).n;
  const { requests } = await cloud.control(`GET /requests?since=${since}`);
  // Two entries and no more: the control requests themselves aren't logged. A refused request is,
  // and its file appears as name, type and size, with 3 bytes for "abc".
  expect(requests).toMatchObject([
    {
      n: since + 1,
      method: 'POST',
      status: 400,
      body: [
        { name: 'title', value: '标题' },
        { name: 'image', file: 'a.png', type: 'image/png', size: 3 },
      ],
    },
    { path: '/api/client/balance', query: { page: '2' }, headers: { authorization: `Bearer ${token}` }, status: 200 },
  ]);
  // The sign-in and the password request.
  expect((await cloud.control('GET /requests?path=/api/auth/*')).requests).toHaveLength(2);
});

test('changes of account and data show at once and end with a reset', async () => {
  const soon = new Date(Date.now() + 2 * 24 * 3600 * 1000).toISOString();
  // Setting the plan's tokens to 0 shows up as consumption further down: 800 granted, 800
  // consumed, 0 remaining.
  await cloud.control('PATCH /account', {
    wallet: { token: 3 },
    plan: { token: 0 },
    rights: { allow_ai_video: false },
    plans: [{ expires_at: soon }],
  });
  // The site configuration is merged, so the currency survives. The list of models is replaced as
  // a whole, and the missing fields of its entry are filled in, such as the type "chat".
  await cloud.control('PATCH /data', { site_config: { register: { enabled: false } }, models: [{ name: '新模型' }] });
  await cloud.control('PATCH /data', { menu: { '/chat': { visible: false } } });
  // The menu is replaced and not merged, so the entry for /chat from the step before is gone.
  await cloud.control('PATCH /data', { menu: { '/gallery': { title: '图库' } } });
  const quotas = async () => (await cloud.ask('/api/client/quotas', { token })).body;
  expect(await quotas()).toMatchObject({
    balances: { token: { wallet: 3, plan: 0, total: 3 } },
    policies: { allow_ai_video: false },
  });
  expect((await cloud.ask('/api/client/my-plans', { token })).body.plans).toMatchObject([
    { plan_name: '专业版', expires_at: soon, quota_summary: { token: { granted: 800, consumed: 800, remaining: 0 } } },
  ]);
  expect((await cloud.ask('/api/public/site-config')).body).toMatchObject({
    register: { enabled: false },
    currency: { token: '金币' },
  });
  expect((await cloud.ask(MODELS, { token })).body.models).toMatchObject([{ name: '新模型', type: 'chat' }]);
  expect((await cloud.ask('/api/client/desktop-menu', { token })).body).toEqual({
    overrides: { '/gallery': { title: '图库' } },
  });
  await cloud.control('POST /reset', {});
  // The token from before the reset still works, and the total is again 880.5 + 400 = 1280.5.
  expect((await quotas()).balances.token).toEqual({ wallet: 880.5, plan: 400, total: 1280.5 });
});

test.each([
  { why: 'an unknown field', request: 'POST /tokens', body: { expired: true }, text: 'Unknown field "expired"' },
  {
    why: 'a wrong value',
    request: 'POST /reset',
    body: { seed: 'full' },
    text: '"seed" in the request can\'t be "full"',
  },
  {
    why: 'a rule without a path',
    request: 'POST /rules',
    body: { match: {}, then: {} },
    text: '"path" in match is missing',
  },
  {
    why: 'a path that nothing asks for',
    request: 'POST /rules',
    body: { match: { path: '/client/models' }, then: { status: 503 } },
    text: 'No request goes to "/client/models"',
  },
  { why: 'an unknown task', request: 'POST /tasks/t1', body: { status: 'failed' }, text: 'There is no task "t1"' },
  { why: 'an unknown right', request: 'PATCH /account', body: { rights: { all: true } }, text: 'Unknown field "all"' },
  { why: 'unknown data', request: 'PATCH /data', body: { model: [] }, text: 'There is no data "model"' },
])('refuses $why', async ({ request, body, text }) => {
  // cloud.control rejects when the request is refused, and the text only has to occur somewhere in
  // the message.
  await expect(cloud.control(request, body)).rejects.toThrow(text);
});

test('no web page can control it', async () => {
  const reset = (headers: Record<string, string>) =>
    cloud.fetch('/_control/reset', { method: 'POST', body: {}, headers });
  // A web page may send plain text to another origin without asking first, so the type itself has
  // to be refused, and the answer carries no header that would let the page read it.
  const asText = await reset({ 'Content-Type': 'text/plain' });
  expect([asText.status, asText.headers.get('access-control-allow-origin')]).toEqual([415, null]);
  // For JSON a browser asks first with OPTIONS. As that fails, the real request is never sent.
  const preflight = await cloud.fetch('/_control/reset', { method: 'OPTIONS' });
  expect([preflight.ok, preflight.headers.get('access-control-allow-headers')]).toEqual([false, null]);
});
