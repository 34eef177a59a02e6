// Runs one script in a process of its own, which its parent ends after the answer or at the time limit.
import { statSync, writeFileSync } from 'node:fs';
import { serialize } from 'node:v8';
import { flushFile } from '#main/core/files';
import { createFileOps, createShellOps } from './scriptFacades';
import type { ScriptEnd, ScriptOrder } from './scriptRunner';

/** More would hold up the back end, and a model reads no more than the beginning of a result. */
const MAX_RESULT_BYTES = 1024 * 1024;

function answer(end: ScriptEnd) {
  process.send?.(end);
}

function fail(error: unknown) {
  answer({ error: error instanceof Error ? error.message : String(error) });
}

function succeed(result: unknown) {
  const size = sizeOf(result);
  if (size === undefined) return succeed(JSON.parse(JSON.stringify(result) ?? 'null')); // without functions and the like
  if (size <= MAX_RESULT_BYTES) return answer({ result });
  const text = typeof result === 'string' ? result : JSON.stringify(result);
  answer({ result: text.slice(0, MAX_RESULT_BYTES) });
}

/** Nothing for what cannot cross between processes. */
function sizeOf(result: unknown): number | undefined {
  try {
    return serialize(result).length;
  } catch {
    return undefined;
  }
}

async function run({ implementation, args, root, limitMs }: ScriptOrder) {
  const AsyncFunction = (async () => {}).constructor as FunctionConstructor;
  const body = new AsyncFunction('args', 'fetch', 'AbortSignal', 'crypto', 'fs', 'shell', implementation);
  const written = new Set<string>();
  const files = createFileOps(root, written);
  const result = await body(args, fetch, AbortSignal, crypto, files, createShellOps(root, limitMs));
  for (const path of written) if (statSync(path, { throwIfNoEntry: false })?.isFile()) await flushFile(path);
  return result;
}

process.on('uncaughtException', fail);
process.on('unhandledRejection', () => {}); // what the script does not wait for does not fail it
if (process.platform === 'linux') {
  try {
    writeFileSync('/proc/self/oom_score_adj', '1000'); // a script that eats all memory is the first to go
  } catch {
    // Not every system lets a process say so.
  }
}
process.once('message', (order: ScriptOrder) => {
  run(order).then(succeed).catch(fail);
});
