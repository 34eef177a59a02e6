// Runs under wine, where the whole application finds no browser: the pieces of it that differ on Windows.
import { type ChildProcess, spawn } from 'node:child_process';
import { subscribe } from 'node:diagnostics_channel';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { takeLock } from '#desktop/lock';
import { startAgain, takeResumed } from '#desktop/relaunch';
import { createShellOps } from '#main/agent/function-skills/scriptFacades';
import { getDesktopDir } from '#main/core/installation/userData';
import { killProgram, runCommandLine, startProgram } from '#main/core/processes';

const [task = '', downloadedSetup = ''] = process.argv.slice(2);

/** Leaves a file for the test in the Windows user's folder. */
function report(name: string, value: unknown) {
  writeFileSync(join(process.env.USERPROFILE ?? '', `${name}.json`), JSON.stringify(value));
}

async function runCommands() {
  const started: ChildProcess[] = [];
  subscribe('child_process', (message) => started.push((message as { process: ChildProcess }).process));
  writeFileSync('gbk.txt', Buffer.from('d6d0cec4', 'hex'));
  const limits = { timeoutMs: 60_000, maxOutputBytes: 1000 };
  const failed = await runCommandLine('exit 1', limits);
  const printGbk = `"${process.execPath}" -e "process.stdout.write(fs.readFileSync('gbk.txt'))"`;
  const printed = [
    (await runCommandLine(printGbk, limits)).stdout,
    createShellOps(process.cwd(), 60_000).exec(printGbk),
  ];
  const ended = startProgram(process.execPath, ['-e', ''], { stdio: 'ignore' });
  await once(ended, 'exit');
  killProgram(ended);
  report('commands', {
    failed,
    printed,
    taskkills: started.filter(({ spawnfile }) => /taskkill/i.test(spawnfile)).length,
  });
}

function relaunch() {
  const resumed = takeResumed();
  if (resumed) return report('relaunch', resumed);
  startAgain({ tabSecret: 'handed over' });
  process.exit(0);
}

/** A running version, which starts the update that it has downloaded when it is ended. */
async function serve() {
  const lock = await takeLock(getDesktopDir());
  setInterval(() => {}, 1000);
  lock?.serve(async () => {
    const update = spawn(downloadedSetup, ['/S'], { detached: true, stdio: 'ignore' });
    report('update', (await once(update, 'exit'))[0]);
    process.exit(0);
  });
  report('serve', true);
}

/** One that nothing ends. */
function hang() {
  setInterval(() => {}, 1000);
  report('hang', process.pid);
}

const TASKS: Record<string, () => unknown> = { commands: runCommands, relaunch, serve, hang };
await TASKS[task]?.();
