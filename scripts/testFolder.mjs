// Gives a run of tests or measurements one folder for all its temporary files, and removes it at the end: what fails
// leaves some.
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

export default function setUpFolder() {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-tests-'));
  process.env.TMPDIR = folder;
  // Every test starts on a new data folder, and would wait for a copy of the shipped skills' thousands of files.
  process.env.TRELLISK_SKILLS = join(folder, 'no-skills');
  return () => rmSync(folder, { recursive: true, force: true });
}
