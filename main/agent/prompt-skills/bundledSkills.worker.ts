// Copies the shipped skills into the user's folder. One of them has thousands of files, which only synchronous copying
// gets done in reasonable time.
import { cpSync, existsSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { basename, join } from 'node:path';
import { parentPort, workerData } from 'node:worker_threads';
import { compareVersions } from '#common/numbers';
import { replaceFileSync } from '#main/core/files';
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

/** Stands for as long as a power cut could still empty the files of this skill. */
const markOf = (skillsDir: string, name: string) => join(skillsDir, `_unflushed-${name}`);

/** Answers the names of the skills that it has copied. */
async function copyBundledSkills(shippedDir: string, skillsDir: string): Promise<string[]> {
  const copied: string[] = [];
  if (!existsSync(shippedDir)) return copied;
  for (const entry of readdirSync(shippedDir, { withFileTypes: true })) {
    const [shipped, installed] = [join(shippedDir, entry.name), join(skillsDir, entry.name)];
    if (!existsSync(join(shipped, SKILL_FILE))) continue;
    const mark = markOf(skillsDir, entry.name);
    const isWhole = existsSync(installed) && !existsSync(mark);
    if (isWhole && compareVersions(extractVersion(shipped), extractVersion(installed)) <= 0) continue;
    const isWanted = (path: string) => !SKIP_DIRS.includes(basename(path));
    replaceFileSync(mark, '');
    await placeSkillFolder(skillsDir, entry.name, (folder) =>
      cpSync(shipped, folder, { recursive: true, filter: isWanted }),
    );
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
