// The tools that the user has added to an agent, and what a call of each of them runs.
import { messageOf } from '#common/errors';
import type { FunctionDef } from '#common/records/skill';
import { executeSkillSandbox } from '../function-skills/scriptRunner';
import { listSkills } from '../function-skills/skills';
import { callMcpTool } from '../mcp/mcpProcesses';
import { getMcpServer } from '../mcp/mcpServers';
import { getWorkspaceDir } from '../workspace/workspace';
import { CORE_TOOL_NAMES } from './coreTools';
import { toReadableAnswer } from './serverAnswers';
import { mcpToolToOpenAIFunction } from './toolCatalogue';
import type { ToolContext, ToolSelection } from './toolContext';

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
      async run(args, { conversationId, signal }) {
        try {
          const answer = await callMcpTool(id, tool.name, args, { signal });
          return await toReadableAnswer(answer, tool.name, getWorkspaceDir(conversationId));
        } catch (error) {
          return { error: `MCP tool ${tool.name} failed: ${messageOf(error)}` };
        }
      },
    })),
  );
}

/**
 * In the order in which they are offered. Of several tools with one name the first counts, so that the one sent to the
 * model is the one that runs.
 */
export function addedTools({ skillIds, mcpIds }: ToolSelection): { fromSkills: AddedTool[]; fromMcp: AddedTool[] } {
  const taken = new Set<string | undefined>([undefined, '', ...CORE_TOOL_NAMES]);
  const isFirst = ({ definition: { name } }: AddedTool) => !taken.has(name) && Boolean(taken.add(name));
  return { fromSkills: skillTools(skillIds).filter(isFirst), fromMcp: mcpTools(mcpIds).filter(isFirst) };
}
