/*
 * Drives the account pages through one browser page and checks them against a test cloud that is
 * steered by control requests. Rules make chosen paths fail, account patches set balances and
 * rights, and the recorded requests show what the pages really sent. Application, cloud and page
 * are shared by the tests, and just the rules are cleared after each one. Balances, projects and
 * the open page therefore carry over, so the tests depend on running in the order written.
 */
import { createRequire } from 'node:module';
import type { Locator, Page } from 'playwright-core';
import sharp from 'sharp';
import { afterAll, afterEach, beforeAll, expect, test } from 'vitest';
import { buttonsOf, chooseIn } from '../controls';
import { noticed } from '../notices';
import { allAnswered } from '../requests';
import { openAddress, type SignedIn, signInByForm, startSignedIn } from '../signedIn';

/**
 * Typed by hand for the part used here: size is the number of modules along one side, and data has
 * one entry per module, row after row.
 */
const qrcode: {
  create(text: string, options: object): { modules: { size: number; data: Uint8Array } };
} = createRequire(import.meta.url)('qrcode');

let running: SignedIn;
let page: Page;

beforeAll(async () => {
  running = await startSignedIn();
  page = running.page;
});
afterEach(() => running.cloud.control('DELETE /rules'));
afterAll(() => running.stop());

/**
 * The locators are functions, or take one, because page has no value until beforeAll has run.
 */
const { button } = buttonsOf(() => page);
const card = (name: string) => page.getByRole('region', { name, exact: true });
const tile = (name: string) => page.getByRole('article', { name, exact: true });
const dialog = () => page.getByRole('dialog');
/**
 * Runs of whitespace become one space, so one expected text can span several elements or lines.
 * Polling lets it wait for values that arrive later.
 */
const sees = (within: Locator, text: string) =>
  expect.poll(async () => (await within.innerText()).replace(/\s+/g, ' ')).toContain(text);
const counts = (things: Locator, count: number) => expect.poll(() => things.count()).toBe(count);
/**
 * The rule is added after allAnswered, so that a refusal limited by times is not spent on a
 * request already under way. Callers that omit times count on the refusals lasting until the rules
 * are deleted.
 */
async function refuse(path: string, times?: number) {
  await allAnswered(page);
  const then = { status: 500, body: { error: '服务繁忙' } };
  await running.cloud.control('POST /rules', { match: { path }, times, then });
}

const choose = (select: string, option: string, within: Page | Locator = page) => chooseIn(within, select, option);

async function requestsTo(path: string): Promise<{ path: string; query: object; body: object }[]> {
  return (await running.cloud.control(`GET /requests?path=/api/client/${path}`)).requests;
}

/** Compares the code on the screen, module by module, with that of the order's address, and pays there. */
async function scanAndPay(orderNo: string) {
  const address = `${running.cloud.url}/pay/${orderNo}`;
  // The error correction level has to equal the one the page draws with, since another level gives
  // a different pattern for the same address.
  const { size, data } = qrcode.create(address, { errorCorrectionLevel: 'M' }).modules;
  // The picture is taken as 240 pixels wide with a margin of one module on each side, hence size +
  // 2, and 1.5 is the margin plus half a module. With size 29, module 0 is read at pixel 11 and
  // module 28 at pixel 228.
  const middleOf = (module: number) => Math.floor(((module + 1.5) * 240) / (size + 2));
  async function seen() {
    const picture = sharp(await dialog().locator('canvas').screenshot());
    const { data: pixels, info } = await picture.greyscale().raw().toBuffer({ resolveWithObject: true });
    // Row times picture width plus column finds the pixel, which needs the single byte per pixel
    // that raw greyscale output gives. The result is a number because data is a typed array, and
    // dark counts as 1 as it does in data.
    const modules = data.map((_, index) => {
      const shade = pixels[middleOf(Math.floor(index / size)) * info.width + middleOf(index % size)];
      return Number(Number(shade) < 128);
    });
    return modules.join('');
  }
  // Polled because the canvas may still be empty, or still show the code of an order just
  // replaced. Payment follows only once the code on the screen matches.
  await expect.poll(seen).toBe(data.join(''));
  await fetch(address, { method: 'POST' });
}

const shownOrderNo = () => dialog().getByText(/^TK/).innerText();

