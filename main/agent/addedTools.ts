// The tools that the user has added to an agent, and what a call of each of them runs.
import type { FunctionDefinition } from './callLLM.js';
import { callMcpTool } from './mcpProcesses.js';
import { getMcpServer } from './mcpServers.js';
import { CORE_TOOL_NAMES, mcpToolToOpenAIFunction } from './toolCatalogue.js';
import type { ToolContext, ToolSelection } from './toolContext.js';

export interface AddedTool {
  definition: FunctionDefinition;
  run(args: Record<string, unknown>, context: ToolContext): Promise<unknown>;
}

export function enabledMcpServers(mcpIds: string[]) {
  return mcpIds.flatMap((id) => {
    const server = getMcpServer(id);
    return server?.enabled ? [server] : [];
  });
}

function mcpTools(mcpIds: string[]): AddedTool[] {
  return enabledMcpServers(mcpIds).flatMap(({ id, tools }) =>
    tools.map((tool) => ({
      definition: mcpToolToOpenAIFunction(tool),
      run: (args, { signal }) =>
        callMcpTool(id, tool.name, args, { signal }).catch((error: Error) => ({
          error: `MCP tool ${tool.name} failed: ${error.message}`,
        })),
    })),
  );
}

/** Of several tools with one name the first counts, so that the one sent to the model is the one that runs. */
export function addedTools({ mcpIds }: ToolSelection): { fromMcp: AddedTool[] } {
  const taken = new Set([...CORE_TOOL_NAMES, 'use_skill']);
  const isFirst = ({ definition }: AddedTool) => {
    const name = definition?.name;
    return Boolean(name) && !taken.has(name) && Boolean(taken.add(name));
  };
  return { fromMcp: mcpTools(mcpIds).filter(isFirst) };
}
