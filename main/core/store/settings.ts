/*
 * Keeps settings as rows of key and text. Values of keys that `isSecretSetting` names are
 * encrypted on the way in and decrypted in `readValue`, which both getters use.
 */
import { isSecretSetting, type SettingKey, type Settings } from '#common/records/settings';
import { encryptSecret, readSecret } from '../secrets';
import { getDatabase } from './database';

export function getSetting(key: SettingKey): string | null {
  const value = getDatabase()
    .prepare<[SettingKey], string>('SELECT value FROM settings WHERE key = ?')
    .pluck()
    .get(key);
  // No row gives null, while a stored empty text stays an empty text.
  return value === undefined ? null : readValue(key, value);
}

export function setSetting(key: SettingKey, value: string): void {
  // a number bound to a text column would come back as "5.0"
  const text = typeof value === 'number' ? String(value) : value;
  getDatabase()
    .prepare('INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value')
    .run(key, isSecretSetting(key) ? storedSecret(text) : text);
}

export function getAllSettings(): Settings {
  const rows = getDatabase().prepare<[], { key: SettingKey; value: string }>('SELECT key, value FROM settings').all();
  return Object.fromEntries(rows.map(({ key, value }) => [key, readValue(key, value)]));
}

function storedSecret(text: string | null): string | null {
  // A missing value passes unchanged so that the column refuses it; `encryptSecret` would make it
  // an empty text and overwrite the stored secret.
  return text == null ? text : encryptSecret(text);
}

function readValue(key: SettingKey, value: string): string {
  return isSecretSetting(key) ? readSecret(value) : value;
}
