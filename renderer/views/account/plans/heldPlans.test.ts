/*
 * Checks what is said of held plans at a fixed time, and which policies get a badge. Each row of
 * the table gives a status and an end, then whether the plan is active, its validity text and the
 * colour.
 */
import { expect, test } from 'vitest';
import type { UserPlan } from '#common/cloud/account';
import { factsOf, isActivePlan } from './heldPlans';
import { policyBadges } from './policies';

const NOW = Date.parse('2026-03-01T00:00:00Z');
const inHours = (hours: number) => new Date(NOW + hours * 3_600_000).toISOString();

// 'never' is no date, so such a plan is not active and shows a dash. A disabled plan keeps its
// remaining time, while a revoked one shows its status instead.
test.each([
  ['active', null, true, '永久有效', undefined],
  ['active', inHours(7 * 24), true, '还剩 7 天', undefined],
  ['active', inHours(3 * 24), true, '还剩 3 天', 'text-warning'],
  ['active', inHours(1.5), true, '还剩 1 小时', 'text-error'],
  ['active', inHours(-24), false, '已过期', 'text-tertiary'],
  ['active', 'never', false, '-', 'text-tertiary'],
  ['revoked', inHours(48), false, '已撤销', 'text-tertiary'],
  ['disabled', inHours(48), false, '还剩 2 天', 'text-tertiary'],
])('a plan that is %s until %s', (status, expires_at, isActive, text, tone) => {
  const plan = { status, expires_at } as UserPlan;
  const [, validity] = factsOf(plan, { token: '金币', credit: '积分' }, NOW);
  expect([isActivePlan(plan, NOW), validity?.value, validity?.tone]).toEqual([isActive, text, tone]);
});

test('policies that give nothing have no badge, and unknown ones go by their key', () => {
  const badges = policyBadges({
    allow_image_gen: true,
    chat_quota_per_day: 0,
    max_context_messages: 0,
    allow_custom_provider: false,
    note: '',
    constructor: 1.5,
    seats: { limit: 5 },
    regions: ['north'],
  });
  // 'constructor' is a name that plain objects inherit, so a careless label lookup would find a
  // function there.
  expect(badges.map(({ text }) => text)).toEqual([
    'AI 生图: 可用',
    '上下文: 0',
    'constructor: 1.50',
    'seats: 5',
    'regions: 已配置',
  ]);
});
