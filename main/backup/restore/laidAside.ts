// A full restore lays the files that were in use aside. The database of that time, once it comes back, still names them.
import { lstat, readdir, rename } from 'node:fs/promises';
import { join } from 'node:path';
import { DATA_FOLDERS, getDataDir } from '#main/core/installation/dataDir';
import { isThere } from '#main/core/migration/dataFiles';
import { decodeName, rawPath } from '#main/core/migration/rawNames';
import { RESTORE_PREVIOUS_PREFIX, restoreDirs, timestamp } from '../folders';

/**
 * Brings back what is missing of the files that were laid aside since a database was saved, and replaces none. Never
 * fails: that database is in use already.
 */
export async function bringBackFiles(savedAt: string): Promise<void> {
  const since = RESTORE_PREVIOUS_PREFIX + timestamp(new Date(Date.parse(savedAt) || 0));
  for (const folder of restoreDirs()) {
    const laidAside = (await readdir(folder).catch(() => [])).filter(
      (name) => name.startsWith(RESTORE_PREVIOUS_PREFIX) && name >= since,
    );
    // The oldest first: they are the nearest to the database.
    for (const name of laidAside.sort()) {
      for (const dataFolder of DATA_FOLDERS) {
        await fillUp(join(getDataDir(), dataFolder), join(folder, name, dataFolder));
      }
    }
  }
}

async function fillUp(target: string, source: string): Promise<void> {
  if (!isThere(source)) return;
  try {
    if (!isThere(target)) return await rename(rawPath(source), rawPath(target));
    if (!(await isFolder(source)) || !(await isFolder(target))) return;
    for (const entry of await readdir(rawPath(source), 'buffer')) {
      const name = decodeName(entry);
      await fillUp(join(target, name), join(source, name));
    }
  } catch (error) {
    console.error('[backup] could not bring back:', source, error);
  }
}

const isFolder = async (path: string) => (await lstat(rawPath(path))).isDirectory();
