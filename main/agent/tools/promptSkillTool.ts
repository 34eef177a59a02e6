// The tool through which a model loads the instructions of a prompt skill.
import { join } from 'node:path';
import { messageOf } from '#common/errors';
import type { PromptSkill } from '#common/records/promptSkill';
import { getPromptSkillByName, listPromptSkills } from '../prompt-skills/promptSkills';
import { SKILL_FILE } from '../prompt-skills/skillFolders';
import { limitInstructions } from './longTexts';
import type { ToolContext } from './toolContext';

/** What a turn may load. It goes on without them when their folder cannot be used. */
export async function enabledPromptSkills(dirs: string[]): Promise<PromptSkill[]> {
  const skills = await listPromptSkills().catch((error): PromptSkill[] => {
    console.error('The skills cannot be read:', messageOf(error));
    return [];
  });
  return skills.filter(({ dirName, enabled }) => enabled && (!dirs.length || dirs.includes(dirName)));
}

export async function loadPromptSkill(name: unknown, { selection, workspace }: ToolContext): Promise<unknown> {
  // Several skills may share a name: the one that this turn offers is meant.
  const offered = (await enabledPromptSkills(selection.promptSkillDirs)).find((skill) => skill.name === name);
  const skill = await getPromptSkillByName(offered?.dirName ?? String(name ?? ''));
  if (!skill) return { error: `Skill "${name ?? ''}" not found or disabled` };
  const heading = [
    `[Skill loaded: ${name}]`,
    `[Skill资源目录]: ${skill.skillDir}`,
    `[工作区目录]: ${workspace}`,
    '',
    "Follow the instructions below to complete the user's request:",
    '',
    '',
  ].join('\n');
  return limitInstructions(heading, skill.content, join(skill.skillDir, SKILL_FILE));
}
