// The ways in which figures are written. The cloud may send one as text; what is no number counts as 0.
import type { CloudBalance, CloudQuotas } from '#common/cloud/account';
import { numberOf } from '#common/loose';

/** A quota or a cost: whole amounts bare, others with two decimals, or more below one. */
export function formatAmount(value: unknown, decimalsBelowOne = 2) {
  const amount = numberOf(value);
  if (Number.isInteger(amount)) return String(amount);
  return amount.toFixed(Math.abs(amount) < 1 ? decimalsBelowOne : 2);
}

/** A balance at a glance: from a thousand on it is rounded, and its digits are grouped. */
export function formatBalance(value: unknown) {
  const amount = numberOf(value);
  return Math.abs(amount) >= 1000 ? Math.round(amount).toLocaleString() : formatAmount(amount);
}

/** A price: always two decimals. */
export const formatMoney = (value: unknown) => numberOf(value).toFixed(2);

/** 0.125 is "12.50%". */
export const formatRate = (fraction: unknown) => `${formatMoney(numberOf(fraction) * 100)}%`;

/** Every balance with its two parts. While the cloud tells no quotas, all of it counts as the wallet's. */
export function listBalances(account: { quotas: CloudQuotas | null; balances: CloudBalance[] }) {
  const quotas = Object.entries(account.quotas?.balances ?? {}).map(([type, quota]) => ({ ...quota, type }));
  const wallets = account.balances.map(({ type, amount }) => ({ type, wallet: amount, plan: 0, total: amount }));
  return (quotas.length ? quotas : wallets).map(({ type, wallet, plan, total }) => ({
    type,
    wallet: numberOf(wallet),
    plan: numberOf(plan),
    total: numberOf(total),
  }));
}

/** Sums of fractions miss their whole by a hair; that hair stops nobody. */
export function isSufficient(available: number, required: number) {
  return required <= 0 || available + 0.000001 >= required;
}
