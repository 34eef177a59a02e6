// The ways to pay, in the order in which they are offered.
import type { PaymentOrder } from '#common/cloud/store';
import { cloudClient, type RechargeRequest } from '#shell/cloud/endpoints';
import { remembered, syncOrder } from './openOrders';

export interface Channel {
  key: 'wechat' | 'tianque';
  title: string;
  scanHint: string;
  buy(planId: number): Promise<PaymentOrder>;
  upgrade(fromUserPlanId: number, planId: number): Promise<PaymentOrder>;
  recharge(request: RechargeRequest): Promise<PaymentOrder>;
  query(orderNo: string): Promise<PaymentOrder>;
  /** Without it an order stays open at the cloud until it runs out. */
  cancel?(orderNo: string): Promise<PaymentOrder>;
}

export const CHANNELS: [Channel, Channel] = [
  {
    key: 'wechat',
    title: '微信支付',
    scanHint: '请使用微信扫码支付',
    buy: cloudClient.createOrder,
    upgrade: cloudClient.upgradePlan,
    recharge: cloudClient.createRechargeOrder,
    query: cloudClient.getOrder,
    cancel: cloudClient.cancelOrder,
  },
  {
    key: 'tianque',
    title: '微信/支付宝',
    scanHint: '微信 / 支付宝 / 云闪付 / 数字人民币 扫码支付',
    buy: remembered(cloudClient.createTianqueOrder),
    upgrade: remembered(cloudClient.upgradePlanTianque),
    recharge: remembered(cloudClient.createRechargeOrderTianque),
    query: syncOrder,
  },
];
