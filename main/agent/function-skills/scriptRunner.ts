// Runs the scripts of function skills, each in a process of its own.
import type { SkillRunResult } from '#common/tools';
import { workerFile } from '#main/core/installation/application';
import { killProgram, startProgram } from '#main/core/processes';
import { parseColumn } from '#main/core/store/columns';
import { resolveTimeout } from '../workspace/commandRules';

export interface ScriptOrder {
  implementation: string;
  args: Record<string, unknown>;
  root: string | undefined;
  limitMs: number;
}

export type ScriptEnd = { result: unknown } | { error: string };

const MEMORY_LIMIT_MB = 1024;

/**
 * The implementation is the body of an asynchronous function of `args`, `fetch`, `AbortSignal`, `crypto`, `fs` and
 * `shell`. Every failure is a result; only an abort rejects.
 */
export async function executeSkillSandbox(
  implementation: string,
  args: Record<string, unknown>,
  root?: string,
  timeoutMs?: number,
  signal?: AbortSignal,
): Promise<SkillRunResult> {
  const started = performance.now();
  const limitMs = resolveTimeout(timeoutMs);
  const end = await runScript({ implementation, args, root, limitMs }, signal);
  const duration = Math.round(performance.now() - started);
  return 'error' in end
    ? { success: false, error: end.error, duration }
    : { success: true, result: end.result, duration };
}

/** Tries code for a page: without a workspace, and with no arguments when their text is no JSON record. */
export function testSkill(implementation: string, argsJson?: string): Promise<SkillRunResult> {
  return executeSkillSandbox(implementation, parseColumn(argsJson, {}));
}

function runScript(order: ScriptOrder, signal?: AbortSignal): Promise<ScriptEnd> {
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const program = startProgram(process.execPath, [`--max-old-space-size=${MEMORY_LIMIT_MB}`, workerFile('script')], {
      stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
      serialization: 'advanced',
    });
    let end: ScriptEnd | undefined;
    const stop = (reason: ScriptEnd) => {
      end ??= reason;
      killProgram(program);
    };
    const stopForAbort = () => stop({ error: 'Aborted' });
    const timer = setTimeout(() => stop({ error: `执行超时 (${order.limitMs}ms)` }), order.limitMs);
    signal?.addEventListener('abort', stopForAbort, { once: true });

    program.on('message', (answer: ScriptEnd) => stop(answer));
    program.once('error', (error) => stop({ error: error.message }));
    program.once('close', (code, endedBy) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', stopForAbort);
      killProgram(program); // whatever the script has left running
      if (signal?.aborted) reject(signal.reason);
      else resolve(end ?? { error: `脚本进程意外结束（${endedBy ?? `退出码 ${code}`}）` });
    });
    program.send(order, (error) => error && stop({ error: error.message }));
  });
}
