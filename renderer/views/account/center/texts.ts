// What the user centre says of prices, rewards and new passwords.
import type { BalanceType, BillingRule } from '#common/cloud/account';
import type { RedeemReward } from '#common/cloud/store';
import { formatAmount } from '#shell/amounts';
import { BALANCE_TYPES } from '../planTexts';

type Labels = Record<BalanceType, string>;

/** Prices stand as the cloud tells them: many are far below a hundredth. */
export function priceText(rule: BillingRule, labels: Labels) {
  const perMillion = (label: string) => `${rule.input_price} / ${rule.output_price} ${label} / M tokens`;
  if (rule.billing_type === 'token') return perMillion(labels.token);
  return rule.model_type === 'chat' ? perMillion(labels.credit) : `${rule.credit_per_call} ${labels.credit}/次`;
}

export function rewardTexts(reward: RedeemReward, labels: Labels): string[] {
  const granted = BALANCE_TYPES.filter((type) => Number(reward[type]) > 0);
  const texts = granted.map((type) => `${labels[type]} +${formatAmount(reward[type])}`);
  const plan = reward.plan_id ? `套餐 #${reward.plan_id}` : '套餐';
  if (reward.user_plan_id) return [...texts, `${plan} 已开通`];
  return reward.plan_archived ? [...texts, `${plan} 已归档，未发放`] : texts;
}

/** Empty where the new password will do. */
export function passwordFault(newPassword: string, confirmation: string) {
  if (newPassword !== confirmation) return '两次密码不一致';
  return newPassword.length < 6 ? '密码至少 6 位' : '';
}
