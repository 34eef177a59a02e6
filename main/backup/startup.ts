// What every start does for the backups, without holding up the window.
import { readdirSync } from 'node:fs';
import { lstat, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { backUpWhenDue } from './autoBackup';
import { getStagingDir, RESTORE_PREVIOUS_PREFIX, RESTORE_STAGING_PREFIX, restoreDirs, safeRemove } from './folders';

const PREVIOUS_TTL_DAYS = 7;

const logAs = (what: string) => (error: unknown) => console.error(what, error);

/** Never fails. The clearing up comes first, since it may make the room that the backup needs. */
export async function runStartupTasks(): Promise<void> {
  await cleanupOrphanedPartials().catch(logAs('[backup] cleanup partials failed:'));
  await cleanupExpiredPreviousDirs().catch(logAs('[backup] cleanup previous dirs failed:'));
  await backUpWhenDue();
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
