// Copies the shipped skills into the user's folder. One of them has thousands of files, which only synchronous copying
// gets done in reasonable time.
import { cpSync, existsSync, readdirSync, readFileSync, rmSync, statSync } from 'node:fs';
import { basename, join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { compareVersions } from '#common/numbers';
import { flushFile, replaceFileSync } from '#main/core/files';
import { flushFolder, placeSkillFolder, SKILL_FILE } from './skillFolders';
import { parseFrontmatter } from './skillText';

const SKIP_DIRS = ['__pycache__', 'node_modules', '.git'];

function extractVersion(folder: string): string {
  try {
    return parseFrontmatter(readFileSync(join(folder, SKILL_FILE), 'utf8')).version || '0.0.0';
  } catch {
    return '0.0.0';
  }
}

const isWanted = (path: string) => !SKIP_DIRS.includes(basename(path));

/** Stands for as long as a power cut could still empty the files of this skill. */
const markOf = (skillsDir: string, name: string) => join(skillsDir, `_unflushed-${name}`);

/** What a power cut leaves of a file that was not on the disk yet */
function isLost(path: string): boolean {
  return !existsSync(path) || readFileSync(path).every((byte) => byte === 0);
}

/** Leaves whatever the user or an agent has changed since. */
function putBackLost(shipped: string, installed: string): void {
  cpSync(shipped, installed, {
    recursive: true,
    filter: (from, to) => isWanted(from) && (statSync(from).isDirectory() || isLost(to)),
  });
}

/** Answers the names of the skills whose files may not be on the disk yet. */
async function copyBundledSkills(shippedDir: string, skillsDir: string): Promise<string[]> {
  const copied: string[] = [];
  if (!existsSync(shippedDir)) return copied;
  for (const entry of readdirSync(shippedDir, { withFileTypes: true })) {
    const [shipped, installed] = [join(shippedDir, entry.name), join(skillsDir, entry.name)];
    if (!existsSync(join(shipped, SKILL_FILE))) continue;
    const mark = markOf(skillsDir, entry.name);
    const order = existsSync(installed) ? compareVersions(extractVersion(shipped), extractVersion(installed)) : 1;
    if (order < 0 || (order === 0 && !existsSync(mark))) continue;
    if (order === 0) {
      putBackLost(shipped, installed);
    } else {
      replaceFileSync(mark, '');
      await placeSkillFolder(skillsDir, entry.name, async (folder) => {
        cpSync(shipped, folder, { recursive: true, filter: isWanted });
        await flushFile(join(folder, SKILL_FILE)); // which tells the version
      });
    }
    copied.push(entry.name);
  }
  return copied;
}

const { shippedDir, skillsDir } = workerData as { shippedDir: string; skillsDir: string };
const copied = await copyBundledSkills(shippedDir, skillsDir);
parentPort?.postMessage('copied');
for (const name of copied) {
  await flushFolder(join(skillsDir, name));
  rmSync(markOf(skillsDir, name));
}