test('the user centre follows redemptions, and says why one fails', async () => {
  await page.getByRole('link', { name: '小演' }).click();
  // The tile shows the rounded sum of both parts: 880.50 + 400 = 1280.50, shown as 1,281.
  await sees(tile('金币'), '1,281 钱包 880.50 套餐 400');
  for (const price of ['1.2 / 4.8 金币 / M tokens', '0.5 / 2 积分 / M tokens', '4 积分/次']) {
    await counts(card('计费标准').getByText(price, { exact: true }), 1);
  }
  await sees(tile('专业版'), '400 / 800 剩余');
  await page.getByRole('button', { name: '已折叠 1 个失效套餐' }).click();
  await sees(tile('入门版'), '已过期');

  const field = page.getByPlaceholder('输入兑换码');
  const redeem = async (code: string, outcome: string) => {
    await field.fill(code);
    await field.press('Enter');
    await sees(card('兑换码'), outcome);
  };
  // The spaces around the code must be gone from the request, while its capital letter must
  // remain.
  await redeem(' demo-Credit ', '兑换成功 积分 +50');
  await sees(tile('积分'), '910');
  expect((await requestsTo('redeem')).at(-1)?.body).toEqual({ code: 'demo-Credit' });
  await redeem('nothing', '兑换码不存在');
  expect(await field.inputValue()).toBe('nothing');
  await redeem('demo-old', '套餐 #10 已归档，未发放');
  // Just the next reading of the account fails, so the redemption itself succeeds and the message
  // has to report both the new plan and the failed refresh.
  await refuse('/api/auth/me', 1);
  await redeem('demo-plan', '兑换成功 套餐 #11 已开通 服务繁忙');
  await sees(card('我的套餐'), '2 个生效');
});

test('without the cloud the user centre says so, instead of showing an account that has nothing', async () => {
  await running.cloud.control('POST /rules', { match: { path: '/api/*' }, then: { status: 503 } });
  await page.reload();
  await counts(page.getByText(/^无法连接云端，暂时不知道/), 4);
  // Checked after the four messages have appeared; on a page still loading, the absence of empty
  // states would prove nothing.
  await counts(page.getByText(/^暂无|0 个/), 0);
});

test('the balance log goes back to its first entry, and keeps its filters while closed', async () => {
  await button('查看明细').first().click();
  const rows = dialog().getByRole('listitem');
  // The log has 48 entries, loaded as 20, 20 and 8. Waiting for each count before the next click
  // keeps one page from being asked for twice.
  for (const shown of [20, 40]) {
    await counts(rows, shown);
    await button('加载更多').click();
  }
  await counts(rows, 48);
  await counts(button('加载更多'), 0);
  await choose('余额类型', '积分');
  await choose('变动类型', '用量扣费');
  await sees(rows.first(), '积分 用量扣费 图片生成扣费');

  await page.keyboard.press('Escape');
  await refuse('/api/client/balance-logs', 1);
  await page.mouse.click(20, 20);
  await counts(dialog(), 0);
  await button('查看明细').last().click();
  await sees(dialog(), '加载失败');
  await button('刷新').click();
  await sees(rows.first(), '-4');
  // These filters were chosen before the dialog was closed, so finding them in the latest request
  // shows that they survived both the closing and the failed load.
  const query = { page: '1', per_page: '20', balance_type: 'credit', change_type: 'usage' };
  expect((await requestsTo('balance-logs')).at(-1)?.query).toEqual(query);
  await button('关闭').click();
});

test('a plan is renewed by the code on the screen, and another upgraded to after a switch of the channel', async () => {
  await refuse('/api/client/plans', 1);
  await button('去套餐商城').first().click();
  await button('重试').click();
  expect(await button('不可在线购买').isDisabled()).toBe(true);
  await button('续费', tile('专业版')).click();
  await sees(dialog(), '续费套餐');
  expect(await button('升级套餐').first().isDisabled()).toBe(true);
  // Escape must leave the order open, because the next line reads the order number from the same
  // dialog.
  await page.keyboard.press('Escape');
  await scanAndPay(await shownOrderNo());
  await noticed(page, '支付成功套餐已续费');
  await counts(dialog(), 0);

  await page.getByRole('tab', { name: '长期套餐' }).click();
  await button('升级套餐', tile('团队年卡')).click();
  const first = await shownOrderNo();
  await dialog().getByText('微信/支付宝').click();
  await sees(dialog(), '云闪付');
  // The first number has to vanish before the next one is read, otherwise the order that was
  // replaced would be the one paid.
  await counts(dialog().getByText(first), 0);
  await scanAndPay(await shownOrderNo());
  await noticed(page, '套餐已升级');
  await sees(tile('团队年卡'), '当前套餐 到期');
  await expect.poll(() => requestsTo(`orders/${first}/cancel`)).toHaveLength(1);
  await counts(dialog(), 0);
});

