// The files of creations that are deleted, where a canvas has made them.
import { rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { getDataDir } from '#main/core/installation/dataDir';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { removeSavedFile } from '#main/files/removal';
import { getProject } from './projects';

/** The project in whose folder a file lies; empty for any other file */
function projectOf(path: string): string {
  const folder = dirname(getAbsolutePath(path));
  return dirname(folder) === join(getDataDir(), 'canvas') ? basename(folder) : '';
}

/** Whether the card that made this file is there, or another that shows it and works with it. */
function isOnCard(path: string): boolean {
  const found = getDatabase().prepare<object, 1>(
    'SELECT 1 FROM canvas_nodes WHERE project_id = @project AND (instr(@name, id) = 1 OR instr(data, @name) > 0)',
  );
  return found.get({ project: projectOf(path), name: basename(path) }) !== undefined;
}

/**
 * A card goes on working with its file, which then goes with the card or its project. With its last file the folder of a
 * deleted project goes too. That of another may be about to be filled.
 */
export async function removeCreationFile(path: string): Promise<void> {
  if (isOnCard(path)) return;
  await removeSavedFile(path);
  const project = projectOf(path);
  if (project && !getProject(project)) await rmdir(dirname(getAbsolutePath(path))).catch(() => {}); // others are left
}
