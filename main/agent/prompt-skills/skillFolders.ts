// The folder of prompt skills. Folders whose names begin with "_" are no skills, so half-made ones wait under such names.
import { existsSync } from 'node:fs';
import { mkdir, readdir, rename, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { oneAtATime } from '#common/queues';
import { flushFile } from '#main/core/files';

export const SKILL_FILE = 'SKILL.md';

/** Whoever chooses a name for a folder has made it before the next one chooses. */
export const chooseInTurn = oneAtATime();

/** Lets `fill` write a new folder and puts it in the place of `name`, whole or not at all. */
export async function placeSkillFolder(
  skillsDir: string,
  name: string,
  fill: (folder: string) => unknown,
): Promise<void> {
  const target = join(skillsDir, name);
  const [incoming, outgoing] = [join(skillsDir, `_incoming-${name}`), join(skillsDir, `_outgoing-${name}`)];
  const remove = (folder: string) => rm(folder, { recursive: true, force: true });
  try {
    await remove(incoming); // left by a process that was killed
    await mkdir(incoming, { recursive: true });
    await fill(incoming);
    await remove(outgoing);
    if (existsSync(target)) await rename(target, outgoing);
    await rename(incoming, target);
  } catch (error) {
    if (!existsSync(target) && existsSync(outgoing)) await rename(outgoing, target);
    throw error;
  } finally {
    await remove(incoming);
    await remove(outgoing);
  }
}

/** Done when a power cut can no longer take what these files hold. */
export async function flushFolder(folder: string): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (entry.isFile()) await flushFile(join(entry.parentPath, entry.name));
  }
}
