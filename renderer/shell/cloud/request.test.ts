import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { type Asked, type CloudAnswer, json, openTestPage, type TestPage } from '../testing';
import { request } from './request';
import { clearCloudAuth, getCloudToken, startCloudLogin } from './token';

const REFRESH = '/auth/refresh';
const bearer = ({ headers }: Asked) => headers.get('Authorization')?.replace('Bearer ', '');

let page: TestPage;
let ended: string[];

/**
 * Calling it again within a test replaces `page` and `ended` and counts as a new sign-in, so
 * `currentLogin` moves on.
 */
function open(answer: CloudAnswer, config?: Parameters<typeof openTestPage>[1]) {
  page = openTestPage(answer, config);
  ended = [];
  page.window.addEventListener('cloud-auth-expired', (event) => ended.push((event as CustomEvent).detail.reason));
  startCloudLogin('old');
}
const paths = () => page.asked.map((asked) => `${asked.path} ${bearer(asked)}`);

beforeEach(() => open(() => json(200, {})));
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

/** Accepts the token "new" alone; a refresh is answered as given. */
const expiring =
  (refresh: () => Response | Promise<Response>, error = 'Token expired'): CloudAnswer =>
  (asked) => {
    // Answered whatever token it carries, so the refresh result depends on the test alone.
    if (asked.path === REFRESH) return refresh();
    return bearer(asked) === 'new' ? json(200, { ok: true }) : json(401, { error });
  };

test('headers name the login, the reseller and, where asked, the device', async () => {
  open(() => json(200, {}), { oemProjectKey: ' key ' });
  await request('POST', '/auth/login', { username: 'a' }, { withDeviceId: true });
  await request('POST', '/upload', new FormData());
  const [login, upload] = page.asked.map(({ headers }) => Object.fromEntries(headers));
  expect(login).toEqual({
    authorization: 'Bearer old',
    'content-type': 'application/json',
    'x-device-id': 'device',
    'x-oem-project-key': 'key',
  });
  // No content type for a form: `fetch` has to set it itself, with the multipart boundary.
  expect(upload).toEqual({ authorization: 'Bearer old', 'x-oem-project-key': 'key' });
});

test.each([
  { why: 'no connection', answer: () => Promise.reject(new TypeError('Failed to fetch')), message: /^网络请求失败/ },
  {
    why: 'a cloud that is away',
    // A body that is no JSON leaves `data` undefined, so the text comes from the status: 502 is
    // translated, while 413 below keeps its number.
    answer: () => new Response('<html>', { status: 502 }),
    message: '服务器错误，请稍后重试',
  },
  { why: 'an error page', answer: () => new Response('<html>', { status: 413 }), message: '服务器错误 (413)' },
  { why: 'an empty success', answer: () => new Response('', { status: 200 }), message: '服务器返回了无效的响应' },
  { why: 'a refusal', answer: () => json(422, { error: '余额不足' }), message: '余额不足' },
  { why: 'a refusal without a word', answer: () => json(500, {}), message: 'HTTP 500' },
])('$why fails with a text to show and keeps the login', async ({ answer, message }) => {
  open(answer);
  await expect(request('GET', '/client/models')).rejects.toThrow(message);
  expect(getCloudToken()).toBe('old');
  expect(ended).toEqual([]);
});

test('what is never answered fails in time, a renewal too, and the login stays', async () => {
  const limits: { ms: number; end(): void }[] = [];
  vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => {
    const timer = new AbortController();
    // `exchange` recognises lateness by the name `TimeoutError`; an abort without this reason
    // would give another message.
    limits.push({ ms, end: () => timer.abort(new DOMException('', 'TimeoutError')) });
    return timer.signal;
  });
  const silence = () => new Promise<Response>(() => {});
  open(silence);
  const sent = [request('GET', '/a'), request('POST', '/upload', new FormData())];
  open(expiring(silence));
  sent.push(request('GET', '/b'));
  // The fourth limit belongs to the renewal, which starts only after the 401 to `/b` has been
  // read, hence the polling.
  await expect.poll(() => limits.map(({ ms }) => ms)).toEqual([60_000, 300_000, 60_000, 60_000]);
  for (const { end } of limits) end();
  const late = { reason: { message: expect.stringContaining('请求超时') } };
  expect(await Promise.allSettled(sent)).toMatchObject([late, late, late]);
  expect([getCloudToken(), ended]).toEqual(['old', []]);
});

describe('an expired token', () => {
  // Calls that meet the 401 during the renewal share its promise; one that meets it later finds
  // "new" already held and repeats with that.
  test('is renewed once for all who ask, and each call is repeated', async () => {
    open(expiring(() => json(200, { token: 'new' })));
    const answers = await Promise.all(['/a', '/b', '/c'].map((path) => request('GET', path)));
    expect(answers).toEqual([{ ok: true }, { ok: true }, { ok: true }]);
    expect(paths().filter((path) => path.startsWith(REFRESH))).toEqual([`${REFRESH} old`]);
    expect(page.pushed.token).toEqual(['old', 'new']);
    expect(page.secrets.get('cloud_token')).toBe('new');
  });

  // Three ways to the same end: the refresh answers 401 and yields no token, the repeat with
  // "newer" meets a second 401, or "Token invalid" is not refreshable and no renewal is tried.
  test.each([
    { why: 'the renewal is refused', refresh: () => json(401, {}), error: 'Token expired' },
    { why: 'the new token is refused too', refresh: () => json(200, { token: 'newer' }), error: 'Token expired' },
    { why: 'the token is unknown', refresh: () => json(200, { token: 'new' }), error: 'Token invalid' },
  ])('ends the login when $why', async ({ refresh, error }) => {
    open(expiring(refresh, error));
    await expect(request('GET', '/a')).rejects.toThrow('AUTH_EXPIRED');
    expect(ended).toEqual([error]);
    expect(page.pushed.token?.at(-1)).toBeNull();
    // The secret is removed without being awaited, so it may outlast the rejected request for a
    // moment.
    await expect.poll(() => page.secrets.has('cloud_token')).toBe(false);
  });

  test('costs only the call when the renewal fails for another reason', async () => {
    open(expiring(() => json(502, {})));
    await expect(request('GET', '/a')).rejects.toThrow('服务暂时不可用');
    expect(getCloudToken()).toBe('old');
    expect(ended).toEqual([]);
  });

  test.each([
    { why: 'a sign-out', change: () => clearCloudAuth(), token: null },
    { why: 'another sign-in', change: () => startCloudLogin('other'), token: 'other' },
  ])('of an earlier login changes nothing after $why', async ({ change, token }) => {
    for (const refresh of [() => json(200, { token: 'new' }), () => json(401, {})]) {
      open(
        expiring(() => {
          // The login changes while the refresh is under way, after "old" was sent and before the
          // answer is read.
          change();
          return refresh();
        }),
      );
      await expect(request('POST', '/order')).rejects.toThrow('AUTH_EXPIRED');
      expect(getCloudToken()).toBe(token);
      expect(ended).toEqual([]);
      // `/order` is not repeated, even though "other" is held by then: otherwise the earlier
      // login's order would go out under the new one.
      expect(paths()).toEqual(['/order old', `${REFRESH} old`]);
    }
  });
});

// The sign-in path is exempt from renewal and logout; elsewhere a 401 with this reason would clear
// "old".
test('a refused sign-in says why and leaves a held login alone', async () => {
  open(() => json(401, { error: 'Invalid credentials' }));
  await expect(request('POST', '/auth/login', {})).rejects.toThrow('Invalid credentials');
  expect(getCloudToken()).toBe('old');
});
