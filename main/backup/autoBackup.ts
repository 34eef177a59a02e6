// The backup that the application makes by itself. It becomes due at a start and also while the application runs, since
// closing the window does not end it.
import { messageOf } from '#common/errors';
import { passGate } from '#main/core/gate';
import { getSetting, setSetting } from '#main/core/store/settings';
import { pushToAllWindows } from '#main/core/windows';
import { backupDatabase } from './backup';
import { getSettings } from './backupSettings';
import { CancelledError, isTaskRunning } from './task';

const LAST_AUTO_KEY = 'backup_last_auto';
const HOURS_BETWEEN = { off: Number.POSITIVE_INFINITY, daily: 24, weekly: 168 };
const LOOK_INTERVAL_MS = 3_600_000;

let failure: string | undefined;

/** Why the last automatic backup could not be made. A page that is open then is told. */
export function autoBackupFailure(): string | undefined {
  return failure;
}

export function lookForDueBackups(): void {
  setInterval(backUpWhenDue, LOOK_INTERVAL_MS).unref();
}

/** Never fails. Waits while files are moved; beside another backup it leaves the matter to the next look. */
export function backUpWhenDue(): Promise<void> {
  return passGate(async () => {
    try {
      if (isTaskRunning() || !isDue()) return;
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

function isDue(): boolean {
  const { interval } = getSettings();
  if (interval === 'off') return false;
  // Rounded, since the hourly look comes a moment before the day is full.
  const hours = Math.round((Date.now() - Date.parse(getSetting(LAST_AUTO_KEY) ?? '')) / 3_600_000);
  return !(hours >= 0 && hours < HOURS_BETWEEN[interval]); // a time that cannot be read, or lies ahead, counts as none
}

export function markAutoBackupDone(): void {
  setSetting(LAST_AUTO_KEY, new Date().toISOString());
}
