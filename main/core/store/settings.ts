// One text for each key. The keys belong to the services and pages that use them.

import { encryptSecret, readSecret } from '../secrets';
import { getDatabase } from './database';

const SECRET_KEYS = ['vector_api_key'];

export function getSetting(key: string): string | null {
  const value = getDatabase().prepare<[string], string>('SELECT value FROM settings WHERE key = ?').pluck().get(key);
  return value === undefined ? null : readValue(key, value);
}

export function setSetting(key: string, value: string): void {
  // a number bound to a text column would come back as "5.0"
  const text = typeof value === 'number' ? String(value) : value;
  getDatabase()
    .prepare('INSERT INTO settings (key, value) VALUES (?, ?) ON CONFLICT (key) DO UPDATE SET value = excluded.value')
    .run(key, SECRET_KEYS.includes(key) ? storedSecret(text) : text);
}

export function getAllSettings(): Record<string, string> {
  const rows = getDatabase().prepare<[], { key: string; value: string }>('SELECT key, value FROM settings').all();
  return Object.fromEntries(rows.map(({ key, value }) => [key, readValue(key, value)]));
}

function storedSecret(text: string | null): string | null {
  return text == null ? text : encryptSecret(text);
}

function readValue(key: string, value: string): string {
  return SECRET_KEYS.includes(key) ? readSecret(value) : value;
}
