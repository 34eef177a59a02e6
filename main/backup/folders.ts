// The backups folder and the names of what lies in it.
import { existsSync, mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { open, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { besidePath } from '#main/core/files';
import { getDataDir } from '#main/core/installation/dataDir';

export const BACKUP_DIR = 'backups';
/** At the top of the data directory: where restores work when `backups` is a link to another drive */
export const RESTORE_DIR = '.restore';
const STAGING_DIR = '.staging';
export const RESTORE_STAGING_PREFIX = '.restore-staging-';
export const RESTORE_PREVIOUS_PREFIX = '.restore-previous-';

function made(folder: string): string {
  mkdirSync(folder, { recursive: true });
  return folder;
}

export function getBackupDir(): string {
  return made(join(getDataDir(), BACKUP_DIR));
}

/** Where files lie until they are whole; every start empties it. */
export function getStagingDir(): string {
  return made(join(getBackupDir(), STAGING_DIR));
}

export function inBackupDir(name: string): string {
  return join(getBackupDir(), name);
}

/** Nothing can be renamed from one drive to another, so a restore works where that succeeds. */
export function makeRestoreDir(): string {
  const probe = besidePath(join(getDataDir(), BACKUP_DIR));
  const moved = join(getStagingDir(), basename(probe));
  try {
    writeFileSync(probe, '');
    renameSync(probe, moved);
    return getBackupDir();
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'EXDEV') throw error;
    return made(join(getDataDir(), RESTORE_DIR));
  } finally {
    for (const path of [probe, moved]) rmSync(path, { force: true });
  }
}

/** Wherever restores may have left something */
export function restoreDirs(): string[] {
  return [BACKUP_DIR, RESTORE_DIR].map((name) => join(getDataDir(), name)).filter((folder) => existsSync(folder));
}

/** "20260309-080512-042" by the user's clock */
export function timestamp(time = new Date()): string {
  const local = new Date(time.getTime() - time.getTimezoneOffset() * 60_000);
  return local.toISOString().replace(/[-:Z]/g, '').replace(/[T.]/g, '-');
}

export const isV1Backup = (name: string) => /\.zip$/i.test(name);
export const isLegacyDbBackup = (name: string) => /\.sqlite$/i.test(name);
const isLegacyFullBackup = (name: string) => /\.bak$/i.test(name);
export const isLegacyBackup = (name: string) => isLegacyDbBackup(name) || isLegacyFullBackup(name);

/** Removes a file or a whole folder; a failure is only logged. */
export async function safeRemove(path: string): Promise<void> {
  await rm(path, { recursive: true, force: true }).catch((error) =>
    console.error('[backup] safeRemove failed:', path, error),
  );
}

/** Lets a folder's names outlast a power cut, where the system can be asked to: Windows and some shares cannot. */
export async function flushNames(folder: string): Promise<void> {
  const opened = await open(folder, 'r').catch(() => undefined);
  await opened?.sync().catch(() => {});
  await opened?.close();
}
