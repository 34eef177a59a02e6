export type ToolApprovalMode = 'off' | 'destructive' | 'all';

/** An agent. */
export interface Bot {
  id: string;
  name: string;
  description: string;
  model_provider_id: string | null;
  model_id: string;
  persona_id: string | null;
  /** 1: answers from the knowledge base alone. */
  kb_only: number;
  kb_category_ids: string[];
  skill_ids: string[];
  mcp_ids: string[];
  /** Folder names of prompt skills; an empty list stands for every enabled one. */
  prompt_skill_dirs: string[];
  tool_approval: ToolApprovalMode;
  enable_image_gen: number;
  created_at: string;
  updated_at: string;
}

type BotFields = Omit<Bot, 'id' | 'created_at' | 'updated_at'>;
export type BotInput = Pick<Bot, 'name'> & Partial<BotFields>;
/** What is left out stays as it is; null clears a reference. */
export type BotUpdate = Partial<BotFields>;
