// What every start does for the backups, without holding up the window.
import { readdirSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#common/errors';
import { backupDatabase } from './backup';
import { markAutoBackupDone, shouldAutoBackup } from './backupSettings';
import { getStagingDir, RESTORE_PREVIOUS_PREFIX, RESTORE_STAGING_PREFIX, restoreDirs, safeRemove } from './folders';
import { CancelledError } from './task';

const PREVIOUS_TTL_DAYS = 7;

const logAs = (what: string) => (error: unknown) => {
  if (!(error instanceof CancelledError)) console.error(what, error);
};

let outcome: Promise<string | undefined> | undefined;

/** Never fails: it answers why the automatic backup could not be made. */
export function runStartupTasks(): Promise<string | undefined> {
  outcome = clearUpAndBackUp();
  return outcome;
}

/** For the page, which may ask before the backup has ended. */
export async function autoBackupFailure(): Promise<string | undefined> {
  return outcome;
}

/** The clearing up comes first, since it may make the room that the backup needs. */
async function clearUpAndBackUp(): Promise<string | undefined> {
  await cleanupOrphanedPartials().catch(logAs('[backup] cleanup partials failed:'));
  await cleanupExpiredPreviousDirs().catch(logAs('[backup] cleanup previous dirs failed:'));
  try {
    await backupWhenDue();
  } catch (error) {
    logAs('[backup] auto backup failed:')(error);
    if (!(error instanceof CancelledError)) return messageOf(error);
  }
}

async function cleanupOrphanedPartials(): Promise<void> {
  const folder = getStagingDir();
  const orphans = readdirSync(folder); // before any page can begin something new in there
  await Promise.all(orphans.map((name) => safeRemove(join(folder, name))));
}

/** What restores have replaced, and what a killed one had extracted. */
async function cleanupExpiredPreviousDirs(): Promise<void> {
  const expired = Date.now() - PREVIOUS_TTL_DAYS * 24 * 3_600_000;
  for (const folder of restoreDirs()) {
    for (const name of await readdir(folder)) {
      if (![RESTORE_PREVIOUS_PREFIX, RESTORE_STAGING_PREFIX].some((prefix) => name.startsWith(prefix))) continue;
      const stats = await lstat(join(folder, name)).catch(() => undefined);
      if (stats && stats.mtimeMs < expired) await safeRemove(join(folder, name));
    }
  }
}

async function backupWhenDue(): Promise<void> {
  if (!shouldAutoBackup()) return;
  await backupDatabase();
  markAutoBackupDone();
}
