// Balances: what is available, what running work holds of it, and what was booked.
import type { BalanceType } from '#common/cloud/account';
import type { Account, Hold } from './accounts';
import { Refusal } from './http/errors';
import { newId } from './ids';

/** Sums of prices stay free of the last digits that binary fractions bring. */
export function round(amount: number): number {
  return Math.round(amount * 1e6) / 1e6;
}

export function balanceOf(account: Account, type: BalanceType): number {
  return round(account.wallet[type] + account.plan[type]);
}

interface Change {
  type: BalanceType;
  amount: number;
  changeType: string;
  remark: string;
}

/** Adds to the wallet, or takes away, from the plan's part first, and writes the log. */
export function book(account: Account, { type, amount, changeType, remark }: Change): void {
  const fromPlan = amount < 0 ? Math.min(account.plan[type], -amount) : 0;
  account.plan[type] = round(account.plan[type] - fromPlan);
  account.wallet[type] = round(account.wallet[type] + amount + fromPlan);
  writeLog(account, { type, amount, changeType, remark });
}

export function writeLog(account: Account, { type, amount, changeType, remark }: Change): void {
  account.log.unshift({
    id: newId(),
    balance_type: type,
    change_type: changeType,
    change_amount: round(amount),
    balance_after: balanceOf(account, type),
    remark,
    created_at: new Date().toISOString(),
  });
}

/** Sets aside what a job will cost; refused with `refusal` when jobs in progress leave too little. */
export function holdBalance(account: Account, hold: Hold, refusal: string): Hold {
  const held = [...account.holds].filter(({ type }) => type === hold.type).reduce((sum, { amount }) => sum + amount, 0);
  if (hold.amount > 0 && round(balanceOf(account, hold.type) - held) < hold.amount) throw new Refusal(402, refusal);
  account.holds.add(hold);
  return hold;
}

/** The job ended well: what was set aside is charged. Does nothing for a hold that is already gone. */
export function chargeHold(account: Account, hold: Hold, remark: string): void {
  if (!account.holds.delete(hold) || hold.amount === 0) return;
  book(account, { type: hold.type, amount: -hold.amount, changeType: 'usage', remark });
}
