// What a top-up will bring, reckoned as the cloud does.
import type { BonusRule, RechargePackage } from '#common/cloud/store';
import { numberOf } from '#common/loose';
import type { Credited } from '../payment/credited';

const credited = (base: number, bonus: number): Credited => ({ base, bonus, total: base + bonus });

export const previewPackage = (offer: RechargePackage) =>
  credited(numberOf(offer.base_amount), numberOf(offer.bonus_amount));

/** The base is cut to four decimals. The bonus is that of the last rule reached, whether or not it is the largest. */
export function previewAmount(yuan: number, rules?: { ratio?: number; bonus_rules?: BonusRule[] }): Credited {
  if (!(yuan > 0)) return credited(0, 0);
  const base = Math.floor(yuan * numberOf(rules?.ratio) * 10_000) / 10_000;
  const reached = rules?.bonus_rules?.findLast(({ threshold }) => yuan + 1e-9 >= Number(threshold));
  return credited(base, numberOf(reached?.bonus));
}
