// Deleting a node or a project: first its rows, then what it owns elsewhere.
import { readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { removeByRelativePath } from '#main/gallery/archive';
import { withoutCreations } from './creations';
import { projectFolder, toRelativePath } from './folders';
import { cleanupNodeFiles } from './nodeFiles';
import { deleteNodeRow, getNode, listNodeIds } from './nodes';
import { deleteProjectRows } from './projects';

export function deleteNode(id: string): boolean {
  const node = getNode(id);
  if (!node) return false;
  deleteNodeRow(node);
  cleanupNodeFiles(node.project_id, id);
  return true;
}

export async function deleteProject(id: string): Promise<boolean> {
  const folder = projectFolder(id); // checks the id first: the files go also where no row names it
  const nodeIds = listNodeIds(id);
  const wasThere = deleteProjectRows(id);
  cleanupNodeFiles(id, ...nodeIds);
  await emptyFolder(id, folder).catch((error) => console.warn('[Canvas] A folder stays:', error));
  return wasThere;
}

/** It goes too, unless creations are left in it. */
async function emptyFolder(projectId: string, folder: string): Promise<void> {
  const names = await readdir(folder).catch(() => []);
  for (const name of withoutCreations(names)) {
    removeByRelativePath(toRelativePath(projectId, name));
    await rm(join(folder, name), { recursive: true, force: true }).catch((error) => console.warn('[Canvas]', error));
  }
  await rmdir(folder).catch(() => {});
}
