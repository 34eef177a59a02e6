// Redeem codes and the balance log.
import type { BalanceType } from '#common/cloud/account';
import type { BalanceLogEntry, RedeemReward } from '#common/cloud/store';
import type { Account } from '../accounts';
import type { Call, Routes } from '../http/call';
import { Refusal } from '../http/errors';
import { isText } from '../http/fields';
import { pageOf } from '../http/lists';
import type { Seed } from '../state';
import { balanceOf, book, round } from '../wallet';
import { grantPlan } from './plans';
import { accountOf } from './signIn';

/**
 * 45 entries over 30 days put one every 16 hours.
 */
const LOG_LENGTH = 45;
const LOG_DAYS = 30;

export interface RedeemCode {
  code: string;
  token: number;
  credit: number;
  /** 0: none. */
  plan_id: number;
  /** Its plan is no longer offered. */
  archived: boolean;
}

export function seedRedeemCodes(seed: Seed): RedeemCode[] {
  if (seed === 'empty') return [];
  const nothing = { token: 0, credit: 0, plan_id: 0, archived: false };
  return [
    { ...nothing, code: 'DEMO-TOKEN', token: 100 },
    { ...nothing, code: 'DEMO-CREDIT', credit: 50 },
    { ...nothing, code: 'DEMO-PLAN', plan_id: 11 },
    { ...nothing, code: 'DEMO-OLD', plan_id: 10, archived: true },
  ];
}

/**
 * Takes a code in any case and with blanks around it: " demo-token " finds DEMO-TOKEN. What is
 * spent is remembered per account, so another account can redeem the same code. An unknown code is
 * refused with 404, a repeated one with 422.
 */
function redeem(call: Call): { reward: RedeemReward } {
  const account = accountOf(call);
  const code = call.fields({ code: isText }).code.trim().toUpperCase();
  const { data } = call.state;
  const found = data.redeem_codes.find((one) => one.code.toUpperCase() === code);
  if (!found) throw new Refusal(404, '兑换码不存在');
  if (account.redeemed.has(code)) throw new Refusal(422, '兑换码已使用', { details: { code: ['兑换码已使用'] } });
  // From here the code counts as used, also when its plan proves to be archived below.
  account.redeemed.add(code);

  const plan = data.store_plans.find(({ id }) => id === found.plan_id);
  // A plan that is archived or missing from the store ends it here, with nothing booked or
  // granted. Codes without a plan have id 0, which skips the search's result, so they go on.
  if (found.archived || (found.plan_id && !plan)) return { reward: { plan_id: found.plan_id, plan_archived: true } };
  // Names only what was given: DEMO-TOKEN answers { token: 100 } with no credit or plan fields.
  const reward: RedeemReward = {};
  for (const type of ['token', 'credit'] as const) {
    if (!found[type]) continue;
    reward[type] = found[type];
    book(account, { type, amount: found[type], changeType: 'redeem', remark: `兑换码 ${found.code}` });
  }
  if (plan) {
    reward.plan_id = plan.id;
    reward.user_plan_id = grantPlan(account, plan, 'redeem').id;
  }
  return { reward };
}

/**
 * The amount carries its sign: usage is negative, income positive.
 */
type Change = [type: BalanceType, changeType: string, amount: number, remark: string];

/** Newest first. Usage repeats, and in between something comes in. */
const USAGE: Change[] = [
  ['token', 'usage', -0.86, 'chat DeepSeek Chat'],
  ['credit', 'usage', -4, 'image GPT Image 2'],
  ['token', 'usage', -0.02, 'embedding 向量 Small'],
  ['credit', 'usage', -0.5, 'matting'],
  ['credit', 'usage', -10, 'video Seedance Lite'],
];
const INCOME: Change[] = [
  ['token', 'plan_grant', 800, '专业版'],
  ['credit', 'plan_grant', 600, '专业版'],
  ['token', 'redeem', 100, '兑换码 WELCOME'],
  ['credit', 'admin_adjust', 20, '活动补偿'],
  ['token', '充值', 300, '订单 TK1001'],
  ['token', 'register_bonus', 50, '注册奖励'],
  ['credit', 'register_bonus', 20, '注册奖励'],
];

/** Entries of the last month that lead to the balances which the account has. */
export function seedLog(account: Account): BalanceLogEntry[] {
  // Starts at today's balances and walks into the past. If tokens stand at 100 and the newest
  // change is -0.86, that entry ends at 100 and the next older token entry at 100.86. Each type is
  // tracked by itself.
  const after = { token: balanceOf(account, 'token'), credit: balanceOf(account, 'credit') };
  return Array.from({ length: LOG_LENGTH }, (_, index) => {
    // Indexes 5, 11 and so on to 41 are income: seven entries, which use each row of INCOME once.
    const isIncome = index % 6 === 5;
    const rows = isIncome ? INCOME : USAGE;
    // Usage skips the income places in its count, so its rows go round without a gap: index 4
    // takes row 4, index 5 is income, index 6 takes row 0.
    const [balance_type, change_type, change_amount, remark] = rows[
      (isIncome ? Math.floor(index / 6) : index - Math.floor(index / 6)) % rows.length
    ] as Change;
    const balance_after = after[balance_type];
    after[balance_type] = round(balance_after - change_amount);
    // The ids fall from 45 to 1 as the entries grow older. The half step puts the newest 8 hours
    // back rather than at this very moment.
    return {
      id: LOG_LENGTH - index,
      balance_type,
      change_type,
      change_amount,
      balance_after,
      remark,
      created_at: new Date(Date.now() - (index + 0.5) * (LOG_DAYS / LOG_LENGTH) * 24 * 3600 * 1000).toISOString(),
    };
  });
}

function listLog(call: Call): { data: BalanceLogEntry[]; last_page: number } {
  const { log } = accountOf(call);
  // A filter that is absent or empty lets everything through; given both, an entry must fit both.
  const [balanceType, changeType] = [call.query.get('balance_type'), call.query.get('change_type')];
  const found = log.filter(
    (entry) =>
      (!balanceType || entry.balance_type === balanceType) && (!changeType || entry.change_type === changeType),
  );
  const { rows, lastPage } = pageOf(call, found, 20);
  return { data: rows, last_page: lastPage };
}

export const balanceRoutes: Routes = {
  'POST /api/client/redeem': redeem,
  'GET /api/client/balance-logs': listLog,
};
