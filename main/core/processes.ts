// Starts programs and ends them together with everything they started.
import { type ChildProcess, type SpawnOptions, spawnSync } from 'node:child_process';
import { delimiter, dirname } from 'node:path';
import spawn from 'cross-spawn';
import { decodeOutput } from './commandOutput';

const isWindows = process.platform === 'win32';
const running = new Set<ChildProcess>();
const ending = new Set<ChildProcess>();
/** Commands that have ended and left programs behind in their group, with the owner of each */
const lingering = new Map<ChildProcess, string | undefined>();

process.on('exit', () => {
  for (const program of [...running, ...ending, ...lingering.keys()]) signalGroup(program, 'SIGKILL', spawnSync);
});

/** Our own environment, with the folder of the running Node.js on the PATH so that `node` and `npx` are found. */
export function programEnvironment(overlay: Record<string, string> = {}): NodeJS.ProcessEnv {
  const env: NodeJS.ProcessEnv = { ...process.env, ...overlay };
  const pathName = Object.keys(env).find((name) => name.toUpperCase() === 'PATH') ?? 'PATH';
  env[pathName] = [env[pathName], dirname(process.execPath)].filter(Boolean).join(delimiter);
  return env;
}

/** Starts a program in a process group of its own. While it runs, it ends with the back end at the latest. */
export function startProgram(command: string, args: string[], options: SpawnOptions = {}): ChildProcess {
  const program = spawn(command, args, {
    windowsHide: true,
    env: programEnvironment(),
    ...options,
    detached: !isWindows,
  });
  // On Windows cross-spawn lays an `emit` of its own over it, which turns an `exit` with code 1 into an "ENOENT" error.
  Reflect.deleteProperty(program, 'emit');
  running.add(program);
  program.once('exit', () => running.delete(program));
  program.once('error', () => program.pid === undefined && running.delete(program));
  return program;
}

/** Ends a program and its children at once; except on Windows, also children that have outlived the program itself. */
export function killProgram(program: ChildProcess): void {
  signalGroup(program, 'SIGKILL');
}

const TERMINATION_GRACE_MS = 2000;

/** Asks a program and its children to end, and ends those that have not done so after a while. */
export function terminateProgram(program: ChildProcess): void {
  if (ending.has(program)) return;
  ending.add(program);
  signalGroup(program, 'SIGTERM');
  setTimeout(() => {
    signalGroup(program, 'SIGKILL');
    ending.delete(program);
  }, TERMINATION_GRACE_MS).unref();
}

function signalGroup(program: ChildProcess, signal: NodeJS.Signals, run: typeof spawn | typeof spawnSync = spawn) {
  if (program.pid === undefined) return;
  if (isWindows) {
    if (program.exitCode !== null || program.signalCode !== null) return; // its number may be another program's by now
    run('taskkill', ['/pid', String(program.pid), '/T', '/F'], { windowsHide: true, stdio: 'ignore' });
    return;
  }
  try {
    process.kill(-program.pid, signal);
  } catch {
    // Nobody is left in the group.
  }
}

const GROUP_CHECK_MS = 1000;

function hasGroup({ pid }: ChildProcess): boolean {
  try {
    return !isWindows && pid !== undefined && process.kill(-pid, 0);
  } catch {
    return false;
  }
}

/** Follows what a command has put into the background, until it has ended: its number may then be another's. */
function followBackground(program: ChildProcess, { owner, signal }: CommandOptions): void {
  if (!hasGroup(program)) return;
  lingering.set(program, owner);
  const end = () => killProgram(program);
  signal?.addEventListener('abort', end, { once: true });
  const check = setInterval(() => {
    if (hasGroup(program)) return;
    clearInterval(check);
    lingering.delete(program);
    signal?.removeEventListener('abort', end);
  }, GROUP_CHECK_MS).unref();
}

/** Ends what the commands of these owners, or of all, have left running in the background. */
export function endBackgroundPrograms(owners?: string[]): void {
  for (const [program, owner] of lingering) if (!owners || owners.includes(owner ?? '')) killProgram(program);
}

interface CommandOptions {
  /** Whose command it is, for `endBackgroundPrograms` */
  owner?: string;
  cwd?: string;
  /** Also ends, at any later time, what the command has put into the background. */
  signal?: AbortSignal;
  timeoutMs: number;
  /** Applies to each of the two output streams. */
  maxOutputBytes: number;
}

export interface CommandEnd {
  /** Null when the command was ended for its time or its output, or never started. */
  exitCode: number | null;
  stdout: string;
  stderr: string;
  /** Why there is no exit code. */
  failure?: string;
}

/**
 * Runs a command line in the system's shell, with an empty input, until it has ended and its output is closed.
 * Rejects only when the signal aborts, and only after the command has ended.
 */
export function runCommandLine(command: string, options: CommandOptions): Promise<CommandEnd> {
  const { cwd, signal, timeoutMs, maxOutputBytes } = options;
  return new Promise((resolve, reject) => {
    signal?.throwIfAborted();
    const program = startProgram(command, [], { cwd, shell: true, stdio: ['ignore', 'pipe', 'pipe'] });
    const output = { stdout: [] as Buffer[], stderr: [] as Buffer[] };
    let failure: string | undefined;

    const stop = (reason: string) => {
      failure ??= reason;
      killProgram(program);
      // A process that left the group may still hold the pipes.
      program.stdout?.destroy();
      program.stderr?.destroy();
    };
    const stopForAbort = () => stop('Aborted');
    const timer = setTimeout(() => stop(`Command timed out after ${timeoutMs}ms`), timeoutMs);
    signal?.addEventListener('abort', stopForAbort, { once: true });

    for (const name of ['stdout', 'stderr'] as const) {
      let room = maxOutputBytes;
      program[name]?.on('data', (chunk: Buffer) => {
        output[name].push(chunk.subarray(0, room));
        room -= chunk.length;
        if (room < 0) stop(`Command output exceeded ${maxOutputBytes} bytes`);
      });
    }

    const finish = (exitCode: number | null) => {
      clearTimeout(timer);
      signal?.removeEventListener('abort', stopForAbort);
      if (signal?.aborted) return reject(signal.reason);
      followBackground(program, options);
      resolve({
        exitCode: failure === undefined ? exitCode : null,
        stdout: decodeOutput(Buffer.concat(output.stdout)),
        stderr: decodeOutput(Buffer.concat(output.stderr)),
        failure,
      });
    };
    program.once('error', (error) => {
      failure ??= error.message;
      if (program.pid === undefined) finish(null);
    });
    program.once('close', (code, killedBy) => {
      if (killedBy) failure ??= `Command was ended by ${killedBy}`;
      finish(code);
    });
  });
}
