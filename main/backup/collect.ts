// Which files of the data directory belong in an archive.
import { existsSync, lstatSync, type Stats } from 'node:fs';
import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { BackupType } from '#common/installation/backup';
import { inBatches } from '#main/core/batches';
import { isBesideName } from '#main/core/files';
import { DATABASE_FILE, INSTALLATION_FILES, isDamagedDatabase } from '#main/core/installation/dataDir';
import { isPathUnder } from '#main/core/paths';
import { BACKUP_DIR, RESTORE_DIR } from './folders';
import { pathFault } from './format';

/** With the installation's files an archive would carry the key to its own secrets. */
const EXCLUDE_ROOT_ENTRIES = [BACKUP_DIR, RESTORE_DIR, 'node_modules', 'tmp', '.thumb-cache', ...INSTALLATION_FILES];
/** What a system keeps for itself on every drive, should one of our folders be a link to a whole drive */
const DRIVE_FOLDERS = ['System Volume Information', '$RECYCLE.BIN', 'lost+found', '.Trashes', '.Spotlight-V100'];
const EXCLUDE_EXTS = ['.db-wal', '.db-shm', '.db-journal'];

export interface CollectedFile {
  /** Relative to the data directory, with "/" between segments */
  relPath: string;
  /** Where its bytes are read */
  absPath: string;
}

function isExcluded(name: string, isInRoot: boolean): boolean {
  if (isInRoot && (EXCLUDE_ROOT_ENTRIES.includes(name) || isDamagedDatabase(name))) return true;
  const hasExcludedExt = EXCLUDE_EXTS.some((ending) => name.toLowerCase().endsWith(ending));
  return hasExcludedExt || isBesideName(name) || DRIVE_FOLDERS.includes(name);
}

/**
 * The relative paths of regular files. What has gone since it was listed, or could not be restored, is left out with a
 * line in the log. Anything else that cannot be looked at fails the backup: a restore would take it for deleted.
 */
export async function collectDataFiles(dataDir: string, type: BackupType, signal: AbortSignal): Promise<string[]> {
  if (type === 'auto') return existsSync(join(dataDir, DATABASE_FILE)) ? [DATABASE_FILE] : [];
  const files: string[] = [];

  async function walk(folder: CollectedFile) {
    const prefix = folder.relPath && `${folder.relPath}/`;
    const listed = (await readdir(folder.absPath, { withFileTypes: true }).catch(unlessGone(folder))) ?? [];
    for await (const batch of inBatches(listed)) {
      for (const found of batch) {
        if (signal.aborted) return;
        if (isExcluded(found.name, !prefix)) continue;
        const entry = { relPath: prefix + found.name, absPath: join(folder.absPath, found.name) };
        const type = found.isSymbolicLink() ? await lookBehindLink(entry, dataDir).catch(unlessGone(entry)) : found;
        if (pathFault(entry.relPath, dataDir)) leaveOut(entry)(new Error('A restore would refuse its name'));
        else if (type?.isFile()) files.push(entry.relPath);
        else if (type?.isDirectory()) await walk(entry);
      }
    }
  }

  await walk({ relPath: '', absPath: dataDir });
  return files;
}

/** A folder on Windows also lists as links what OneDrive or a deduplicated drive keeps: these are files and folders. */
async function lookBehindLink({ relPath, absPath }: CollectedFile, dataDir: string): Promise<Stats> {
  const stats = await lstat(absPath);
  if (!stats.isSymbolicLink() || relPath.includes('/')) return stats;
  // Somebody has moved a folder to another disk. A link that leads back here would bring everything excluded along.
  return isPathUnder(await realpath(dataDir), await realpath(absPath)) ? stats : stat(absPath);
}

function unlessGone(entry: CollectedFile) {
  return (error: NodeJS.ErrnoException) => {
    const reason = error.code === 'ENOENT' ? '它链接到的位置不存在，所在的磁盘可能没有连接' : error.message;
    return leaveOutGone(entry)(new Error(`无法读取 ${entry.absPath}，没有生成备份：${reason}`, { cause: error }));
  };
}

/** For an entry that cannot be read. Only one that has gone since may be left out, and never the database. */
export function leaveOutGone(file: CollectedFile) {
  return (error: Error) => {
    if (file.relPath === DATABASE_FILE || !hasGone(file)) throw error;
    return leaveOut(file)(error);
  };
}

/** What lies behind a link at the top is away with its disk, and has not gone, for as long as the link is there. */
function hasGone({ relPath, absPath }: CollectedFile): boolean {
  function isThere(path: string): boolean {
    try {
      return Boolean(lstatSync(path, { throwIfNoEntry: false }));
    } catch {
      return true; // its folder is closed to us
    }
  }
  const top = absPath.slice(0, absPath.length - relPath.length) + relPath.split('/')[0];
  return !isThere(absPath) && (existsSync(top) || !isThere(top));
}

function leaveOut({ relPath }: CollectedFile) {
  return (error: Error): undefined => void console.warn('[backup] left out:', relPath, error.message);
}
