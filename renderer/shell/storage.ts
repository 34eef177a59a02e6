// What the pages remember, in their own storage or among the settings. A value that cannot be read or written stops nothing.
import type { SettingKey } from '#common/records/settings';

/** The stored JSON value; undefined where there is none, or a broken one. */
export function readStored(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? '') ?? undefined;
  } catch {
    return undefined;
  }
}

export function writeStored(key: string, value: unknown) {
  writeStoredText(key, JSON.stringify(value));
}

export function writeStoredText(key: string, text: string) {
  try {
    localStorage.setItem(key, text);
  } catch (error) {
    console.warn(`"${key}" could not be stored:`, error); // the storage is full
  }
}

/** For choices that are stored as they are made, and hold for now whether that succeeds or not */
export function storeSetting(key: SettingKey, value: string): void {
  api.settings.invoke('set', key, value).catch(() => {});
}
