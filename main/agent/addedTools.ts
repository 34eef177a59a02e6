// The tools that the user has added to an agent, and what a call of each of them runs.
import type { FunctionDef } from '../../common/records/skill.js';
import { callMcpTool } from './mcpProcesses.js';
import { getMcpServer } from './mcpServers.js';
import { executeSkillSandbox } from './scriptRunner.js';
import { listSkills } from './skills.js';
import { CORE_TOOL_NAMES, mcpToolToOpenAIFunction } from './toolCatalogue.js';
import type { ToolContext, ToolSelection } from './toolContext.js';

interface AddedTool {
  definition: FunctionDef;
  run(args: Record<string, unknown>, context: ToolContext): Promise<unknown>;
}

export function enabledSkills(skillIds: string[]) {
  return listSkills().filter(({ id, enabled }) => enabled && skillIds.includes(id));
}

export function enabledMcpServers(mcpIds: string[]) {
  return mcpIds.flatMap((id) => {
    const server = getMcpServer(id);
    return server?.enabled ? [server] : [];
  });
}

function skillTools(skillIds: string[]): AddedTool[] {
  return enabledSkills(skillIds).map(({ function_def, implementation }) => ({
    definition: function_def,
    async run(args, { workspace, signal }) {
      const { success, result, error } = await executeSkillSandbox(implementation, args, workspace, undefined, signal);
      return success ? result : { error };
    },
  }));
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

/**
 * In the order in which they are offered. Of several tools with one name the first counts, so that the one sent to the
 * model is the one that runs.
 */
export function addedTools({ skillIds, mcpIds }: ToolSelection): { fromSkills: AddedTool[]; fromMcp: AddedTool[] } {
  const taken = new Set<string | undefined>([undefined, '', 'use_skill', ...CORE_TOOL_NAMES]);
  const isFirst = ({ definition: { name } }: AddedTool) => !taken.has(name) && Boolean(taken.add(name));
  return { fromSkills: skillTools(skillIds).filter(isFirst), fromMcp: mcpTools(mcpIds).filter(isFirst) };
}
