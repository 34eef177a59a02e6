// What is said of a plan that the account holds or held.
import type { BalanceType, UserPlan } from '#common/cloud/account';
import { entryOf } from '#common/loose';
import { formatDay } from '#shell/format';
import { formatRemaining, severityOf } from '#shell/layout/expiry';
import { type Fact, grantFacts, refillLabel } from '../planTexts';

/**
 * A status without a `kind` has only its label, and three of them share one wording.
 */
const STATUSES: Record<string, { label: string; kind?: 'success' | 'error' }> = {
  active: { label: '生效中', kind: 'success' },
  expired: { label: '已过期' },
  revoked: { label: '已撤销', kind: 'error' },
  invalid: { label: '已失效' },
  inactive: { label: '已失效' },
  disabled: { label: '已失效' },
};

const SOURCES = { purchase: '购买', redeem: '兑换码', admin: '后台发放', register: '注册赠送', upgrade: '升级' };

/**
 * Any other severity finds no entry here and leaves the text without a tone.
 */
const SEVERITY_TONES = { danger: 'text-error', warn: 'text-warning' };

export const statusOf = ({ status }: UserPlan) => entryOf(STATUSES, status) ?? { label: status };

/** Unlike the store and the expiry notice, this also looks at the end: the cloud may not have noticed it yet. */
export function isActivePlan({ status, expires_at }: UserPlan, now = Date.now()) {
  // An end that does not parse gives NaN, and NaN > now is false, so such a plan is not active. No
  // end at all means that it does not run out.
  return status === 'active' && (!expires_at || Date.parse(expires_at) > now);
}

function remainingText(plan: UserPlan, left: number) {
  // These two statuses win over the date: a plan revoked with 48 hours left reads 已撤销, not 还剩 2 天.
  if (plan.status === 'expired' || plan.status === 'revoked') return statusOf(plan).label;
  // This must come before the comparison, where NaN would fall through to 已过期.
  if (Number.isNaN(left)) return '-';
  return left > 0 ? formatRemaining(left) : '已过期';
}

function validityOf(plan: UserPlan, now: number): Fact {
  const { expires_at, activated_at } = plan;
  if (!expires_at) {
    return { label: '有效期', value: '永久有效', tip: activated_at ? `开通于 ${formatDay(activated_at)}` : undefined };
  }
  const left = Date.parse(expires_at) - now;
  // Severity is asked only for an active plan, so `left` is above zero there. Others are greyed,
  // even with time left.
  const tone = isActivePlan(plan, now) ? entryOf(SEVERITY_TONES, severityOf(left)) : 'text-tertiary';
  return { label: '剩余', value: remainingText(plan, left), tone, tip: `到期：${formatDay(expires_at)}` };
}

/**
 * The validity comes second, which the test relies on. Grants of zero and a missing next refill
 * add no row.
 */
export function factsOf(plan: UserPlan, labels: Record<BalanceType, string>, now = Date.now()): Fact[] {
  return [
    { label: '来源', value: entryOf(SOURCES, plan.source) ?? plan.source },
    validityOf(plan, now),
    ...grantFacts({ token: plan.token_granted, credit: plan.credit_granted }, labels),
    { label: '续充', value: refillLabel(plan.quota_refill_cycle) },
    ...(plan.next_quota_refill_at ? [{ label: '下次续充', value: formatDay(plan.next_quota_refill_at) }] : []),
  ];
}
