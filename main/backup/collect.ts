// Which files of the data directory belong in an archive.
import { existsSync } from 'node:fs';
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { BackupType } from '#common/backup';
import { DATABASE_FILE, INSTALLATION_FILES } from '#main/core/dataDir';
import { isBesideName } from '#main/core/files';
import { isPathUnder } from '#main/core/paths';
import { BACKUP_DIR } from './folders';
import { pathFault } from './format';

/** With the installation's files an archive would carry the key to its own secrets. */
const EXCLUDE_ROOT_ENTRIES = [BACKUP_DIR, 'node_modules', 'tmp', '.thumb-cache', ...INSTALLATION_FILES];
const EXCLUDE_EXTS = ['.db-wal', '.db-shm', '.db-journal'];

export interface CollectedFile {
  /** Relative to the data directory, with "/" between segments */
  relPath: string;
  /** Where its bytes are read */
  absPath: string;
}

function isExcluded(name: string, isInRoot: boolean): boolean {
  const hasExcludedExt = EXCLUDE_EXTS.some((ending) => name.toLowerCase().endsWith(ending));
  return hasExcludedExt || isBesideName(name) || (isInRoot && EXCLUDE_ROOT_ENTRIES.includes(name));
}

/** Regular files only. What cannot be looked at, or could not be restored, is left out with a line in the log. */
export async function collectDataFiles(
  dataDir: string,
  type: BackupType,
  signal: AbortSignal,
): Promise<CollectedFile[]> {
  if (type === 'auto') {
    const absPath = join(dataDir, DATABASE_FILE);
    return existsSync(absPath) ? [{ relPath: DATABASE_FILE, absPath }] : [];
  }
  const files: CollectedFile[] = [];

  async function walk(folder: string, prefix: string) {
    for (const name of await readdir(folder)) {
      if (signal.aborted) return;
      if (isExcluded(name, !prefix)) continue;
      const relPath = prefix + name;
      await visit(join(folder, name), relPath).catch((error) => leaveOut(relPath, error));
    }
  }

  async function visit(absPath: string, relPath: string) {
    if (pathFault(relPath, dataDir)) throw new Error('A restore would refuse its name');
    let stats = await lstat(absPath);
    // Somebody has moved a folder to another disk. A link that leads back here would bring everything excluded along.
    if (stats.isSymbolicLink() && !relPath.includes('/')) {
      if (!isPathUnder(await realpath(dataDir), await realpath(absPath))) stats = await stat(absPath);
    }
    if (stats.isDirectory()) await walk(absPath, `${relPath}/`);
    else if (stats.isFile()) files.push({ relPath, absPath });
  }

  await walk(dataDir, ''); // an unreadable data directory fails the backup: it is not an empty one
  return files;
}

function leaveOut(relPath: string, error: Error): void {
  console.warn('[backup] left out:', relPath, error.message);
}
