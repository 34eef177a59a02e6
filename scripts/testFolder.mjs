// Gives a run of tests or measurements one folder for all its temporary files, and clears up at the end: what fails
// leaves some, and its application and browser running.
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Ends what has the folder among its arguments or in its environment. */
function endProcesses(folder) {
  const { stdout } = spawnSync('ps', ['axeww', '-o', 'pid=,command='], { encoding: 'utf8', maxBuffer: 2 ** 28 });
  const left = (stdout ?? '').split('\n').filter((line) => line.includes(folder));
  spawnSync('kill', ['-9', ...left.map((line) => line.trim().split(' ')[0])]);
}

export default function setUpFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-tests-'));
  process.env.TMPDIR = folder;
  // Every test starts on a new data folder, and would wait for a copy of the shipped skills' thousands of files.
  process.env.TRELLISK_SKILLS = join(folder, 'no-skills');
  return () => {
    endProcesses(folder);
    rmSync(folder, { recursive: true, force: true });
  };
}
