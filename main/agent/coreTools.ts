// The tools that every agent has, behind the definitions of the catalogue.
import { runCommand } from './commands.js';
import { type FileOpsArgs, runFileOps } from './fileOps.js';
import { backupBeforeWrite } from './filePreview.js';
import { executeImageGen } from './imageGenTool.js';
import { getKnowledge } from './knowledgeService.js';
import { KB_TOOL_NAMES } from './toolCatalogue.js';
import type { ToolContext } from './toolContext.js';

type Args = Record<string, unknown>;

/**
 * Sends a call to its tool by name. Whatever is neither a knowledge tool, run_command nor
 * image_gen is taken for a file operation. Knowledge results go back as they are; the others gain
 * the workspace.
 */
export async function executeCoreToolCall(name: string, args: Args, context: ToolContext): Promise<unknown> {
  const { workspace, signal, selection } = context;
  if (KB_TOOL_NAMES.includes(name)) {
    return getKnowledge().executeKbTool(name, args, { kbCategoryIds: selection.kbCategoryIds }, signal);
  }
  if (name === 'run_command') return withWorkspace(await runCommand(args, workspace, signal), workspace);
  if (name === 'image_gen') return withWorkspace(await executeImageGen(args, context), workspace);
  // Awaited before the operation runs, since afterwards the old content could be gone. If it
  // throws, the file is not touched.
  await backupBeforeWrite(args as FileOpsArgs, workspace);
  return withWorkspace(await runFileOps(args as FileOpsArgs, workspace, { signal }), workspace);
}

/** Tells the model where relative paths lead. */
export function withWorkspace(result: unknown, workspace: string): Record<string, unknown> {
  // Lists, null and plain values cannot take a further key, so they move under result. In a
  // record, workspace replaces a key of the same name because it is spread last.
  const isRecord = typeof result === 'object' && result !== null && !Array.isArray(result);
  return isRecord ? { ...result, workspace } : { result, workspace };
}
