// What "图片创作" and "视频创作" list outlives the card that made it, and its project. Its files lie in the project's
// folder, among others that go with card or project.
import { rmdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { contentOf } from '#common/canvasFileNames';
import { getDataDir } from '#main/core/installation/dataDir';
import { getDatabase } from '#main/core/store/database';
import { getAbsolutePath } from '#main/files/paths';
import { removeSavedFile } from '#main/files/removal';
import { getProject } from './projects';

/** The names that are left without those of creations. One that is still being written counts too. */
export function withoutCreations(names: string[]): string[] {
  const find = getDatabase().prepare<object, 1>(
    `SELECT 1 FROM image_generations WHERE id = @id
     UNION ALL
     SELECT 1 FROM video_generations WHERE id IN (@id, @unnumbered) AND is_deleted = 0`,
  );
  return names.filter((name) => {
    const id = contentOf(name);
    return !find.get({ id, unnumbered: id.replace(/-\d+$/, '') }); // a video gets a number where its name is taken
  });
}

/**
 * For a creation that is deleted, wherever it was made. A card goes on working with its file, which then goes with the
 * card or its project. With its last file the folder of a deleted project goes too. That of another may be about to be
 * filled.
 */
export async function removeCreationFile(path: string): Promise<void> {
  if (isOnCard(path)) return;
  await removeSavedFile(path);
  const project = projectOf(path);
  if (project && !getProject(project)) await rmdir(dirname(getAbsolutePath(path))).catch(() => {}); // others are left
}

/** Whether the card that made this file is there, or another that shows it and works with it. */
function isOnCard(path: string): boolean {
  const found = getDatabase().prepare<object, 1>(
    'SELECT 1 FROM canvas_nodes WHERE project_id = @project AND (instr(@name, id) = 1 OR instr(data, @name) > 0)',
  );
  return found.get({ project: projectOf(path), name: basename(path) }) !== undefined;
}

/** The project in whose folder a file lies; empty for any other file */
function projectOf(path: string): string {
  const folder = dirname(getAbsolutePath(path));
  return dirname(folder) === join(getDataDir(), 'canvas') ? basename(folder) : '';
}
