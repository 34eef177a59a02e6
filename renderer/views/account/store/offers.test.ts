/*
 * Checks offerOf against plans held in different states, and planCategories against repeated and
 * incomplete categories.
 */
import { expect, test } from 'vitest';
import type { UserPlan } from '#common/cloud/account';
import type { StorePlan } from '#common/cloud/store';
import { offerOf, planCategories } from './offers';

/**
 * Active, yet with an expiry date in the past: offerOf goes by the status alone, so such a plan
 * still counts as held.
 */
const held = (id: number, plan_id: unknown, more = {}) =>
  ({ id, plan_id, status: 'active', expires_at: '2020-01-01T00:00:00Z', ...more }) as UserPlan;

// The plan on offer has id 12, and a held plan_id of '12' must match it too. In the last row the
// revoked plan is passed over, so the first active one, 2, is what the user upgrades from.
test.each([
  { price: 0, plans: [held(1, 11)], label: '不可在线购买' },
  { price: 59, plans: [held(1, 12, { status: 'expired' })], label: '立即购买' },
  { price: 59, plans: [held(1, 11), held(2, '12')], label: '续费' },
  { price: 59, plans: [held(1, 12, { expires_at: null })], label: '再次购买' },
  { price: 59, plans: [held(1, 10, { status: 'revoked' }), held(2, 11), held(3, 13)], label: '新购此套餐', from: 2 },
])('$label', ({ price, plans, label, from }) => {
  const offer = offerOf({ id: 12, price } as StorePlan, plans);
  expect([offer.purchaseLabel, offer.canPurchase, offer.upgradeFrom?.id]).toEqual([label, price > 0, from]);
});

test('categories stand once each, by their order and then their id', () => {
  // The later entry with id 3 replaces the earlier one, name and order alike. A category without
  // sort_order counts as 0.
  const plans = [
    { id: 3, name: '旧名', sort_order: 0 },
    { id: 2, name: '乙', sort_order: 1 },
    { id: 3, name: '丙', sort_order: 1 },
    { id: 4, name: '甲' },
    { id: 5, name: '' },
    undefined,
  ].map((category) => ({ category }) as StorePlan);
  expect(planCategories(plans).map(({ name }) => name)).toEqual(['甲', '乙', '丙']);
});
