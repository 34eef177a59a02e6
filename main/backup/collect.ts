// Which files of the data directory belong in an archive.
import { existsSync, type Stats } from 'node:fs';
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { BackupType } from '#common/installation/backup';
import { inBatches } from '#main/core/batches';
import { isBesideName } from '#main/core/files';
import { DATABASE_FILE, INSTALLATION_FILES } from '#main/core/installation/dataDir';
import { isPathUnder } from '#main/core/paths';
import { FILES_AT_ONCE } from './chunks';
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
    const names = (await readdir(folder)).filter((name) => !isExcluded(name, !prefix));
    for await (const batch of inBatches(names, FILES_AT_ONCE)) {
      if (signal.aborted) return;
      const entries = batch.map((name) => ({ relPath: prefix + name, absPath: join(folder, name) }));
      const found = await Promise.all(entries.map((entry) => lookAt(entry, dataDir).catch(leaveOut(entry))));
      for (const [index, entry] of entries.entries()) {
        if (found[index]?.isFile()) files.push(entry);
        if (found[index]?.isDirectory()) await walk(entry.absPath, `${entry.relPath}/`).catch(leaveOut(entry));
      }
    }
  }

  await walk(dataDir, ''); // an unreadable data directory fails the backup: it is not an empty one
  return files;
}

async function lookAt({ relPath, absPath }: CollectedFile, dataDir: string): Promise<Stats> {
  if (pathFault(relPath, dataDir)) throw new Error('A restore would refuse its name');
  const stats = await lstat(absPath);
  if (!stats.isSymbolicLink() || relPath.includes('/')) return stats;
  // Somebody has moved a folder to another disk. A link that leads back here would bring everything excluded along.
  return isPathUnder(await realpath(dataDir), await realpath(absPath)) ? stats : stat(absPath);
}

/** For a collected file that cannot be read. Only one that has gone since may be left out, and never the database. */
export function leaveOutGone(file: CollectedFile) {
  return (error: Error) => {
    if (existsSync(file.absPath) || file.relPath === DATABASE_FILE) throw error;
    leaveOut(file)(error);
  };
}

function leaveOut({ relPath }: CollectedFile) {
  return (error: Error) => void console.warn('[backup] left out:', relPath, error.message);
}
