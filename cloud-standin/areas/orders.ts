// Orders of plans and top-ups, and the page that pays them.
import type { BalanceType } from '#common/cloud/account';
import type { OrderStatus, PaymentOrder, RechargeConfig, StorePlan } from '#common/cloud/store';
import type { Account, HeldPlan } from '../accounts';
import type { Call, Routes } from '../http/call';
import { readControl } from '../http/controlFields';
import { Refusal } from '../http/errors';
import { badField, isNumber, oneOf, optional } from '../http/fields';
import { TextReply } from '../http/reply';
import { newId } from '../ids';
import type { Seed, State } from '../state';
import { book, round } from '../wallet';
import { endPlan, grantPlan } from './plans';
import { accountOf, forSignedIn } from './signIn';

/**
 * The channels differ in when an order completes: wechat does so at the payment, tianque at the
 * next syncOrder. Only wechat orders can be cancelled. The names are also the keys of the payment
 * switches in site_config.
 */
type PaymentChannel = 'wechat' | 'tianque';
/**
 * The statuses that the control route accepts.
 */
const STATUSES = ['pending', 'paid', 'closed', 'expired', 'failed', 'refunded'] as const;

/**
 * What an order carries decides what completeOrder does. A purchase or renewal has a plan, an
 * upgrade has a plan and upgradeFrom, and a top-up has only recharge.
 */
export interface Order {
  no: string;
  account: Account;
  channel: PaymentChannel;
  type: PaymentOrder['order_type'];
  amount: number;
  createdAt: number;
  status: OrderStatus;
  /** The buyer paid. The aggregator sends no notice, so its order learns of it only when it is synchronised. */
  isPaidOutside?: boolean;
  paidAt?: string;
  plan?: StorePlan;
  upgradeFrom?: HeldPlan;
  recharge?: { type: BalanceType; base: number; bonus: number };
}

export function seedRecharge(seed: Seed): RechargeConfig {
  // Thresholds must rise from row to row, because creditedFor takes the last one that is reached.
  const bonus_rules = [
    { threshold: 100, bonus: 50 },
    { threshold: 500, bonus: 300 },
  ];
  // Built without packages first, since creditedFor needs the ratios and bonus rules in it to work
  // out what each package brings.
  const config: RechargeConfig = {
    enabled: true,
    min_amount: 10,
    token: { ratio: 10, bonus_rules },
    credit: { ratio: 5, bonus_rules },
    packages: [],
  };
  // Even an empty seed allows top-ups of a free amount; only the packages are left out.
  if (seed === 'empty') return config;
  // Ids run on across both types: 1 to 3 for token, 4 to 6 for credit. The factor 3 has to equal
  // the number of amounts, or ids would collide or leave gaps. The token package for 100 brings
  // 100 * 10 = 1000 and a bonus of 50.
  config.packages = (['token', 'credit'] as const).flatMap((balance_type, row) =>
    [30, 100, 300].map((pay_amount, index) => ({
      id: row * 3 + index + 1,
      balance_type,
      pay_amount,
      ...creditedFor(config, balance_type, pay_amount),
      title: ['尝鲜', '常用', '超值'][index],
    })),
  );
  return config;
}

/** What a payment brings: its amount times the ratio, cut to four decimals, and the highest bonus that it reaches. */
function creditedFor(config: RechargeConfig, type: BalanceType, amount: number) {
  const { ratio, bonus_rules } = config[type];
  // An amount of 99 gets no bonus, 100 gets 50 and 600 gets 300. Bonuses don't add up, and the
  // ratio isn't applied to them.
  const bonus = bonus_rules.findLast(({ threshold }) => amount >= threshold)?.bonus ?? 0;
  return { base_amount: Math.floor(round(amount * ratio) * 1e4) / 1e4, bonus_amount: bonus };
}

/**
 * The end is worked out from the creation time and the current timing, not stored. A changed
 * order_s therefore moves the end of orders that exist already, in step with settleOrders.
 */
