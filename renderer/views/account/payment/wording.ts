// What the two payment dialogs say of an order that has ended.

interface Outcome {
  title: string;
  hint?: string;
}

/** By status; one that is missing is shown as it comes. */
export type Outcomes = Record<string, Outcome>;

const UNPAID: Outcomes = {
  closed: { title: '订单已关闭', hint: '订单已被取消或关闭' },
  failed: { title: '订单失败', hint: '订单创建失败，请稍后再试' },
  refunded: { title: '订单已退款' },
};

export const planOutcomes = (done: '续费' | '升级' | '开通'): Outcomes => ({
  ...UNPAID,
  paid: { title: '支付成功', hint: `套餐已${done}，即将关闭...` },
  expired: { title: '订单已超时', hint: '订单已超时，请重新发起购买' },
});

export const rechargeOutcomes = (balanceLabel: string): Outcomes => ({
  ...UNPAID,
  paid: { title: '充值成功', hint: `${balanceLabel}已到账，即将关闭...` },
  expired: { title: '订单已超时', hint: '订单已超时，请重新发起充值' },
});