test('a top-up credits what the page announced', async () => {
  // Wallet and plan are both emptied, so the total shown later consists of the top-up alone.
  await running.cloud.control('PATCH /account', { wallet: { credit: 0 }, plan: { credit: 0 } });
  await button('返回用户中心').click();
  await button('充值').click();
  const amount = page.getByPlaceholder('输入金额（元）');
  await amount.fill('5');
  expect(await button('充值').isDisabled()).toBe(true);
  await amount.fill('100.5');
  await amount.hover();
  await page.mouse.wheel(0, 300); // scrolls, and orders nothing else
  // 100.5 yuan at 5 credits each make 502.50, and the bonus of 50 brings it to 552.50.
  await sees(card('自定义金额'), '预计到账 502.50 + 赠 50 = 552.50 积分');
  await amount.press('Enter');
  // The page keeps asking for the state of its order, so a request sent after this line is enough
  // to learn the number from the end of its address.
  const polled = await page.waitForRequest(/orders\/TK\w+$/);
  await scanAndPay(polled.url().replace(/.*\//, ''));
  await noticed(page, '充值成功积分已到账');
  await sees(page.getByRole('link', { name: /金币/ }), '积分 552.50');
  await counts(dialog(), 0);

  await page.getByRole('button', { name: '¥30.00' }).click();
  await button('取消订单').click();
  await sees(dialog(), '订单已关闭');
  expect((await requestsTo('recharge/order')).at(-1)?.body).toEqual({ balance_type: 'credit', package_id: 4 });
  await button('关闭').last().click();
});

test('a payment is booked although its dialog has gone, also after a start', async () => {
  await openAddress(page, '/recharge');
  const balances = page.getByRole('link', { name: /金币/ });
  const openOrder = async () => {
    await page.getByRole('button', { name: '¥30.00' }).click();
    await dialog().getByText('微信/支付宝').click();
    const polled = await page.waitForRequest(/tianque-sync$/);
    // The order number is the last segment but one, just before tianque-sync.
    return polled.url().split('/').at(-2) as string;
  };
  const pay = (orderNo: string) => fetch(`${running.cloud.url}/pay/${orderNo}`, { method: 'POST' });

  const cancelled = await openOrder();
  await button('取消订单').click();
  await pay(cancelled);
  await noticed(page, '充值成功');
  // Builds on the 552.50 left by the test before: this top-up adds 150, and the one after the
  // reload adds another 150 to reach 852.50.
  await sees(balances, '积分 702.50');
  await dialog().waitFor({ state: 'detached' });

  const left = await openOrder();
  await button('关闭').first().click();
  // The reload discards the page's state, so the order has to be remembered elsewhere for the
  // later payment to be noticed.
  await page.reload();
  await pay(left);
  await noticed(page, '支付成功');
  await sees(balances, '积分 852.50');
});

test('a reseller reads the channel by month, filter and page; what fails says so', async () => {
  await refuse('/api/client/oem-channel/*');
  await openAddress(page, '/oem-channel');
  await counts(page.getByText('加载失败'), 3);
  // A dash stands for an amount that could not be read. A month without orders shows 0.00 instead,
  // and the steps on year and month below check both.
  await sees(page.getByRole('main'), '累计订单额 - 累计佣金 -');
  await running.cloud.control('DELETE /rules');
  await button('刷新').first().click();
  await sees(card('我的 OEM 项目'), '星河渠道 12.50% 佣金 xinghe 身份：负责人');

  const orders = card('渠道订单');
  await button('加载更多', orders).click();
  await counts(orders.locator('tbody tr'), 40);
  await choose('订单状态', '已退款', orders);
  await counts(orders.getByText('已支付'), 0);
  // Two pages were loaded before the filter was chosen, so page 1 shows that filtering starts the
  // list again.
  const query = { page: '1', per_page: '20', order_status: 'refunded' };
  await expect.poll(async () => (await requestsTo('oem-channel/orders')).at(-1)?.query).toEqual(query);
  await card('佣金记录').getByRole('textbox').fill('没有这个人');
  await page.keyboard.press('Enter');
  await sees(card('佣金记录'), '暂无佣金记录');

  const year = new Date().getFullYear() - 5;
  await choose('年份', `${year}年`);
  await choose('月份', '3月');
  await sees(page.getByRole('main'), `${year}年03月订单额 0.00`);
  await refuse('/api/client/oem-channel/summary');
  await choose('月份', '4月');
  await sees(page.getByRole('main'), `${year}年04月订单额 -`);

  await running.cloud.control('PATCH /account', { projects: [] });
  await button('刷新').first().click();
  await page.getByText('暂无渠道身份').waitFor();
});

test('a login that ends during an order leads to the login page', async () => {
  await openAddress(page, '/recharge');
  await page.getByRole('button', { name: '¥30.00' }).click();
  await dialog().locator('canvas').waitFor();
  await running.cloud.control('POST /tokens', { invalid: true });
  await page.waitForURL(/login/);
  await counts(dialog(), 0);
  // Signs in again because the next test needs a session.
  await signInByForm(page);
});

test('the password is changed without signing out, which a button does', async () => {
  await openAddress(page, '/user-center');
  // Fills as many fields as passwords are given and leaves the others as they are. The last call
  // passes just the old password and relies on new-secret still standing in the other two.
  const change = async (passwords: string[], outcome: string) => {
    for (const [index, password] of passwords.entries())
      await card('修改密码').locator('input').nth(index).fill(password);
    await button('修改密码').click();
    await sees(card('修改密码'), outcome);
  };
  // These two are both too short and different; the difference is what gets reported.
  await change(['demo1234', 'abc', 'abd'], '两次密码不一致');
  await change(['demo1234', 'abc', 'abc'], '密码至少 6 位');
  await change(['wrong', 'new-secret', 'new-secret'], '原密码不正确');
  await change(['demo1234'], '密码修改成功');
  expect(await running.cloud.signIn('demo_user', 'new-secret')).toBeTruthy();
  await counts(page.getByText('渠道中心'), 0);
  await button('退出登录').click();
  await page.waitForURL(/login/);
});
