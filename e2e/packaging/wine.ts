// A Windows of a test's own.
import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, mkdirSync, mkdtempSync, openSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';

export interface Wine {
  /** A path below the Windows user's folder */
  path(...parts: string[]): string;
  /** Settles when the program itself has ended, whatever it has started. */
  run(program: string, ...args: string[]): Promise<{ code: number | null; output: string }>;
  /** Ends at once what `run` has started. */
  kill(program: string): void;
  /** Ends all that runs in it, and removes it. */
  stop(): void;
}

/**
 * One of a thousand programs fails to start when the system lays their heap at random: it falls on an address that
 * Windows reserves. Some containers forbid switching that off.
 */
function wineCommand(): [string, ...string[]] {
  return spawnSync('setarch', ['-R', 'true']).status === 0 ? ['setarch', '-R', 'wine'] : ['wine'];
}

export async function startWine(display: string): Promise<Wine> {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-wine-'));
  const prefix = join(folder, '用户 的');
  const env = {
    PATH: process.env.PATH,
    HOME: join(folder, 'home'), // or its desktop would be that of whoever runs the tests
    DISPLAY: display,
    LC_ALL: 'C.UTF-8',
    TMPDIR: folder, // or its server leaves a folder behind
    WINEPREFIX: prefix,
    WINEDEBUG: '-all',
    WINEDLLOVERRIDES: 'mscoree,mshtml,winemenubuilder.exe=',
  };
  mkdirSync(env.HOME);
  const [command, ...leading] = wineCommand();
  const started = new Map<string, ChildProcess>();
  let runs = 0;

  async function run(program: string, ...args: string[]) {
    const log = join(folder, `${++runs}.log`); // Node.js cannot write to a pipe from there
    const file = openSync(log, 'w');
    const child = spawn(command, [...leading, program, ...args], { env, cwd: folder, stdio: ['ignore', file, file] });
    closeSync(file);
    started.set(program, child);
    const [code] = await once(child, 'exit');
    return { code, output: readFileSync(log, 'utf8') };
  }

  await run('winecfg', '-v', 'win10');
  return {
    path: (...parts) => join(prefix, 'drive_c/users', userInfo().username, ...parts),
    run,
    kill: (program) => void started.get(program)?.kill('SIGKILL'),
    stop() {
      for (const order of ['--kill', '--wait']) spawnSync('wineserver', [order], { env });
      rmSync(folder, { recursive: true, force: true });
    },
  };
}