function describeOrder(call: Call, order: Order, reused = false): PaymentOrder {
  const { plan, recharge } = order;
  return {
    order_no: order.no,
    code_url: `${call.origin}/pay/${order.no}`,
    amount: order.amount,
    currency: 'CNY',
    status: order.status,
    order_type: order.type,
    expires_at: new Date(order.createdAt + call.state.timing.order_s * 1000).toISOString(),
    paid_at: order.paidAt,
    reused,
    plan: plan && { name: plan.name, duration_days: plan.duration_days },
    recharge: recharge && {
      base_amount: recharge.base,
      bonus_amount: recharge.bonus,
      total_amount: round(recharge.base + recharge.bonus),
    },
  };
}

type NewOrder = Pick<Order, 'account' | 'channel' | 'type' | 'amount' | 'plan' | 'upgradeFrom' | 'recharge'>;

/** Creates an order, or hands back the open one for the same plan, kind and channel. */
function createOrder(call: Call, wanted: NewOrder): PaymentOrder {
  const { orders, data } = call.state;
  // A closed channel is refused before the search, so not even an open order is handed back
  // through it.
  if (!data.site_config.payment[wanted.channel]) throw new Refusal(403, '该支付方式暂未开放');
  // Only orders with a plan can be found again. A top-up has none, so asking twice for the same
  // top-up makes two orders.
  const open = orders.find(
    (order) =>
      order.status === 'pending' &&
      wanted.plan !== undefined &&
      order.plan?.id === wanted.plan.id &&
      (['account', 'type', 'channel'] as const).every((key) => order[key] === wanted[key]),
  );
  if (open) return describeOrder(call, open, true);
  const order: Order = { no: `TK${newId()}`, createdAt: Date.now(), status: 'pending', ...wanted };
  orders.push(order);
  return describeOrder(call, order);
}

/**
 * A plan without a price is on the list but can't be ordered: plan 15 costs 0 and is refused here.
 */
function findStorePlan(call: Call, id: number): StorePlan {
  const plan = call.state.data.store_plans.find((one) => one.id === id);
  if (!plan) throw new Refusal(404, '套餐不存在');
  if (plan.price <= 0) throw badField('plan_id', '该套餐不可在线购买');
  return plan;
}

/**
 * Called once per channel while the route table is built; the inner function then handles the
 * requests.
 */
const buyPlan = (channel: PaymentChannel) => (call: Call) => {
  const account = accountOf(call);
  const plan = findStorePlan(call, call.fields({ plan_id: isNumber }).plan_id);
  // A held plan without an end can't be prolonged, so buying it again counts as a purchase.
  // grantPlan draws the same line when the order completes.
  const isHeld = account.plans.some((held) => held.plan_id === plan.id && held.status === 'active' && held.expires_at);
  return createOrder(call, { account, channel, type: isHeld ? 'renew' : 'purchase', amount: plan.price, plan });
};

/**
 * The two ids are of different kinds: from_user_plan_id names the plan as the account holds it,
 * plan_id the one on sale.
 */
const upgradePlan = (channel: PaymentChannel) => (call: Call) => {
  const account = accountOf(call);
  const fields = call.fields({ from_user_plan_id: isNumber, plan_id: isNumber });
  const plan = findStorePlan(call, fields.plan_id);
  const upgradeFrom = account.plans.find(({ id, status }) => id === fields.from_user_plan_id && status === 'active');
  if (!upgradeFrom) throw badField('from_user_plan_id', '原套餐不存在或已失效');
  // What the old plan cost counts towards the new one.
  const oldPrice = call.state.data.store_plans.find(({ id }) => id === upgradeFrom.plan_id)?.price ?? 0;
  // Going from 19.9 to 59 costs 39.1. A plan that is no dearer than the old one costs its full
  // price, and so does any plan when the old one is no longer on sale, as its price then counts as
  // 0.
  const amount = plan.price > oldPrice ? round(plan.price - oldPrice) : plan.price;
  return createOrder(call, { account, channel, type: 'upgrade', amount, plan, upgradeFrom });
};

