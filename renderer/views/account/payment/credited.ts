import { formatAmount } from '#shell/amounts';
import type { RechargeRequest } from '#shell/cloud/endpoints';

/** What a top-up brings, in units of its balance */
export interface Credited {
  base: number;
  bonus: number;
  total: number;
}

/** A top-up, with what the page expects it to bring */
export type RechargePayload = RechargeRequest & Credited;

/** "到账 1000 + 赠 50 = 1050 积分" */
export function creditedText({ base, bonus, total }: Partial<Credited>, balanceLabel: string) {
  const gift = Number(bonus) > 0 ? ` + 赠 ${formatAmount(bonus)}` : '';
  return `到账 ${formatAmount(base)}${gift} = ${formatAmount(total)} ${balanceLabel}`;
}
