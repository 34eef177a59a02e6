// Which tools a turn offers, and what a call of each of them runs.

import { join } from 'node:path';
import type { ToolCall } from '#common/chat';
import { messageOf } from '#common/errors';
import { parseRecord } from '#common/loose';
import { fileNameOf } from '#common/paths';
import type { PromptSkill } from '#common/records/promptSkill';
import type { FunctionDef } from '#common/records/skill';
import { throwIfAborted } from '#main/core/abort';
import type { ToolDefinition } from '#main/models/callLLM';
import { toSentToolName } from '#main/models/toolNames';
import { getPromptSkillByName, listPromptSkills } from '../prompt-skills/promptSkills';
import { SKILL_FILE } from '../prompt-skills/skillFolders';
import { getWorkspaceDir } from '../workspace/workspace';
import { addedTools } from './addedTools';
import { executeCoreToolCall } from './coreTools';
import { limitInstructions } from './longTexts';
import {
  CORE_TOOL_NAMES,
  coreToolDefs,
  KB_TOOL_NAMES,
  normalizeFunctionSchema,
  useSkillTool,
  withoutPlaceholder,
} from './toolCatalogue';
import type { ToolContext, ToolSelection } from './toolContext';

type Args = Record<string, unknown>;

/** What a turn may load with `use_skill`. It goes on without them when their folder cannot be used. */
export async function enabledPromptSkills(dirs: string[]): Promise<PromptSkill[]> {
  const skills = await listPromptSkills().catch((error): PromptSkill[] => {
    console.error('The skills cannot be read:', messageOf(error));
    return [];
  });
  return skills.filter(({ dirName, enabled }) => enabled && (!dirs.length || dirs.includes(dirName)));
}

function isSwitchedOn(name: string, { enableImageGen }: ToolSelection): boolean {
  return name !== 'image_gen' || enableImageGen;
}

export function buildToolsList(selection: ToolSelection, promptSkills: PromptSkill[]): ToolDefinition[] {
  const core = coreToolDefs.filter(({ name }) => {
    if (KB_TOOL_NAMES.includes(name)) return selection.kbCategoryIds.length > 0;
    return isSwitchedOn(name, selection);
  });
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

/** Arguments that are no JSON record count as none. */
export function parseArguments(call: ToolCall): Args {
  return parseRecord(call.function?.arguments ?? '') ?? {};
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
    if (name === 'use_skill') return await loadPromptSkill(args.skill_name, context);
    const isCoreTool = CORE_TOOL_NAMES.includes(name) && isSwitchedOn(name, context.selection);
    if (isCoreTool) return await executeCoreToolCall(name, args, context);
    const tool = findAddedTool(name, context.selection);
    return tool
      ? await tool.run(withoutPlaceholder(args, tool.definition), context)
      : { error: `Tool ${name} not found` };
  } catch (error) {
    throwIfAborted(context.signal);
    return { error: messageOf(error) };
  }
}

async function loadPromptSkill(name: unknown, { selection, workspace }: ToolContext): Promise<unknown> {
  // Several skills may share a name: the one that this turn offers is meant.
  const offered = (await enabledPromptSkills(selection.promptSkillDirs)).find((skill) => skill.name === name);
  const skill = await getPromptSkillByName(offered?.dirName ?? String(name ?? ''));
  if (!skill) return { error: `Skill "${name ?? ''}" not found or disabled` };
  const heading = [
    `[Skill loaded: ${name}]`,
    `[Skill资源目录]: ${skill.skillDir}`,
    `[工作区目录]: ${workspace}`,
    '',
    "Follow the instructions below to complete the user's request:",
    '',
    '',
  ].join('\n');
  return limitInstructions(heading, skill.content, join(skill.skillDir, SKILL_FILE));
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
