// Every project keeps its files in one folder, canvas/<its id> in the data directory.

import { mkdirSync } from 'node:fs';
import { messageOf } from '#common/errors';
import { pathIn } from '#main/core/files';
import { getDataDir } from '#main/core/installation/dataDir';
import { openLocalPath } from '#main/files/opening';
import { getProject } from './projects';

/** Where the folder lies or would lie. Fails for an id that is no plain name. */
export function projectFolder(projectId: string): string {
  return pathIn(getDataDir(), 'canvas', projectId);
}

/** The folder, created when missing. Work that outlives its project gets none: nobody would list what lies there. */
export function getProjectImageDir(projectId: string): string {
  const folder = projectFolder(projectId);
  if (!getProject(projectId)) throw new Error('画布已删除');
  mkdirSync(folder, { recursive: true });
  return folder;
}

/** How records name a file of that folder, on every system */
export function toRelativePath(projectId: string, name: string): string {
  return `canvas/${projectId}/${name}`;
}

export async function openProjectImageDir(
  projectId: string,
): Promise<{ success: boolean; dir?: string; error?: string }> {
  if (!projectId) return { success: false, error: '画布 ID 为空' };
  try {
    const dir = getProjectImageDir(projectId);
    const error = await openLocalPath(dir);
    if (!error) return { success: true, dir };
    console.error('[Canvas] The folder could not be opened:', dir, error);
    return { success: false, dir, error };
  } catch (error) {
    console.error('[Canvas] The folder could not be opened:', error);
    return { success: false, error: messageOf(error) };
  }
}
