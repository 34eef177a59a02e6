/*
 * Follows a login through the application: signing in, restarting, renewing and losing tokens,
 * registering, and what the pages show meanwhile. Most steps change the test cloud or the stored
 * secrets, then reload and check what the page makes of it. Application, user data and cloud are
 * shared, so the remembered names, the tokens and the cloud's settings pass from one test to the
 * next, and the order of the tests matters.
 */
import { readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import { type Application, newUserData, startApplication } from '../application';

const userData = newUserData();
let cloud: TestCloud;
let application: Application;
let page: Page;

/**
 * Also used for the restart. It takes the same user data and cloud again, so the new application
 * finds what the last one stored.
 */
async function start() {
  application = startApplication({ userData, env: { TRELLISK_CLOUD: cloud.url } });
  page = await application.page();
}
beforeAll(async () => {
  cloud = await startTestCloud();
  await start();
});
afterAll(async () => {
  await application.stop();
  await cloud.stop();
  // Removes the parent folder, because the browser's own data lies beside userData in a folder
  // ending in -desktop. The application has to be stopped before its files go.
  rmSync(join(userData, '..'), { recursive: true, force: true });
});

const address = () => page.evaluate(() => location.hash);
const field = (label: string) => page.getByLabel(label, { exact: true });
/**
 * The whole of localStorage as one text, to check that neither a password nor a token was left
 * there.
 */
const stored = () => page.evaluate(() => JSON.stringify(localStorage));

test('the pages follow the system’s scheme until one is chosen', async () => {
  const isDark = () => page.evaluate(() => document.documentElement.classList.contains('dark'));
  await page.emulateMedia({ colorScheme: 'dark' });
  await expect.poll(isDark).toBe(true);
  // The system is still set to dark, so a light page after the reload shows that the stored choice
  // wins.
  await page.evaluate(() => localStorage.setItem('theme', 'light'));
  await page.reload();
  expect(await isDark()).toBe(false);
  await page.emulateMedia({ colorScheme: null });
});

test('a refused sign-in keeps what was typed, an accepted one leads to the chat and outlives a restart', async () => {
  await field('用户名').fill('demo_user');
  await field('密码').fill('wrong');
  await field('密码').press('Enter');
  await page.getByRole('alert').getByText('用户名或密码错误').waitFor();
  expect(await field('用户名').inputValue()).toBe('demo_user');

  await page.getByLabel('记住账号').check();
  await page.getByLabel('记住密码').check();
  await field('密码').fill('demo1234');
  await field('密码').press('Enter');
  await page.getByRole('heading', { name: '对话', level: 1 }).waitFor();
  expect(await address()).toBe('#/chat');
  await page.getByRole('link', { name: '小演' }).waitFor();
  // Polled because the password may reach the secret store after the chat has already opened.
  await expect.poll(() => page.evaluate(() => desktop.secrets.get('login_saved_password'))).toBe('demo1234');

  await application.stop();
  const preferences = join(`${userData}-desktop`, 'browser/Default/Preferences');
  const tellsNobody = '"password_manager_leak_detection":false';
  // Edited while the application is stopped, since a running browser could write its preferences
  // over the change. The next start has to put the setting back.
  writeFileSync(preferences, readFileSync(preferences, 'utf8').replace(`,${tellsNobody}`, '')); // as earlier versions
  await start();
  await page.getByRole('heading', { name: '对话', level: 1 }).waitFor();
  expect(await stored()).not.toMatch(/demo1234|token"/);
  expect(readFileSync(preferences, 'utf8')).toContain(tellsNobody);
});

test('a start shows the frame before its scripts have run, but never in place of the login page', async () => {
  const frame = page.getByRole('navigation', { name: '账号与设置' });
  // Waiting for the load event begins before the navigation, so a fast load is not missed.
  // Assigning the root address also drops the current hash.
  const loadAnew = () => Promise.all([page.waitForEvent('load'), page.evaluate(() => location.assign('/'))]);
  // With the scripts blocked, whatever appears must come from the document and what runs without
  // those files.
  await page.route('**/assets/*.js', (route) => route.abort());
  await loadAnew();
  expect(await frame.innerText()).toContain('设置');

  const token = await page.evaluate(() => desktop.secrets.get('cloud_token'));
  await page.evaluate(() => desktop.secrets.remove('cloud_token'));
  // Without a token the application's element must stay empty, or the frame would flash up before
  // the login page.
  await loadAnew();
  expect(await page.innerText('#app')).toBe('');

  await page.evaluate((token) => desktop.secrets.set('cloud_token', token ?? ''), token);
  await page.unrouteAll();
  await loadAnew();
  await expect.poll(address).toBe('#/chat');
  await frame.waitFor();
});

test('the menu follows the rights of the account, and marks the page that is open', async () => {
  await page.getByRole('button', { name: '扩展能力' }).click();
  await page.getByRole('link', { name: 'MCP服务' }).click();
  await page.getByRole('heading', { name: 'MCP技能', level: 1 }).waitFor();
  expect(await page.locator('nav [aria-current]').allTextContents()).toEqual(['MCP服务']);
  const models = page.getByRole('link', { name: '模型服务' });
  // The link has to be present first, so that its disappearance can be put down to the changed
  // rights.
  await models.waitFor();
  const off = {
    allow_custom_provider: false,
    allow_custom_video_provider: false,
    allow_custom_matting_provider: false,
  };
  await cloud.control('PATCH /account', { rights: off });
  await page.reload();
  await models.waitFor({ state: 'detached' });
});

test('an expired token is renewed unnoticed; a refused one leads to the login page with the remembered names', async () => {
  const token = () => page.evaluate(() => api.cloud.getToken());
  const expired = await token();
  await cloud.control('POST /tokens', { expire: true });
  await page.reload();
  // Waits while the token is missing or still the expired one, as the renewal goes on after the
  // reload.
  await expect.poll(async () => [null, expired].includes(await token())).toBe(false);
  await page.getByRole('link', { name: '小演' }).waitFor();

  await cloud.hold({ path: '/api/*' }); // only the next page hears of the refusal
  await cloud.control('POST /tokens', { expire: true, refresh: 'refuse' });
  await page.reload();
  // Lets the held requests go on, now that the new page is there to receive the refusal.
  await cloud.control('DELETE /rules');
  await page.getByRole('button', { name: '登录' }).waitFor();
  expect(await address()).toBe('#/login?reason=expired');
  expect(await token()).toBeNull();
  expect(await field('用户名').inputValue()).toBe('demo_user');
  await expect.poll(() => field('密码').inputValue()).toBe('demo1234');
});

test('a registration asks for the agreements and signs in', async () => {
  // The refusal set by the test before is still in force, and without lifting it the new account's
  // login could not be renewed.
  await cloud.control('POST /tokens', { refresh: 'ok' });
  await page.getByRole('button', { name: '没有账号？去注册' }).click();
  // The password field is not filled here, as it still has the remembered demo1234 from the test
  // before.
  await field('用户名').fill('林小满的茶器店');
  await field('确认密码').fill('demo1234');
  await page.getByRole('button', { name: '注册' }).click();
  await page.getByRole('alert').getByText('请勾选并阅读').waitFor();

  await page.getByRole('button', { name: '《用户协议》' }).click();
  await page.getByRole('dialog').getByText('演示协议').waitFor();
  await page.keyboard.press('Escape');
  await page.getByRole('checkbox').check();
  await page.getByRole('button', { name: '注册' }).click();
  await page.getByRole('link', { name: '林小满的茶器店' }).waitFor();
});

test('an agreement keeps its colours and loads nothing by being shown', async () => {
  // Each style reaches for an address by a different way: a plain url, a prefixed image set, an
  // escaped letter, a custom property and the fallback of var. In CSS, \75 is the letter u, so
  // \75rl reads as url.
  const addresses = [
    'background:url(//a.cn/1)',
    'background-image:-webkit-image-set("//a.cn/2" 1x)',
    'background:\\75rl(//a.cn/3)',
    '--x:\\75rl(//a.cn/4);background:var(--x)',
    'background:var(--y,url(//a.cn/5))',
  ];
  const content = addresses.map((style) => `<p style='color:red;${style}'>字</p>`).join('');
  const agreements = { privacy: { title: '隐私政策', content } };
  await cloud.control('PATCH /data', { site_config: { agreements } });
  await page.evaluate(() => desktop.secrets.remove('cloud_token'));
  await page.reload();
  await page.getByRole('button', { name: '没有账号？去注册' }).click();
  await page.getByRole('button', { name: '《隐私政策》' }).click();
  const lines = page.getByRole('dialog').getByText('字', { exact: true });
  await expect.poll(() => lines.count()).toBe(addresses.length);
  const looks = lines.evaluateAll((all) =>
    all.map((line) => [line.style.color, getComputedStyle(line).backgroundImage]),
  );
  // The inline red must survive while the computed background is none, so a filter that dropped
  // whole style attributes would fail as well.
  expect(await looks).toEqual(addresses.map(() => ['red', 'none']));
});

test('the pages follow the back end when it renews the login, and when it loses it', async () => {
  // The call runs through the back end, so it is the back end and not the page that first meets
  // the expired token.
  const ask = () =>
    page.evaluate(() => api.llm.invoke('call', 'cloud:default', 'gpt-4o-mini', [{ role: 'user', content: '你好' }]));
  await cloud.control('POST /tokens', { expire: true });
  await ask();
  const tokens = () =>
    page.evaluate(async () => [await desktop.secrets.get('cloud_token'), await api.cloud.getToken()]);
  // One distinct value means that the stored token and the back end's token agree again after the
  // renewal.
  await expect.poll(async () => new Set(await tokens()).size).toBe(1);

  await cloud.control('POST /tokens', { expire: true, refresh: 'refuse' });
  // When the renewal is refused the call itself fails, and the page has to move to the login with
  // both copies of the token cleared.
  await expect(ask()).rejects.toThrow();
  await page.getByRole('button', { name: '登录' }).waitFor();
  await expect.poll(tokens).toEqual([null, null]);
});
