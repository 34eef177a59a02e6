// What every kind of restore does around the data that are in use.
import { rmSync } from 'node:fs';
import { INSTALLATION_FILES, isDamagedDatabase } from '#main/core/installation/dataDir';
import { closeDatabase, getDatabasePath, whileDatabaseIsClosed } from '#main/core/store/database';
import { rebaseStoredPaths } from '#main/core/store/storedPaths';
import { markAutoBackupDone } from '../autoBackup';
import { getMaxBackupCount, setSettings } from '../backupSettings';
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

/**
 * Lets `bring` put another store in the place of the one in use. Opening that one brings it up to date; then its paths
 * are pointed to this data directory.
 */
export async function exchangeStore(bring: () => Promise<void>): Promise<void> {
  const formerCount = readFormerCount();
  await whileDatabaseIsClosed(async () => {
    removeSqliteSidecars();
    await bring();
  });
  try {
    await rebaseStoredPaths();
    spareArchives(formerCount);
  } finally {
    closeDatabase();
  }
}

/**
 * The restored store's number may be smaller than the one before it, and its last backup long ago: the next start would
 * delete archives, among them the one just restored.
 */
function spareArchives(formerCount: number): void {
  if (formerCount > getMaxBackupCount()) setSettings({ maxCount: formerCount });
  markAutoBackupDone();
}

function readFormerCount(): number {
  try {
    return getMaxBackupCount();
  } catch {
    return 0; // a store that cannot be read is the very reason for many a restore
  }
}
