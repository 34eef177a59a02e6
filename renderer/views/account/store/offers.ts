// What the store offers to a user who holds certain plans.
import type { UserPlan } from '#common/cloud/account';
import type { StorePlan } from '#common/cloud/store';

export interface Offer {
  canPurchase: boolean;
  purchaseLabel: string;
  /** The user's own copy of this plan */
  held?: UserPlan;
  /** Present where the user can upgrade to this plan */
  upgradeFrom?: UserPlan;
}

export function offerOf(plan: StorePlan, userPlans: UserPlan[]): Offer {
  const active = userPlans.filter(({ status }) => status === 'active');
  const held = active.find(({ plan_id }) => Number(plan_id) === Number(plan.id));
  if (!(Number(plan.price) > 0)) return { canPurchase: false, purchaseLabel: '不可在线购买', held };
  if (held) return { canPurchase: true, purchaseLabel: held.expires_at ? '续费' : '再次购买', held };
  const [upgradeFrom] = active;
  return { canPurchase: true, purchaseLabel: upgradeFrom ? '新购此套餐' : '立即购买', upgradeFrom };
}

export function planCategories(plans: StorePlan[]) {
  const named = plans.flatMap(({ category }) => (category?.id && category.name ? [category] : []));
  const byId = new Map(named.map((category) => [category.id, category]));
  return [...byId.values()].sort((a, b) => (a.sort_order ?? 0) - (b.sort_order ?? 0) || a.id - b.id);
}
