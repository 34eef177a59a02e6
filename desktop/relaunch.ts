import { spawn } from 'node:child_process';

/**
 * Set by `npm start`: the descriptor that stays open while the application lives, through every relaunch. The process
 * that set it thereby knows when all has ended.
 */
const LIFELINE = 'TRELLISK_LIFELINE';

/** What a process hands to the one that takes its place. */
export interface Resumed {
  tabSecret?: string;
}

const RESUMED = 'TRELLISK_RESUMED';

/** Starts this program again with the same arguments and environment. It waits until this process has let go. */
export function startAgain(resumed: Resumed): void {
  const lifeline = Number(process.env[LIFELINE]);
  const detached = process.platform === 'win32'; // Windows would end it with this process
  const stream = detached && process.stdout.isTTY ? 'ignore' : 'inherit'; // the console stays behind there
  const child = spawn(process.execPath, [...process.execArgv, ...process.argv.slice(1)], {
    detached,
    stdio: [stream, stream, stream, ...(lifeline ? [lifeline] : [])],
    env: { ...process.env, [RESUMED]: JSON.stringify(resumed) },
  });
  child.unref();
}

/** Answers what the process before handed over, once, or nothing at an ordinary start. */
export function takeResumed(): Resumed | undefined {
  const text = process.env[RESUMED];
  delete process.env[RESUMED]; // none of our own children needs to know
  return text ? (JSON.parse(text) as Resumed) : undefined;
}
