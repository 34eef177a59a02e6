import { stat } from 'node:fs/promises';
import { messageOf } from '#common/errors';
import { clamp } from '#common/numbers';
import { runCommandLine } from '#main/core/processes';
import { type CommandResult, commandResult, MAX_OUTPUT_BYTES, TIME_LIMIT_MS, validateCommand } from './commandRules';
import { resolveShellCwd } from './workspacePaths';

interface RunCommandArgs {
  command?: unknown;
  cwd?: unknown;
  timeout?: unknown;
}

/** The tool `run_command`. Every failure is a result that the model can read; only an abort rejects. */
export async function runCommand(args: RunCommandArgs, root?: string, signal?: AbortSignal): Promise<CommandResult> {
  const command = typeof args.command === 'string' ? args.command : '';
  const cwd = resolveShellCwd(typeof args.cwd === 'string' ? args.cwd : undefined, root);
  const timeout = Math.floor(Number(args.timeout) || TIME_LIMIT_MS);
  const timeoutMs = clamp(timeout, 1, TIME_LIMIT_MS);
  try {
    if (!command.trim()) throw new Error('缺少 command 参数');
    validateCommand(command);
    if (cwd && !(await stat(cwd)).isDirectory()) throw new Error(`Not a directory: ${cwd}`);
  } catch (error) {
    return commandResult({ exitCode: null, stdout: '', stderr: messageOf(error) });
  }
  const options = { owner: root, cwd, signal, timeoutMs, maxOutputBytes: MAX_OUTPUT_BYTES };
  return commandResult(await runCommandLine(command, options));
}