/**
 * A package wins when the request has both a package and an amount. Its price then counts, and the
 * minimum isn't applied to it.
 */
const rechargeBalance = (channel: PaymentChannel) => (call: Call) => {
  const account = accountOf(call);
  const config = call.state.data.recharge;
  const fields = call.fields({
    balance_type: oneOf('token', 'credit'),
    package_id: optional(isNumber),
    amount: optional(isNumber),
  });
  if (!config.enabled) throw new Refusal(403, '充值功能暂未开放');
  const { balance_type: type, package_id, amount } = fields;
  // The package must also be of the requested type: package 4 is for credit, so asking for it with
  // token is refused.
  const offer = config.packages.find((one) => one.id === package_id && one.balance_type === type);
  if (package_id !== undefined && !offer) throw badField('package_id', '充值套餐不存在');
  if (!offer && amount === undefined) throw badField('amount', '请选择充值套餐或填写金额');
  // The amount is rounded before it is held against the minimum. The last 0 is never used, since
  // the line above has refused a request with neither package nor amount.
  const pay = offer?.pay_amount ?? round(amount ?? 0);
  if (!offer && pay < config.min_amount) throw badField('amount', `充值金额不能低于 ${config.min_amount} 元`);
  // A package already carries its base and bonus from the seed; a free amount has them worked out
  // now. Both are fixed in the order, so what was offered is what gets booked.
  const { base_amount: base, bonus_amount: bonus } = offer ?? creditedFor(config, type, pay);
  return createOrder(call, { account, channel, type: 'recharge', amount: pay, recharge: { type, base, bonus } });
};

/** Grants what was bought, and only then reports the payment: the pages reload the account as soon as they see it. */
function completeOrder(order: Order): void {
  const { account, type, plan, upgradeFrom, recharge } = order;
  // The old plan has to end before the new one is granted: endPlan works out what is left from the
  // shared balance, which the grant raises. If the old plan ended between order and payment,
  // nothing is taken away.
  if (upgradeFrom?.status === 'active') endPlan(account, upgradeFrom, 'revoked');
  // A renewal is passed on as a purchase; grantPlan finds out by itself that the plan is held and
  // prolongs it.
  if (plan) grantPlan(account, plan, type === 'upgrade' ? 'upgrade' : 'purchase');
  if (recharge) {
    // Base and bonus are booked as one sum: 1000 and 50 show up as a single entry of 1050.
    const amount = round(recharge.base + recharge.bonus);
    book(account, { type: recharge.type, amount, changeType: '充值', remark: `订单 ${order.no}` });
  }
  order.status = 'paid';
  order.paidAt = new Date().toISOString();
}

function payOrder(order: Order): void {
  // Paying twice grants nothing twice, and an order that was closed or has expired can't be paid
  // any more.
  if (order.status !== 'pending') return;
  order.isPaidOutside = true;
  // A tianque order stays pending here with only the flag set, until syncOrder completes it.
  if (order.channel === 'wechat') completeOrder(order);
}

/**
 * An order that was paid but not yet synchronised doesn't expire, or the buyer would lose what was
 * paid for. With order_s at 300, an unpaid order turns expired once it is exactly 300 seconds old.
 */
export function settleOrders(state: State): void {
  const start = Date.now() - state.timing.order_s * 1000;
  for (const order of state.orders) {
    if (order.status === 'pending' && !order.isPaidOutside && order.createdAt <= start) order.status = 'expired';
  }
}

function orderOf(call: Call, no: string): Order {
  const account = accountOf(call);
  // An order of another account is answered like one that doesn't exist.
  const order = call.state.orders.find((one) => one.no === no && one.account === account);
  if (!order) throw new Refusal(404, '订单不存在');
  return order;
}

function syncOrder(call: Call, no: string): PaymentOrder {
  const order = orderOf(call, no);
  // Completing sets the status to paid, so synchronising again only describes the order.
  if (order.status === 'pending' && order.isPaidOutside) completeOrder(order);
  return describeOrder(call, order);
}

