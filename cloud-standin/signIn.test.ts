import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from './testing';

let cloud: TestCloud;
beforeEach(async () => {
  cloud = await startTestCloud();
});
afterEach(() => cloud.stop());

test('a registered user gets the bonus once for each device and can sign in', async () => {
  const register = (username: string) =>
    cloud.ask('/api/auth/register', {
      body: { username, password: 'secret1' },
      headers: { 'X-Device-Id': 'device-1' },
    });
  const first = await register('新用户_001');
  expect(first.body).toMatchObject({
    user: { nickname: '新用户_001' },
    bonus: { granted: true, token: 50, credit: 20 },
  });
  const token = await cloud.signIn('新用户_001', 'secret1');
  expect((await cloud.ask('/api/client/balance', { token })).body.balances).toEqual([
    { type: 'token', amount: 50 },
    { type: 'credit', amount: 20 },
  ]);
  expect((await register('新用户_002')).body.bonus).toEqual({ granted: false, reason: 'device_already_granted' });
});

test.each([
  { why: 'a taken name', body: { username: 'demo_user' }, text: 'The username has already been taken' },
  { why: 'a taken nickname', body: { nickname: '小演' }, text: 'The nickname has already been taken' },
  { why: 'a short name', body: { username: 'abc' }, text: '用户名长度须为 6 到 16 个字符' },
  { why: 'a blank in the name', body: { username: 'new user' }, text: '用户名只能包含字母、数字、下划线和汉字' },
  { why: 'a short password', body: { password: '12345' }, text: '密码至少需要 6 个字符' },
  { why: 'a missing password', body: { password: null }, text: '缺少 password' },
])('refuses a registration with $why', async ({ body, text }) => {
  const answer = await cloud.ask('/api/auth/register', {
    body: { username: 'new_user', password: 'secret1', ...body },
  });
  expect(answer).toEqual({ status: 422, body: { error: text, details: { [Object.keys(body)[0] as string]: [text] } } });
});

test('changes a password only with the old one, and keeps the token', async () => {
  const token = await cloud.signIn();
  const change = (old_password: string) =>
    cloud.ask('/api/auth/password', { token, body: { old_password, new_password: 'changed1' } });
  expect(await change('wrong')).toMatchObject({ status: 422, body: { error: '原密码不正确' } });
  expect(await change('demo1234')).toEqual({ status: 200, body: { ok: true } });
  expect((await cloud.ask('/api/auth/me', { token })).status).toBe(200);
  expect(await cloud.ask('/api/auth/login', { body: { username: 'demo_user', password: 'demo1234' } })).toEqual({
    status: 401,
    body: { error: 'Invalid credentials' },
  });
});

test('an expired token is exchanged as often as asked, an unknown one never', async () => {
  const old = await cloud.signIn();
  const me = (token?: string) => cloud.ask('/api/auth/me', { token });
  const refresh = () => cloud.ask('/api/auth/refresh', { method: 'POST', token: old });
  expect(await me()).toEqual({ status: 401, body: { error: 'Token not provided' } });

  await cloud.control('POST /tokens', { expire: true });
  expect(await me(old)).toEqual({ status: 401, body: { error: 'Token expired' } });
  const [one, two] = [(await refresh()).body.token, (await refresh()).body.token];
  expect([(await me(one)).status, (await me(two)).status]).toEqual([200, 200]);

  await cloud.control('POST /tokens', { refresh: 502 });
  expect((await refresh()).status).toBe(502);
  await cloud.control('POST /tokens', { refresh: 'ok', invalid: true });
  expect(await me(one)).toEqual({ status: 401, body: { error: 'Token invalid' } });
  expect(await refresh()).toEqual({ status: 401, body: { error: 'Token invalid' } });

  await cloud.control('POST /reset', {});
  expect((await me(old)).status).toBe(200);
  const basic = await cloud.signIn('basic_user', 'basic1234');
  await cloud.control('POST /reset', { seed: 'empty' });
  expect(await me(basic)).toEqual({ status: 401, body: { error: 'User not found' } });
});

test('a disabled account is signed out at its next refresh', async () => {
  const token = await cloud.signIn();
  await cloud.control('PATCH /account', { disabled: true });
  expect((await cloud.ask('/api/auth/me', { token })).body).toEqual({ error: 'Token expired' });
  const refused = { status: 403, body: { error: 'Account disabled' } };
  expect(await cloud.ask('/api/auth/refresh', { method: 'POST', token })).toEqual(refused);
  const body = { username: 'demo_user', password: 'demo1234' };
  expect(await cloud.ask('/api/auth/login', { body })).toEqual(refused);
});
