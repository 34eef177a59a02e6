// The outside programs that a release is made with.
import { spawnSync } from 'node:child_process';
import { Refusal } from '../common.mjs';

export const isInstalled = (program, harmlessArgument) => !spawnSync(program, [harmlessArgument]).error;

/** What the program complains of goes to the console. */
export function run(program, args, options) {
  const { status } = spawnSync(program, args, { stdio: ['ignore', 'ignore', 'inherit'], ...options });
  if (status !== 0) throw new Refusal(`${program} has failed: mend what it says above, and try again.`);
}

/** On Windows npm is a batch file, which only a shell starts: no argument may hold a blank. */
export function runNpm(args, cwd) {
  const always = [
    '--ignore-scripts',
    '--no-bin-links',
    '--prefer-offline',
    '--no-audit',
    '--no-fund',
    '--loglevel=error',
  ];
  run('npm', [...args, ...always], { cwd, shell: process.platform === 'win32' });
}
