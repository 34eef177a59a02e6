// Which tools a turn offers, and what a call of each of them runs.

import type { ToolCall } from '#common/chat';
import { messageOf } from '#common/errors';
import { listOf, membersOf } from '#common/loose';
import { fileNameOf } from '#common/paths';
import type { PromptSkill } from '#common/records/promptSkill';
import type { FunctionDef } from '#common/records/skill';
import { throwIfAborted } from '#main/core/abort';
import type { ToolDefinition } from '#main/models/callLLM';
import { toSentToolName } from '#main/models/toolNames';
import { getWorkspaceDir } from '../workspace/workspace';
import { addedTools } from './addedTools';
import { executeCoreToolCall, isCoreTool, isCoreToolOffered, unknownTool } from './coreTools';
import { coreToolDefs, normalizeFunctionSchema, useSkillTool, withoutPlaceholder } from './toolCatalogue';
import type { ToolContext, ToolSelection } from './toolContext';

type Args = Record<string, unknown>;

export function buildToolsList(selection: ToolSelection, promptSkills: PromptSkill[]): ToolDefinition[] {
  const core = coreToolDefs.filter(({ name }) => isCoreToolOffered(name, selection));
  const { fromSkills, fromMcp } = addedTools(selection);
  const toTool = (definition: FunctionDef): ToolDefinition => ({
    type: 'function',
    function: { ...normalizeFunctionSchema(definition), name: toSentToolName(definition.name) },
  });
  return [
    ...core.map(toTool),
    ...fromSkills.map(({ definition }) => toTool(definition)),
    ...(promptSkills.length ? [useSkillTool(promptSkills)] : []),
    ...fromMcp.map(({ definition }) => toTool(definition)),
  ];
}

/** Nothing when they broke off on their way. Some models write none at all where a tool needs none. */
export function parseArguments(call: ToolCall, selection: ToolSelection): Args | undefined {
  const { name, arguments: written } = call.function ?? {};
  if (!written?.trim()) return needsArguments(name, selection) ? undefined : {};
  try {
    return membersOf(JSON.parse(written));
  } catch {
    return undefined;
  }
}

function needsArguments(sentName: string, selection: ToolSelection): boolean {
  const definition =
    coreToolDefs.find(({ name }) => name === sentName) ?? findAddedTool(sentName, selection)?.definition;
  return listOf(membersOf(definition?.parameters).required).length > 0;
}

function findAddedTool(sentName: string, selection: ToolSelection) {
  const { fromSkills, fromMcp } = addedTools(selection);
  return [...fromSkills, ...fromMcp].find(({ definition }) => toSentToolName(definition.name) === sentName);
}

/** The name under which the user knows the tool of a call. */
export function ownNameOf(call: ToolCall, selection: ToolSelection): string {
  const sentName = call.function?.name ?? '';
  return findAddedTool(sentName, selection)?.definition.name || sentName || 'unknown';
}

/** Runs one call. A failure is a result that the model can read; only an abort rejects. */
export async function executeToolCall(call: ToolCall, args: Args, context: ToolContext): Promise<unknown> {
  const name = call.function?.name ?? '';
  try {
    getWorkspaceDir(context.conversationId); // an earlier call may have removed it
    if (isCoreTool(name)) return await executeCoreToolCall(name, args, context);
    const tool = findAddedTool(name, context.selection);
    return tool ? await tool.run(withoutPlaceholder(args, tool.definition), context) : unknownTool(name);
  } catch (error) {
    throwIfAborted(context.signal);
    return { error: messageOf(error) };
  }
}

const SUMMARY_LENGTH = 100;

/** One line about a result for the page's list of tools. */
export function buildToolSummary(toolName: string, result: unknown, resultText: string): string {
  if (toolName === 'image_gen' && typeof result === 'object' && result !== null) {
    const { status, error, success, path } = result as Record<string, unknown>;
    if (status === 'pending') return '已提交生图任务，正在后台生成…';
    if (error) return `生成失败：${String(error).slice(0, 80)}`;
    if (success) return path ? `图片已生成 ${fileNameOf(String(path))}` : '图片已生成';
  }
  const text = typeof result === 'string' ? result : resultText;
  return text.length > SUMMARY_LENGTH ? `${text.slice(0, SUMMARY_LENGTH)}...` : text;
}
