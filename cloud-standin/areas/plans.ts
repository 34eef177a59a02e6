// Plans: those on sale, and those that accounts hold.
import type { BalanceType, PlanModel, PlanQuota, UserPlan } from '#common/cloud/account';
import type { StorePlan } from '#common/cloud/store';
import type { Account, HeldPlan } from '../accounts';
import type { Routes } from '../http/call';
import { newId } from '../ids';
import type { Seed } from '../state';
import { round, writeLog } from '../wallet';
import { seedModels } from './models';
import { accountOf, forSignedIn } from './signIn';

const DAY_MS = 24 * 3600 * 1000;
const BALANCE_TYPES = ['token', 'credit'] as const;

/**
 * Negative days give a moment in the past, which seedHeldPlans uses.
 */
function daysFromNow(days: number): string {
  return new Date(Date.now() + days * DAY_MS).toISOString();
}

const CATEGORIES = [
  { id: 1, name: '月度套餐', sort_order: 1 },
  { id: 2, name: '长期套餐', sort_order: 2 },
];

/**
 * Days of 0 mean a plan without an end. A category of 0 matches no entry of CATEGORIES, so such a
 * plan is listed without one.
 */
type PlanRow = [id: number, name: string, description: string, price: number, days: number, category: number];
type QuotaRow = [token: number, credit: number, cycle: StorePlan['quota_refill_cycle'], models: number[]];

/**
 * The first two rows must stay the starter and the pro plan, because seedHeldPlans takes them by
 * position. The numbers in the last list are model ids from the model table.
 */
const PLANS: [PlanRow, QuotaRow][] = [
  [
    [11, '入门版', '适合偶尔写作与生图', 19.9, 30, 1],
    [200, 100, 'monthly', [101, 102]],
  ],
  [
    [12, '专业版', '适合每天使用的创作者', 59, 30, 1],
    [800, 600, 'monthly', [102, 201, 203]],
  ],
  [
    [13, '团队年卡', '一年不间断，包含全部常用模型', 599, 365, 2],
    [12_000, 9000, 'monthly', [101, 102, 103, 104, 201, 202, 203, 301]],
  ],
  [
    [14, '永久基础包', '一次购买，长期有效', 99, 0, 2],
    [1000, 500, 'once', [101, 102, 202]],
  ],
  [
    [15, '内部体验', '由管理员开通的体验套餐', 0, 7, 0],
    [50, 50, 'once', [101, 203]],
  ],
];

export function seedStorePlans(seed: Seed): StorePlan[] {
  if (seed === 'empty') return [];
  const { models } = seedModels(seed);
  // Models come in the order of the model table, not of the ids given, and an id that isn't in the
  // table is dropped without an error.
  const planModels = (ids: number[]): PlanModel[] =>
    models.filter(({ id }) => ids.includes(id)).map(({ id, name, model_id }) => ({ id, name, model_id }));
  return PLANS.map(([[id, name, description, price, duration_days, category_id], [token, credit, cycle, ids]]) => ({
    id,
    name,
    description,
    price,
    currency: 'CNY',
    duration_days,
    token_quota: token,
    credit_quota: credit,
    quota_refill_cycle: cycle,
    models: planModels(ids),
    category: CATEGORIES.find((category) => category.id === category_id),
    category_id,
  }));
}

/**
 * Copies the quotas into the held plan, where grantPlan can raise them without touching the plan
 * on sale. A plan of 0 days, like 14, gets null as its end; only a monthly one gets a refill date,
 * 30 days ahead.
 */
function holdPlan(plan: StorePlan, id: number, source: UserPlan['source']): HeldPlan {
  return {
    id,
    plan_id: plan.id,
    plan_name: plan.name,
    description: plan.description,
    status: 'active',
    source,
    activated_at: new Date().toISOString(),
    expires_at: plan.duration_days ? daysFromNow(plan.duration_days) : null,
    token_granted: plan.token_quota,
    credit_granted: plan.credit_quota,
    quota_refill_cycle: plan.quota_refill_cycle,
    next_quota_refill_at: plan.quota_refill_cycle === 'monthly' ? daysFromNow(30) : undefined,
    policies: { allow_ai_video: true, video_quota_per_month: { limit: 100 } },
    models: plan.models,
  };
}

