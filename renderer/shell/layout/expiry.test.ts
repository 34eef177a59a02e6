/*
 * Checks which plan findExpiry picks and how it words and grades the time left. The clock is
 * pinned at 0, so the hours given to a plan are also the hours it has left.
 */
import { expect, test } from 'vitest';
import type { UserPlan } from '#common/cloud/account';
import { findExpiry } from './expiry';

const plan = (hours: number | null, status = 'active') =>
  ({
    status,
    plan_name: '专业版',
    expires_at: hours === null ? null : new Date(hours * 3_600_000).toISOString(),
  }) as UserPlan;

// 71 hours floor to 2 days and, being under 72, are danger. The expired plan is filtered out
// before sorting, while the active one at -1 sorts first and so silences the one at 30.
test.each([
  {
    why: 'the plan that ends first',
    plans: [plan(167), plan(71), plan(1, 'expired')],
    notice: ['还剩 2 天', 'danger'],
  },
  { why: 'days while there are some', plans: [plan(167)], notice: ['还剩 6 天', 'warn'] },
  { why: 'hours on the last day', plans: [plan(23.9)], notice: ['还剩 23 小时', 'danger'] },
  { why: 'a minute at least', plans: [plan(1 / 180)], notice: ['还剩 1 分钟', 'danger'] },
  { why: 'nothing a week before', plans: [plan(168)], notice: undefined },
  { why: 'nothing for a permanent plan', plans: [plan(null)], notice: undefined },
  { why: 'nothing behind a plan that has just ended', plans: [plan(-1), plan(30)], notice: undefined },
])('names $why', ({ plans, notice }) => {
  const found = findExpiry(plans, 0);
  expect(found ? [found.remaining, found.severity] : undefined).toEqual(notice);
});
