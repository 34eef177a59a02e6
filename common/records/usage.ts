/**
 * Token and call counts, shared by a per-model record and a per-provider one that nests its
 * models' records.
 */
interface TokenCounts {
  prompt_tokens: number;
  completion_tokens: number;
  total_tokens: number;
  call_count: number;
}

export interface ModelUsageStats extends TokenCounts {
  model: string;
}

export interface ProviderUsageStats extends TokenCounts {
  provider_id: string;
  provider_name: string;
  /** Largest total first. */
  models: ModelUsageStats[];
}
