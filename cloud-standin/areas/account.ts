// The accounts of the seeds, and what an account may do and holds.
import {
  type CloudBalance,
  type CloudPermissions,
  type CloudQuotas,
  DEFAULT_PERMISSIONS,
  type UsageCounter,
} from '#common/cloud/account';
import { type Account, newAccount } from '../accounts';
import type { Call, Routes } from '../http/call';
import type { Seed, State } from '../state';
import { countTasks } from '../tasks';
import { balanceOf } from '../wallet';
import { seedLog } from './balance';
import { seedProjects } from './channel';
import { seedHeldPlans } from './plans';
import { accountOf, forSignedIn } from './signIn';

/**
 * Quotas not named here, such as the monthly one for matting, keep their defaults.
 */
const ALL_RIGHTS: CloudPermissions = {
  ...DEFAULT_PERMISSIONS,
  allow_custom_provider: true,
  allow_custom_video_provider: true,
  allow_custom_matting_provider: true,
  allow_ai_video: true,
  inspiration_uploader: true,
  video_quota_per_day: 10,
  video_quota_per_month: 100,
};

/**
 * With the seed 'empty' there is only the demo account, which still has its balances and earlier
 * usage but no plans, projects or log. Otherwise a second account with default rights and small
 * balances joins it, to show the other side.
 */
export function seedAccounts(seed: Seed): Account[] {
  const demo: Account = {
    ...newAccount({ id: 1, username: 'demo_user', password: 'demo1234', nickname: '小演' }),
    email: 'demo@example.com',
    rights: { ...ALL_RIGHTS },
    wallet: { token: 880.5, credit: 360 },
    plan: { token: 400, credit: 500 },
    usedBefore: { video: 7, matting: 12 },
  };
  if (seed === 'empty') return [demo];
  // The log has to come after wallet and plan are filled, because `seedLog` reckons backwards from
  // the balances it finds.
  Object.assign(demo, { plans: seedHeldPlans(), projects: seedProjects(), log: seedLog(demo) });
  const basic: Account = {
    ...newAccount({ id: 2, username: 'basic_user', password: 'basic1234', nickname: 'basic_user' }),
    wallet: { token: 12, credit: 6 },
  };
  return [demo, basic];
}

function startOf(period: 'day' | 'month'): number {
  const now = new Date();
  // Local midnight, of today or of the first of the month: on 17 March, 'day' gives the start of
  // the 17th and 'month' that of the 1st.
  return new Date(now.getFullYear(), now.getMonth(), period === 'day' ? now.getDate() : 1).getTime();
}

/** How much of its quotas an account has used; a limit of 0 is none. */
export function countersOf(state: State, account: Account) {
  const { rights, usedBefore } = account;
  // Without a limit, usage is still counted; only `unlimited` tells that 0 does not mean used up.
  const counter = (used: number, limit: number): UsageCounter => ({ used, limit, unlimited: limit === 0 });
  // Work from before the start is added to the monthly counters alone. The demo account therefore
  // begins with 7 of 100 videos this month and 0 of 10 today.
  const month = startOf('month');
  return {
    video_quota_per_day: counter(countTasks(state, account, 'video', startOf('day')), rights.video_quota_per_day),
    video_quota_per_month: counter(
      usedBefore.video + countTasks(state, account, 'video', month),
      rights.video_quota_per_month,
    ),
    image_matting_quota_per_month: counter(
      usedBefore.matting + countTasks(state, account, 'matting', month),
      rights.image_matting_quota_per_month,
    ),
  };
}

function listBalances(call: Call): { balances: CloudBalance[] } {
  const account = accountOf(call);
  return { balances: (['token', 'credit'] as const).map((type) => ({ type, amount: balanceOf(account, type) })) };
}

/**
 * Wallet and plan are shown apart, while the total comes from `balanceOf`, as in the plain balance
 * list, so that both views agree.
 */
function getQuotas(call: Call): CloudQuotas {
  const account = accountOf(call);
  const { wallet, plan, rights } = account;
  return {
    balances: {
      token: { wallet: wallet.token, plan: plan.token, total: balanceOf(account, 'token') },
      credit: { wallet: wallet.credit, plan: plan.credit, total: balanceOf(account, 'credit') },
    },
    policies: rights,
    usage_counters: countersOf(call.state, account),
  };
}

/**
 * Usage is answered with a single empty page, whoever is signed in.
 */
export const accountRoutes: Routes = {
  'GET /api/client/permissions': (call) => ({ permissions: accountOf(call).rights }),
  'GET /api/client/balance': listBalances,
  'GET /api/client/quotas': getQuotas,
  'GET /api/client/usage': forSignedIn(() => ({ data: [], last_page: 1 })),
};