function cancelOrder(call: Call, no: string): PaymentOrder {
  const order = orderOf(call, no);
  // Refused whatever the status is, even for a tianque order that is no longer pending.
  if (order.channel === 'tianque') throw new Refusal(409, '该支付方式不支持取消订单');
  // An order that is paid, expired or closed keeps its status, and the caller learns it from the
  // answer instead of an error.
  if (order.status === 'pending') order.status = 'closed';
  return describeOrder(call, order);
}

/**
 * Finds the order by number alone, with no signed-in account, and can set any status of the list.
 */
function controlOrder(call: Call, no: string): object {
  const order = call.state.orders.find((one) => one.no === no);
  if (!order) throw new Refusal(404, `There is no order "${no}"`);
  const { status } = readControl(call.body(), { status: oneOf(...STATUSES) });
  // Statuses other than paid are simply written: refunded, for one, takes back neither plan nor
  // balance. Paid goes through payOrder so that the purchase is granted, which for tianque still
  // waits for syncOrder.
  if (status !== 'paid') order.status = status;
  else if (order.status === 'pending') payOrder(order);
  else throw new Refusal(409, `Order "${no}" is ${order.status} and can't be paid`);
  return { ok: true };
}

/**
 * The number alone opens the page, because a browser that follows code_url sends no login token.
 */
function paymentPage(call: Call, no: string): TextReply {
  const order = call.state.orders.find((one) => one.no === no);
  if (!order) throw new Refusal(404, '订单不存在');
  // A tianque order can be paid and still pending, so the status alone would show the button
  // again.
  const isOpen = order.status === 'pending' && !order.isPaidOutside;
  const state = order.isPaidOutside || order.status === 'paid' ? '已支付，可以回到应用' : '订单已失效';
  // The form names no action and so posts to its own address, where the route for POST /pay/{no}
  // takes the payment.
  return new TextReply(`<!doctype html>
<html lang="zh-CN">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<link rel="icon" href="data:,">
<title>模拟支付</title>
<style>
  body { font: 16px/1.6 system-ui, sans-serif; display: grid; place-items: center; min-height: 90vh; text-align: center }
  b { display: block; font-size: 2.5rem }
  button { font: inherit; padding: .6rem 3rem; border: 0; border-radius: .5rem; background: #07c160; color: #fff; cursor: pointer }
</style>
<form method="post">
  <p>${order.plan?.name ?? '账户充值'}<b>¥${order.amount.toFixed(2)}</b>这是模拟支付，不会产生费用</p>
  ${isOpen ? '<button>支付</button>' : `<p>${state}</p>`}
</form>
</html>`);
}

/**
 * The plan and top-up routes come in pairs that differ only in the channel given to the same
 * function.
 */
export const orderRoutes: Routes = {
  'POST /api/client/orders': buyPlan('wechat'),
  'POST /api/client/orders/tianque': buyPlan('tianque'),
  'POST /api/client/orders/upgrade': upgradePlan('wechat'),
  'POST /api/client/orders/tianque/upgrade': upgradePlan('tianque'),
  'GET /api/client/recharge/config': forSignedIn((call) => call.state.data.recharge),
  'POST /api/client/recharge/order': rechargeBalance('wechat'),
  'POST /api/client/recharge/order/tianque': rechargeBalance('tianque'),
  'GET /api/client/orders/{no}': (call, no) => describeOrder(call, orderOf(call, no)),
  'POST /api/client/orders/{no}/tianque-sync': syncOrder,
  'POST /api/client/orders/{no}/cancel': cancelOrder,
  'POST /_control/orders/{no}': controlOrder,
  'GET /pay/{no}': paymentPage,
  'POST /pay/{no}': (call, no) => {
    const order = call.state.orders.find((one) => one.no === no);
    // An unknown number is passed over here and refused by paymentPage, which also shows the new
    // state after a payment.
    if (order) payOrder(order);
    return paymentPage(call, no);
  },
};
