// Plans on sale, orders, top-ups, redeem codes and the balance log.
import type { BalanceType, PlanModel } from './account';

export interface StorePlan {
  id: number;
  name: string;
  description?: string;
  /** 0: not for sale online. */
  price: number;
  currency: string;
  /** 0: permanent. */
  duration_days: number;
  token_quota: number;
  credit_quota: number;
  quota_refill_cycle: 'monthly' | 'once';
  models: PlanModel[];
  category?: { id: number; name: string; sort_order: number };
  /** 0: none. */
  category_id: number;
}

export type OrderStatus = 'pending' | 'paid' | 'closed' | 'expired' | 'failed' | 'refunded';

export interface PaymentOrder {
  order_no: string;
  /** What the QR code holds. */
  code_url: string;
  amount: number;
  currency: string;
  status: OrderStatus;
  order_type: 'purchase' | 'renew' | 'upgrade' | 'recharge';
  expires_at: string;
  /** Present once what was bought is granted. */
  paid_at?: string;
  /** An open order of the same kind was handed back. */
  reused: boolean;
  plan?: { name: string; duration_days: number };
  recharge?: { base_amount: number; bonus_amount: number; total_amount: number };
}

export interface BonusRule {
  threshold: number;
  bonus: number;
}

export interface RechargePackage {
  id: number;
  balance_type: BalanceType;
  pay_amount: number;
  base_amount: number;
  bonus_amount: number;
  title?: string;
}

export interface RechargeConfig {
  enabled: boolean;
  min_amount: number;
  /** Units per yuan, and bonuses in rising order of which the last one reached wins. */
  token: { ratio: number; bonus_rules: BonusRule[] };
  credit: { ratio: number; bonus_rules: BonusRule[] };
  packages: RechargePackage[];
}

export interface RedeemReward {
  token?: number;
  credit?: number;
  plan_id?: number;
  user_plan_id?: number;
  /** The plan is no longer offered, and nothing was granted. */
  plan_archived?: boolean;
}

export interface BalanceLogEntry {
  id: number;
  balance_type: BalanceType;
  /** `register_bonus`, `redeem`, `plan_grant`, `usage`, `admin_adjust`, or a word to be shown as it is. */
  change_type: string;
  change_amount: number;
  balance_after: number;
  /** For `usage` the first word is `chat`, `image`, `embedding`, `matting` or `video`. */
  remark: string;
  created_at: string;
}
