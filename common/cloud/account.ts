// What the cloud answers about sign-in and about the signed-in account.

export type BalanceType = 'token' | 'credit';

export interface CloudUser {
  id: number;
  username: string;
  nickname?: string;
  email?: string;
}

export interface LoginAnswer {
  token: string;
  user: CloudUser;
}

export interface RegisterBonus {
  granted: boolean;
  token?: number;
  credit?: number;
  plan_id?: number | null;
  /** Present once the plan is open. */
  user_plan_id?: number;
  /** Only when nothing was granted: `device_already_granted`, `ip_daily_limit` or another word. */
  reason?: string;
}

export interface RegisterAnswer extends LoginAnswer {
  bonus?: RegisterBonus;
}

export interface CloudModel {
  /** The cloud record's number, sent back as `cloud_model_id`. */
  id: number;
  /** Several providers may offer the same one. */
  model_id: string;
  name: string;
  type: 'chat' | 'vision' | 'image' | 'embedding' | 'video' | 'rerank' | 'tts' | 'asr';
  provider_name: string;
  provider_type: string;
}

/** Rights and limits of an account. */
export interface CloudPermissions {
  allow_custom_provider: boolean;
  allow_custom_embedding: boolean;
  allow_custom_video_provider: boolean;
  allow_custom_matting_provider: boolean;
  allow_ai_video: boolean;
  allow_image_gen: boolean;
  allow_knowledge_base: boolean;
  allow_image_matting: boolean;
  inspiration_uploader: boolean;
  video_quota_per_day: number;
  video_quota_per_month: number;
  image_matting_quota_per_month: number;
  max_context_messages: number;
}

/** What an account may do unless the cloud says otherwise. */
export const DEFAULT_PERMISSIONS: Readonly<CloudPermissions> = {
  allow_custom_provider: false,
  allow_custom_embedding: true,
  allow_custom_video_provider: false,
  allow_custom_matting_provider: false,
  allow_ai_video: false,
  allow_image_gen: true,
  allow_knowledge_base: true,
  allow_image_matting: true,
  inspiration_uploader: false,
  video_quota_per_day: 0,
  video_quota_per_month: 0,
  image_matting_quota_per_month: 100,
  max_context_messages: 50,
};

export interface CloudBalance {
  type: BalanceType;
  amount: number;
}

export interface UsageCounter {
  used: number;
  limit: number;
  unlimited: boolean;
}

export interface CloudQuotas {
  /** `total` is `wallet` and `plan` together. */
  balances: Record<BalanceType, { wallet: number; plan: number; total: number }>;
  policies: CloudPermissions;
  usage_counters: Record<string, UsageCounter>;
}

/** What a model costs. Video models have none: their prices stand in the video catalogue. */
export interface BillingRule {
  cloud_model_id: number;
  model_id: string;
  model_name: string;
  model_type: CloudModel['type'];
  /** The balance that is charged. */
  billing_type: BalanceType;
  /** Per million tokens. */
  input_price: number;
  output_price: number;
  /** Per picture. */
  credit_per_call: number;
}

/** A model as plans name it. */
export interface PlanModel {
  id: number;
  name: string;
  model_id: string;
}

export interface PlanQuota {
  granted: number;
  consumed: number;
  remaining: number;
}

/** A plan that the account holds or held. */
export interface UserPlan {
  id: number;
  plan_id: number;
  plan_name: string;
  description?: string;
  status: 'active' | 'expired' | 'revoked' | 'disabled';
  source: 'purchase' | 'redeem' | 'admin' | 'register' | 'upgrade';
  activated_at: string;
  /** Null: permanent. */
  expires_at: string | null;
  token_granted: number;
  credit_granted: number;
  quota_refill_cycle: 'monthly' | 'once';
  next_quota_refill_at?: string;
  quota_summary: Record<BalanceType, PlanQuota>;
  policies: Record<string, boolean | number | string | { limit: number }>;
  models: PlanModel[];
}
