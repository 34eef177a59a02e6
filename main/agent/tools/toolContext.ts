/** What a turn offers to its model. */
export interface ToolSelection {
  skillIds: string[];
  mcpIds: string[];
  /** Empty: every enabled prompt skill. */
  promptSkillDirs: string[];
  kbCategoryIds: string[];
  enableImageGen: boolean;
}

/** Where and for whom a tool runs. */
export interface ToolContext {
  selection: ToolSelection;
  conversationId: string;
  requestId: string;
  signal: AbortSignal;
  workspace: string;
}
