// Deleting a node or a project: first its rows, then the files that nothing else needs.
import { readdir, rmdir } from 'node:fs/promises';
import { projectFolder } from './folders';
import { releaseFiles, removeUnneeded } from './neededFiles';
import { cleanupNodeFiles } from './nodeFiles';
import { deleteNodeRow, getNode } from './nodes';
import { deleteProjectRows } from './projects';

export function deleteNode(id: string): boolean {
  const node = getNode(id);
  if (!node) return false;
  deleteNodeRow(node);
  releaseFiles(node.project_id, node.data);
  cleanupNodeFiles(node.project_id, id);
  return true;
}

export async function deleteProject(id: string): Promise<boolean> {
  const folder = projectFolder(id); // checks the id first: the files go also where no row names it
  const wasThere = deleteProjectRows(id);
  removeUnneeded(id, await readdir(folder).catch(() => []));
  await rmdir(folder).catch(() => {}); // creations are left in it
  return wasThere;
}
