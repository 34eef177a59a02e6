// The tools that every agent has, behind the definitions of the catalogue.
import { isRecord } from '#common/loose';
import { throwIfAborted } from '#main/core/abort';
import { isBinaryDocument, parseDocument } from '#main/knowledge/documentParser';
import { executeKbTool } from '#main/knowledge/kbTools';
import { runCommand } from '../workspace/commands';
import { type FileOpsArgs, runFileOps } from '../workspace/fileOps';
import { backupBeforeWrite } from '../workspace/filePreview';
import { validateReadPath } from '../workspace/workspacePaths';
import { executeImageGen } from './imageGenTool';
import { pieceOf } from './longTexts';
import { KB_TOOL_NAMES } from './toolCatalogue';
import type { ToolContext } from './toolContext';

type Args = Record<string, unknown>;

export async function executeCoreToolCall(name: string, args: Args, context: ToolContext): Promise<unknown> {
  const { workspace, signal, selection } = context;
  if (KB_TOOL_NAMES.includes(name)) {
    return executeKbTool(name, args, { kbCategoryIds: selection.kbCategoryIds }, signal);
  }
  if (name === 'run_command') return withWorkspace(await runCommand(args, workspace, signal), workspace);
  if (name === 'image_gen') return withWorkspace(await executeImageGen(args, context), workspace);
  const { action, path, offset } = args;
  if (action === 'read' && typeof path === 'string' && isBinaryDocument(path)) {
    return pieceOf(withWorkspace(await readDocument(path, context), workspace), offset);
  }
  await backupBeforeWrite(args as FileOpsArgs, workspace);
  throwIfAborted(signal); // nothing is written after a stop
  const result = withWorkspace(await runFileOps(args as FileOpsArgs, workspace, { signal }), workspace);
  return action === 'read' ? pieceOf(result, offset) : result;
}

async function readDocument(path: string, { workspace, signal }: ToolContext): Promise<unknown> {
  const document = await parseDocument(validateReadPath(path, workspace), { signal });
  const { ok, text, parser, size, truncated, error } = document;
  if (!ok) return { error: error || '文档解析失败', parser, path };
  return { content: text, path, parser, size, ...(truncated && { truncated }) };
}

/** Tells the model where relative paths lead. */
function withWorkspace(result: unknown, workspace: string): Record<string, unknown> {
  return isRecord(result) ? { ...result, workspace } : { result, workspace };
}
