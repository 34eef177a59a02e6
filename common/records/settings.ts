/** Every setting, and whether it is a secret, which the store keeps encrypted. */
const IS_SECRET = {
  aivideo_optimize_model_id: false,
  aivideo_optimize_provider_id: false,
  backup_auto_interval: false,
  backup_last_auto: false,
  backup_max_count: false,
  cloud_embedding_model: false,
  gallery_backfill_done: false,
  i2p_concurrency: false,
  i2p_output_lang: false,
  i2p_style_preset: false,
  i2p_vision_model_id: false,
  i2p_vision_provider_id: false,
  imageedit_model_id: false,
  imageedit_provider_id: false,
  imagegen_model_id: false,
  imagegen_optimize_model_id: false,
  imagegen_optimize_provider_id: false,
  imagegen_provider_id: false,
  imagegen_tier_id: false,
  model_usage_hints: false,
  quick_prompt_direct_send: false,
  temperature: false,
  vector_api_base: false,
  vector_api_key: true,
  vector_model: false,
  vector_source: false,
  vector_type: false,
  window_close_behavior: false,
};

export type SettingKey = keyof typeof IS_SECRET;

/** All are texts, and each is missing until it is set. */
export type Settings = Partial<Record<SettingKey, string>>;

export function isSecretSetting(key: SettingKey): boolean {
  return IS_SECRET[key] === true; // a store may hold others
}

type BeginningOf<Key> = Key extends `${infer Beginning}_model_id` ? Beginning : never;

/** What a remembered model is for. It has two keys that begin so, for its service and itself. */
export type RememberedModel = BeginningOf<SettingKey>;
