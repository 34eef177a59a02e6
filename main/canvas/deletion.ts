// Deleting a node or a project: first its rows, then what it owns elsewhere.
import { rm } from 'node:fs/promises';
import { projectFolder } from './folders';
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
  const folder = projectFolder(id); // checks the id first: the folder goes also where no row names it
  const nodeIds = listNodeIds(id);
  const wasThere = deleteProjectRows(id);
  cleanupNodeFiles(id, ...nodeIds);
  await rm(folder, { recursive: true, force: true }).catch((error) => console.warn('[Canvas] A folder stays:', error));
  return wasThere;
}
