// The system's own programs, always found through PATH and always called without a shell.
import { type ChildProcess, type SpawnOptions, spawn } from 'node:child_process';
import { text } from 'node:stream/consumers';

export class MissingProgramError extends Error {}

interface ProgramEnd {
  code: number | null;
  stdout: string;
  stderr: string;
}

const running = new Set<ChildProcess>();
process.on('exit', () => {
  for (const program of running) program.kill();
});

/** Runs a program to its end; it does not outlive this process. */
export async function runProgram(name: string, args: string[], options: SpawnOptions = {}): Promise<ProgramEnd> {
  const env = { ...process.env, ...options.env };
  const program = spawn(name, args, { windowsHide: true, ...options, env, stdio: ['ignore', 'pipe', 'pipe'] });
  running.add(program);
  try {
    const output = Promise.all([text(program.stdout), text(program.stderr)]);
    output.catch(() => {}); // a program that never started is told by its ending
    const code = await endOf(name, program);
    const [stdout, stderr] = await output;
    return { code, stdout, stderr };
  } finally {
    running.delete(program);
  }
}

/** A program that still runs after this time has taken its task. */
const HANDED_OVER_AFTER_MS = 1500;

/**
 * Starts a program that may live as long as what it opens, and lets it outlive this process. Answers the code with
 * which it ended at once, or 0 when it runs on.
 */
export async function handOver(name: string, args: string[], options: SpawnOptions = {}): Promise<number | null> {
  const env = { ...process.env, ...options.env };
  const program = spawn(name, args, { windowsHide: true, env, stdio: 'ignore', detached: true });
  program.unref();
  let timer: NodeJS.Timeout | undefined;
  const runsOn = new Promise<number>((resolve) => {
    timer = setTimeout(resolve, HANDED_OVER_AFTER_MS, 0);
  });
  return Promise.race([endOf(name, program), runsOn]).finally(() => clearTimeout(timer));
}

function endOf(name: string, program: ChildProcess): Promise<number | null> {
  return new Promise((resolve, reject) => {
    program.once('close', resolve);
    program.once('error', (error: NodeJS.ErrnoException) =>
      reject(error.code === 'ENOENT' ? new MissingProgramError(`没有找到程序 ${name}`) : error),
    );
  });
}
