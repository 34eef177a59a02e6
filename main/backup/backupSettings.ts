/*
 * Keeps the backup interval and the number of backups to retain in the settings store, reading an
 * unusable stored value as a default but refusing an unusable new one with an error.
 */
import type { BackupInterval, BackupSettings } from '#common/installation/backup';
import { getSetting, setSetting } from '#main/core/store/settings';

const INTERVAL_KEY = 'backup_auto_interval';
const MAX_COUNT_KEY = 'backup_max_count';

const INTERVALS: BackupInterval[] = ['off', 'daily', 'weekly'];
const DEFAULT_COUNT = 5;
const HIGHEST_COUNT = 100;

function isInterval(value: unknown): value is BackupInterval {
  return INTERVALS.includes(value as BackupInterval);
}

function getAutoBackupInterval(): BackupInterval {
  const stored = getSetting(INTERVAL_KEY);
  return isInterval(stored) ? stored : 'off';
}

export function getMaxBackupCount(): number {
  const count = Number.parseInt(getSetting(MAX_COUNT_KEY) ?? '', 10);
  // NaN fails the comparison as well, so a missing or unreadable count gives 5, as "0" does, while
  // "250" gives 100.
  return count >= 1 ? Math.min(count, HIGHEST_COUNT) : DEFAULT_COUNT;
}

export function getSettings(): BackupSettings {
  return { interval: getAutoBackupInterval(), maxCount: getMaxBackupCount() };
}

export function setSettings({ interval, maxCount }: Partial<BackupSettings>): void {
  if (interval !== undefined) {
    if (!isInterval(interval)) throw new Error(`Invalid backup interval: ${interval}`);
    setSetting(INTERVAL_KEY, interval);
  }
  if (maxCount !== undefined) {
    // Infinity is refused here, not capped like other large numbers.
    if (!Number.isFinite(maxCount) || maxCount < 1) throw new Error(`Invalid maxCount: ${maxCount}`);
    // 7.9 is stored as "7" and 500 as "100".
    setSetting(MAX_COUNT_KEY, String(Math.min(Math.trunc(maxCount), HIGHEST_COUNT)));
  }
}
