import { rm } from 'node:fs/promises';
import { join } from 'node:path';
import { getDataDir } from '#main/core/installation/dataDir';
import { isPathUnder } from '#main/core/paths';
import { getAbsolutePath } from './paths';

/** Where the pictures and videos lie that records name as their own. */
const FOLDERS = ['images', 'canvas', 'videos'];

/**
 * Removes the picture or video that a record names. A record may have come with somebody else's backup, and name the
 * user's documents, the backups or the store: whatever lies elsewhere stays. Never fails.
 */
export async function removeSavedFile(storedPath: string): Promise<void> {
  const path = getAbsolutePath(storedPath);
  if (!FOLDERS.some((folder) => isPathUnder(path, join(getDataDir(), folder)))) return;
  await rm(path, { force: true }).catch((error) => console.error('Failed to delete file:', path, error));
}
