// Words that the store, the order and the user's own plans share.
import type { BalanceType } from '#common/cloud/account';
import { formatAmount } from '#shell/amounts';

export interface Fact {
  label: string;
  value: string;
  /** A class of text colour */
  tone?: string;
  tip?: string;
}

export const BALANCE_TYPES = ['token', 'credit'] as const;

export const durationText = (days: number) => (Number(days) === 0 ? '永久' : `${days} 天`);

export const refillLabel = (cycle: string | undefined) => (cycle === 'monthly' ? '月度续充' : '一次性');

/** What a plan grants of each balance, where it grants any. */
export function grantFacts(grants: Record<BalanceType, number>, labels: Record<BalanceType, string>): Fact[] {
  return BALANCE_TYPES.filter((type) => grants[type] > 0).map((type) => ({
    label: `${labels[type]}额度`,
    value: formatAmount(grants[type]),
  }));
}
