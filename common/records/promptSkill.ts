/** A folder of instructions that agents load on demand. */
export interface PromptSkill {
  id: string;
  name: string;
  description: string;
  /** Names the skill in agents' lists. */
  dirName: string;
  enabled: boolean;
}

/** A skill that a market offers. The second market names no more than the required fields. */
export interface MarketSkill {
  name: string;
  description: string;
  slug: string;
  /** Where its archive is downloaded. */
  url: string;
  version?: string;
  author?: string;
  downloads?: number;
  stars?: number;
  score?: number;
  updated_at?: number | string;
  source: 'skillhub' | 'cocoloop';
}

export interface MarketSearchResult {
  results: MarketSkill[];
  total: number;
}

export type SkillInstallResult = { success: true; name: string } | { success: false; error: string };
