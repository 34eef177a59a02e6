// Our own tools, behind the definitions of the catalogue: what each runs, who has it, and which of its calls are harmless.
import { isBinaryDocument } from '#common/documents';
import { entryOf, isRecord } from '#common/loose';
import { throwIfAborted } from '#main/core/abort';
import { getDataDir } from '#main/core/installation/dataDir';
import { executeKbTool } from '#main/knowledge/kbTools';
import { runCommand } from '../workspace/commands';
import { type FileAction, type FileOpsArgs, runFileOps } from '../workspace/fileOps';
import { backupBeforeWrite } from '../workspace/filePreview';
import { isNetworkPath } from '../workspace/workspacePaths';
import { readDocument } from './documents';
import { executeImageGen } from './imageGenTool';
import { pieceOf } from './longTexts';
import { loadPromptSkill } from './promptSkillTool';
import type { coreToolDefs, KB_TOOL_NAMES } from './toolCatalogue';
import type { ToolContext, ToolSelection } from './toolContext';

type Args = Record<string, unknown>;

interface CoreTool {
  run(args: Args, context: ToolContext): Promise<unknown>;
  /** Without it every agent has the tool. */
  isOffered?(selection: ToolSelection): boolean;
  /** Of a harmless call the user is asked only where an agent asks about every one. */
  isHarmless(args: Args): boolean;
}

export const CHANGES_FILES: Record<FileAction, boolean> = {
  read: false,
  write: true,
  append: true,
  list: false,
  mkdir: true,
  exists: false,
  stat: false,
  delete: true,
  copy: true,
  rename: true,
  glob: false,
  read_json: false,
  write_json: true,
  find_latest: false,
  tree: false,
};

const knowledgeTool = (name: (typeof KB_TOOL_NAMES)[number]): CoreTool => ({
  run: (args, { selection, signal }) => executeKbTool(name, args, { kbCategoryIds: selection.kbCategoryIds }, signal),
  isOffered: ({ kbCategoryIds }) => kbCategoryIds.length > 0,
  isHarmless: () => true,
});

type CoreToolName = (typeof coreToolDefs)[number]['name'] | (typeof KB_TOOL_NAMES)[number] | 'use_skill';

const CORE_TOOLS: Record<CoreToolName, CoreTool> = {
  file_ops: {
    run: runFileTool,
    isHarmless: ({ action, path }) => !entryOf(CHANGES_FILES, String(action)) && !isNetworkPath(path, getDataDir()),
  },
  run_command: {
    run: async (args, { workspace, signal }) => withWorkspace(await runCommand(args, workspace, signal), workspace),
    isHarmless: () => false,
  },
  image_gen: {
    async run(args, context) {
      if (!context.selection.enableImageGen) return unknownTool('image_gen');
      return withWorkspace(await executeImageGen(args, context), context.workspace);
    },
    isOffered: ({ enableImageGen }) => enableImageGen,
    isHarmless: () => true,
  },
  kb_list: knowledgeTool('kb_list'),
  kb_search: knowledgeTool('kb_search'),
  kb_stats: knowledgeTool('kb_stats'),
  use_skill: { run: ({ skill_name }, context) => loadPromptSkill(skill_name, context), isHarmless: () => true },
};

/** Reserved: a call of one of these always reaches its core tool. */
export const CORE_TOOL_NAMES = Object.keys(CORE_TOOLS);

export function isCoreTool(name: string): name is CoreToolName {
  return Object.hasOwn(CORE_TOOLS, name);
}

export function isCoreToolOffered(name: CoreToolName, selection: ToolSelection): boolean {
  return CORE_TOOLS[name].isOffered?.(selection) ?? true;
}

/** Tools that the user has added count as destructive: nobody knows what they do. */
export function isDestructiveTool(name: string, args: Args): boolean {
  return !isCoreTool(name) || !CORE_TOOLS[name].isHarmless(args);
}

export function executeCoreToolCall(name: CoreToolName, args: Args, context: ToolContext): Promise<unknown> {
  return CORE_TOOLS[name].run(args, context);
}

export function unknownTool(name: string) {
  return { error: `Tool ${name} not found` };
}

async function runFileTool(args: Args, context: ToolContext): Promise<unknown> {
  const { workspace, signal } = context;
  const { action, path, offset } = args;
  if (action === 'read' && typeof path === 'string' && isBinaryDocument(path)) {
    return pieceOf(withWorkspace(await readDocument(path, context), workspace), offset);
  }
  await backupBeforeWrite(args as FileOpsArgs, workspace);
  throwIfAborted(signal); // nothing is written after a stop
  const result = withWorkspace(await runFileOps(args as FileOpsArgs, workspace, { signal }), workspace);
  return action === 'read' ? pieceOf(result, offset) : result;
}

/** Tells the model where relative paths lead. */
function withWorkspace(result: unknown, workspace: string): Record<string, unknown> {
  return isRecord(result) ? { ...result, workspace } : { result, workspace };
}
