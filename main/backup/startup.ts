// What every start does for the backups, without holding up the window, and the automatic backup, which also becomes due
// while the application runs: closing its window does not end it.
import { readdirSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { messageOf } from '#common/errors';
import { passGate } from '#main/core/gate';
import { pushToAllWindows } from '#main/core/windows';
import { backupDatabase } from './backup';
import { markAutoBackupDone, shouldAutoBackup } from './backupSettings';
import { getStagingDir, RESTORE_PREVIOUS_PREFIX, RESTORE_STAGING_PREFIX, restoreDirs, safeRemove } from './folders';
import { CancelledError, isTaskRunning } from './task';

const PREVIOUS_TTL_DAYS = 7;
const LOOK_INTERVAL_MS = 3_600_000;

const logAs = (what: string) => (error: unknown) => console.error(what, error);

let failure: string | undefined;

/** Why the last automatic backup could not be made. A page that is open then is told. */
export function autoBackupFailure(): string | undefined {
  return failure;
}

/** Never fails. The clearing up comes first, since it may make the room that the backup needs. */
export async function runStartupTasks(): Promise<void> {
  await cleanupOrphanedPartials().catch(logAs('[backup] cleanup partials failed:'));
  await cleanupExpiredPreviousDirs().catch(logAs('[backup] cleanup previous dirs failed:'));
  await backUpWhenDue();
}

export function lookForDueBackups(): void {
  setInterval(backUpWhenDue, LOOK_INTERVAL_MS).unref();
}

/** Never fails. Waits while files are moved; beside another backup it leaves the matter to the next look. */
export function backUpWhenDue(): Promise<void> {
  return passGate(async () => {
    try {
      if (isTaskRunning() || !shouldAutoBackup()) return;
      await backupDatabase();
      markAutoBackupDone();
      failure = undefined;
    } catch (error) {
      if (error instanceof CancelledError) return;
      console.error('[backup] auto backup failed:', error);
      failure = messageOf(error);
    }
    pushToAllWindows('backup:autoEnded', { failure });
  });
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
