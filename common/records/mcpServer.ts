/** A tool as its server describes it, or already in the form that models get (`parameters`). */
export interface McpTool {
  name: string;
  description?: string;
  inputSchema?: Record<string, unknown>;
  parameters?: Record<string, unknown>;
}

/** A local program whose tools agents can use. */
export interface McpServer {
  id: string;
  name: string;
  command: string;
  args: string[];
  /** Laid over the application's own environment. */
  env: Record<string, string>;
  enabled: boolean;
  /** As the server listed them when it last ran. */
  tools: McpTool[];
  created_at: string;
}

export type McpServerInput = Pick<McpServer, 'name' | 'command'> & Partial<Pick<McpServer, 'args' | 'env'>>;
/** What is left out stays as it is. */
export type McpServerUpdate = Partial<Omit<McpServer, 'id' | 'created_at'>>;
