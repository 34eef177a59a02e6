import type { BackupInterval, BackupSettings } from '#common/installation/backup';
import { getSetting, setSetting } from '#main/core/store/settings';

const INTERVAL_KEY = 'backup_auto_interval';
const MAX_COUNT_KEY = 'backup_max_count';
const LAST_AUTO_KEY = 'backup_last_auto';

const HOURS_BETWEEN = { off: Number.POSITIVE_INFINITY, daily: 24, weekly: 168 };
const DEFAULT_COUNT = 5;
const HIGHEST_COUNT = 100;

function isInterval(value: unknown): value is BackupInterval {
  return typeof value === 'string' && Object.hasOwn(HOURS_BETWEEN, value);
}

function getAutoBackupInterval(): BackupInterval {
  const stored = getSetting(INTERVAL_KEY);
  return isInterval(stored) ? stored : 'off';
}

export function getMaxBackupCount(): number {
  const count = Number.parseInt(getSetting(MAX_COUNT_KEY) ?? '', 10);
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
    if (!Number.isFinite(maxCount) || maxCount < 1) throw new Error(`Invalid maxCount: ${maxCount}`);
    setSetting(MAX_COUNT_KEY, String(Math.min(Math.trunc(maxCount), HIGHEST_COUNT)));
  }
}

export function shouldAutoBackup(): boolean {
  const interval = getAutoBackupInterval();
  if (interval === 'off') return false;
  // Rounded, since the hourly look comes a moment before the day is full.
  const hours = Math.round((Date.now() - Date.parse(getSetting(LAST_AUTO_KEY) ?? '')) / 3_600_000);
  return !(hours >= 0 && hours < HOURS_BETWEEN[interval]); // a time that cannot be read, or lies ahead, counts as none
}

export function markAutoBackupDone(): void {
  setSetting(LAST_AUTO_KEY, new Date().toISOString());
}

/**
 * Called on a restored store, with the number of the one before it. Its own may be smaller, and its last backup long
 * ago: the next start would delete archives, among them the one just restored.
 */
export function spareArchives(formerCount: number): void {
  if (formerCount > getMaxBackupCount()) setSetting(MAX_COUNT_KEY, String(formerCount));
  markAutoBackupDone();
}
