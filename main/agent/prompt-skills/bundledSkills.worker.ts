// Copies the shipped skills into the user's folder. One of them has thousands of files, which only synchronous copying
// gets done in reasonable time.
import { cpSync, existsSync, readdirSync, readFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { workerData } from 'node:worker_threads';
import { compareVersions } from '#common/numbers';
import { placeSkillFolder, SKILL_FILE } from './skillFolders';
import { parseFrontmatter } from './skillText';

const SKIP_DIRS = ['__pycache__', 'node_modules', '.git'];

function extractVersion(folder: string): string {
  try {
    return parseFrontmatter(readFileSync(join(folder, SKILL_FILE), 'utf8')).version || '0.0.0';
  } catch {
    return '0.0.0';
  }
}

async function copyBundledSkills(shippedDir: string, skillsDir: string) {
  if (!existsSync(shippedDir)) return;
  for (const entry of readdirSync(shippedDir, { withFileTypes: true })) {
    const [shipped, installed] = [join(shippedDir, entry.name), join(skillsDir, entry.name)];
    if (!existsSync(join(shipped, SKILL_FILE))) continue;
    if (existsSync(installed) && compareVersions(extractVersion(shipped), extractVersion(installed)) <= 0) continue;
    const isWanted = (path: string) => !SKIP_DIRS.includes(basename(path));
    await placeSkillFolder(skillsDir, entry.name, (folder) =>
      cpSync(shipped, folder, { recursive: true, filter: isWanted }),
    );
  }
}

const { shippedDir, skillsDir } = workerData as { shippedDir: string; skillsDir: string };
await copyBundledSkills(shippedDir, skillsDir);