/** Plans of the demo account: one that it bought and still uses, and an old one from a redeem code. */
export function seedHeldPlans(): HeldPlan[] {
  const [starter, pro] = seedStorePlans('demo') as [StorePlan, StorePlan];
  // The dates are set after the spread, so they replace those of holdPlan. Both plans span 30
  // days: one from 5 days ago to 25 ahead, the other from 50 to 20 days ago.
  return [
    {
      ...holdPlan(pro, 1, 'purchase'),
      activated_at: daysFromNow(-5),
      expires_at: daysFromNow(25),
      next_quota_refill_at: daysFromNow(25),
    },
    {
      ...holdPlan(starter, 2, 'redeem'),
      status: 'expired',
      activated_at: daysFromNow(-50),
      expires_at: daysFromNow(-20),
      next_quota_refill_at: undefined,
    },
  ];
}

/** The account's plans with what is left of each. The plan that was opened last still has the most. */
function plansOf(account: Account): UserPlan[] {
  // The account has one balance per type for all its plans together. This copy is used up while it
  // is shared out; the account itself must not change here.
  const left = { ...account.plan };
  const quotaOf = (plan: HeldPlan, type: BalanceType): PlanQuota => {
    const granted = plan[`${type}_granted`];
    // With 900 token left, a newer plan of 800 is shown as full and an older one of 200 with 100
    // left and 100 consumed. A plan that isn't active gets nothing, so its whole grant shows as
    // consumed.
    const remaining = plan.status === 'active' ? Math.min(granted, left[type]) : 0;
    left[type] = round(left[type] - remaining);
    return { granted, consumed: round(granted - remaining), remaining };
  };
  // Sorts a copy, so the account keeps its own order. The dates are ISO texts of one format, which
  // sort as text the way they do in time.
  const newestFirst = account.plans.toSorted((a, b) => b.activated_at.localeCompare(a.activated_at));
  // The shares must be worked out in this order, since each call takes its part from the balance
  // that the next one sees. The map then brings them back to the order of the account.
  const quotas = new Map(
    newestFirst.map((plan) => [plan, { token: quotaOf(plan, 'token'), credit: quotaOf(plan, 'credit') }]),
  );
  return account.plans.map((plan) => ({ ...plan, quota_summary: quotas.get(plan) as UserPlan['quota_summary'] }));
}

/** Opens a plan, or prolongs one that is held and has an end, and grants what it brings. */
export function grantPlan(account: Account, plan: StorePlan, source: UserPlan['source']): HeldPlan {
  const held = account.plans.find(({ plan_id, status }) => plan_id === plan.id && status === 'active');
  // A held plan without an end isn't prolonged: a second one is opened beside it.
  const opened = held?.expires_at ? held : holdPlan(plan, newId(), source);
  if (opened === held) {
    // Counts from the old end, not from today, so no days are lost: 25 days left and 30 bought
    // make 55.
    held.expires_at = new Date(Date.parse(held.expires_at as string) + plan.duration_days * DAY_MS).toISOString();
    // The grant has to grow along with the balance, because plansOf shows no more than the grant
    // as remaining.
    held.token_granted += plan.token_quota;
    held.credit_granted += plan.credit_quota;
  } else {
    account.plans.unshift(opened);
  }
  // The balance rises by one quota of the plan, whether it was opened or prolonged.
  for (const type of BALANCE_TYPES) {
    const amount = plan[`${type}_quota`];
    account.plan[type] = round(account.plan[type] + amount);
    writeLog(account, { type, amount, changeType: 'plan_grant', remark: plan.name });
  }
  return opened;
}

/** Ends a plan; what was left of it goes. */
export function endPlan(account: Account, plan: HeldPlan, status: 'expired' | 'revoked'): void {
  // Read while the plan is still active: once the status below is set, plansOf would report
  // nothing left and the balance would keep the remainder.
  const quota = plansOf(account).find(({ id }) => id === plan.id)?.quota_summary;
  for (const type of BALANCE_TYPES) account.plan[type] = round(account.plan[type] - (quota?.[type].remaining ?? 0));
  plan.status = status;
}

export function settlePlans(account: Account): void {
  for (const plan of account.plans) {
    // A plan without an end is never over.
    const isOver = plan.expires_at !== null && Date.parse(plan.expires_at) <= Date.now();
    // Ending a plan changes its status, so a second run takes nothing more. Each call works out
    // the shares anew, which keeps several plans that end together from taking the same remainder.
    if (plan.status === 'active' && isOver) endPlan(account, plan, 'expired');
  }
}

/**
 * The first route depends on the account; the second only asks that there is one and lists every
 * plan, even those that can't be ordered.
 */
export const planRoutes: Routes = {
  'GET /api/client/my-plans': (call) => ({ plans: plansOf(accountOf(call)) }),
  'GET /api/client/plans': forSignedIn((call) => ({ plans: call.state.data.store_plans })),
};
