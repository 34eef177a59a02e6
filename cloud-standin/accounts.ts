// The accounts: who they are, what they may do, and what they hold. Every view of rights and balances is made from here.
import { type BalanceType, type CloudPermissions, DEFAULT_PERMISSIONS, type UserPlan } from '#common/cloud/account';
import type { OemProject } from '#common/cloud/channel';
import type { BalanceLogEntry } from '#common/cloud/store';

/** A plan without what is left of it: that follows from the account's plan balance. */
export type HeldPlan = Omit<UserPlan, 'quota_summary'>;

/** Balance that work in progress will cost. */
export interface Hold {
  type: BalanceType;
  amount: number;
}

export interface Account {
  id: number;
  username: string;
  password: string;
  nickname: string;
  email?: string;
  disabled: boolean;
  rights: CloudPermissions;
  wallet: Record<BalanceType, number>;
  plan: Record<BalanceType, number>;
  plans: HeldPlan[];
  projects: OemProject[];
  holds: Set<Hold>;
  /** Newest first. */
  log: BalanceLogEntry[];
  redeemed: Set<string>;
  /** This month's work from before the start. */
  usedBefore: { video: number; matting: number };
}

export function newAccount(who: Pick<Account, 'id' | 'username' | 'password' | 'nickname'>): Account {
  return {
    ...who,
    disabled: false,
    rights: { ...DEFAULT_PERMISSIONS },
    wallet: { token: 0, credit: 0 },
    plan: { token: 0, credit: 0 },
    plans: [],
    projects: [],
    holds: new Set(),
    log: [],
    redeemed: new Set(),
    usedBefore: { video: 0, matting: 0 },
  };
}
