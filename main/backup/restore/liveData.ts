// What every kind of restore does around the data that are in use.
import { rmSync } from 'node:fs';
import { INSTALLATION_FILES, isDamagedDatabase } from '#main/core/installation/dataDir';
import { closeDatabase, getDatabasePath } from '#main/core/store/database';
import { rebaseStoredPaths } from '#main/core/store/storedPaths';
import { BACKUP_DIR, RESTORE_DIR } from '../folders';

const RESTORE_PRESERVE_ROOTS = [BACKUP_DIR, RESTORE_DIR, ...INSTALLATION_FILES];

/** Whether no restore may touch this entry of the data directory. Most disks take "Backups" for the same name. */
export function isPreserved(name: string): boolean {
  return RESTORE_PRESERVE_ROOTS.includes(name.toLowerCase()) || isDamagedDatabase(name);
}

/** Takes the length of an archive's database. Without one, or with an empty one, the user would lose every record. */
export function expectDatabase(size: number | undefined): void {
  if (!size) throw new Error('备份文件中没有数据库');
}

/** The log of one database must never meet another one under the same name. */
export function removeSqliteSidecars(): void {
  for (const ending of ['-wal', '-shm']) rmSync(getDatabasePath() + ending, { force: true });
}

/** Opens the restored store, which brings an older one up to date, and points its paths to this data directory. */
export async function adoptRestoredStore(): Promise<void> {
  try {
    await rebaseStoredPaths();
  } finally {
    closeDatabase();
  }
}
