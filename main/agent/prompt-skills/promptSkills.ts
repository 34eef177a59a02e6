// Prompt skills: folders of instructions in the data directory, each named and described by its `SKILL.md`.

import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { readFileSync } from 'node:fs';
import { mkdir, readdir, readFile, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { Worker } from 'node:worker_threads';
import { entryOf, parseRecord } from '#common/loose';
import type { PromptSkill } from '#common/records/promptSkill';
import { pathIn, replaceFile, replaceFileSync } from '#main/core/files';
import { bundledSkillsDir, workerFile } from '#main/core/installation/application';
import { getDataDir } from '#main/core/installation/dataDir';
import { removeFromAgents } from '#main/records/agentLists';
import { chooseInTurn, SKILL_FILE } from './skillFolders';
import { folderNameOf, parseFrontmatter } from './skillText';

const META_FILE = '_meta.json';

type Meta = Record<string, { id: string; enabled: boolean }>;

let copying: Promise<void> | undefined;
/** Goes on behind the copying, since thousands of files take their time to reach the disk */
let flushing: Worker | undefined;

/** The folder with the shipped skills in it. The first call of a process copies those that are missing or older. */
export async function getSkillsDir(): Promise<string> {
  const skillsDir = join(getDataDir(), 'skills');
  await mkdir(skillsDir, { recursive: true });
  copying ??= copyBundledSkills(skillsDir);
  await copying;
  return skillsDir;
}

export async function copyBundledSkills(skillsDir: string, shippedDir = bundledSkillsDir()): Promise<void> {
  try {
    flushing = new Worker(workerFile('bundledSkills'), { workerData: { shippedDir, skillsDir } });
    await Promise.race([once(flushing, 'message'), once(flushing, 'exit')]);
  } catch (error) {
    console.error('Failed to copy bundled skills:', error);
  }
}

const AFTER_START_MS = 3000;
let soon: NodeJS.Timeout | undefined;

/** Spares the first use of the folder the wait, without getting in the way of the start. */
export function prepareSkillsSoon(): void {
  const complain = (error: unknown) => console.error('Failed to prepare the skills folder:', error);
  soon = setTimeout(() => void getSkillsDir().catch(complain), AFTER_START_MS).unref();
}

/** Done when no shipped skill is being copied; the next start looks whether all of it has reached the disk. */
export async function restBundledSkills(): Promise<void> {
  clearTimeout(soon);
  await copying;
  await flushing?.terminate();
}

/** Nothing for a file that is there but cannot be read: it counts as empty, and is not written over. */
function readMeta(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8');
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOENT') return '';
    console.error('The state of the skills cannot be read:', error);
  }
}

/** Reads and writes in one go, so that nothing that happens side by side gets lost. */
function changeMeta<T>(skillsDir: string, change: (meta: Meta) => T): T {
  const path = join(skillsDir, META_FILE);
  const stored = readMeta(path);
  const meta = (parseRecord(stored ?? '') ?? {}) as Meta;
  const result = change(meta);
  const changed = JSON.stringify(meta, null, 2);
  if (stored !== undefined && changed !== stored) replaceFileSync(path, changed);
  return result;
}

export async function listPromptSkills(): Promise<PromptSkill[]> {
  const skillsDir = await getSkillsDir();
  const names = (await readdir(skillsDir)).filter((name) => !name.startsWith('_'));
  const texts = await Promise.all(names.map((name) => readSkillText(skillsDir, name)));
  return changeMeta(skillsDir, (meta) =>
    names.flatMap((dirName, index) => {
      const text = texts[index];
      if (text === undefined) return [];
      const { name, description } = parseFrontmatter(text);
      const known = entryOf(meta, dirName);
      const { id, enabled } = known ?? { id: randomUUID(), enabled: true };
      meta[dirName] = { id, enabled };
      return [{ id, name: name || dirName, description, dirName, enabled }];
    }),
  );
}

/** Nothing when the folder holds no skill, or one that cannot be read. */
async function readSkillText(skillsDir: string, dirName: string): Promise<string | undefined> {
  try {
    return await readFile(join(skillsDir, dirName, SKILL_FILE), 'utf8');
  } catch (error) {
    const isNone = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
    if (!isNone) console.error(`Skill ${dirName} cannot be read:`, error);
    return undefined;
  }
}

/** A name from outside names a skill only when it is one plain segment. */
function isPlainName(dirName: string): boolean {
  try {
    return Boolean(pathIn('', dirName));
  } catch {
    return false;
  }
}

export async function getPromptSkillContent(dirName: string): Promise<string> {
  if (!isPlainName(dirName)) return '';
  return (await readSkillText(await getSkillsDir(), dirName)) ?? '';
}

export async function togglePromptSkill(dirName: string, enabled: boolean): Promise<void> {
  if (!isPlainName(dirName)) return;
  changeMeta(await getSkillsDir(), (meta) => {
    if (Object.hasOwn(meta, dirName)) meta[dirName] = { ...(meta[dirName] as Meta[string]), enabled: Boolean(enabled) };
  });
}

export async function deletePromptSkill(dirName: string): Promise<void> {
  if (!isPlainName(dirName)) return;
  const skillsDir = await getSkillsDir();
  await rm(join(skillsDir, dirName), { recursive: true, force: true });
  changeMeta(skillsDir, (meta) => delete meta[dirName]);
  try {
    removeFromAgents('prompt_skill_dirs', dirName);
  } catch (error) {
    console.error('Failed to cleanup bot prompt_skill_dirs references:', error);
  }
}

export async function createPromptSkillFromContent(
  name: string,
  description: string,
  content: string,
): Promise<PromptSkill> {
  const skillsDir = await getSkillsDir();
  const dirName = await chooseInTurn(() => makeFreeFolder(skillsDir, folderNameOf(name)));
  const frontMatter = `---\nname: ${oneLine(name)}\ndescription: ${oneLine(description)}\n---\n\n`;
  const text = content.startsWith('---') ? content : frontMatter + content;
  await replaceFile(join(skillsDir, dirName, SKILL_FILE), text);
  const id = randomUUID();
  changeMeta(skillsDir, (meta) => {
    meta[dirName] = { id, enabled: true };
  });
  return { id, name, description, dirName, enabled: true };
}

const oneLine = (text: string) => text.replace(/\s*\n\s*/g, ' ');

async function makeFreeFolder(skillsDir: string, wanted: string): Promise<string> {
  for (let number = 1; ; number++) {
    const name = number === 1 ? wanted : `${wanted}-${number}`;
    try {
      await mkdir(join(skillsDir, name));
      return name;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') throw error;
    }
  }
}

interface LoadedSkill {
  dirName: string;
  /** The text of its `SKILL.md`. */
  content: string;
  skillDir: string;
}

/** The first enabled skill of this name, letter case ignored, or of this folder name. */
export async function getPromptSkillByName(name: string | undefined): Promise<LoadedSkill | undefined> {
  if (!name) return undefined;
  const isMeant = (skill: PromptSkill) => skill.dirName === name || skill.name.toLowerCase() === name.toLowerCase();
  const skill = (await listPromptSkills()).find((each) => each.enabled && isMeant(each));
  if (!skill) return undefined;
  const { dirName } = skill;
  return { dirName, content: await getPromptSkillContent(dirName), skillDir: join(await getSkillsDir(), dirName) };
}
