/*
 * Checks through a real store that settings come back as text and that a secret one is encrypted
 * in its row yet readable through both getters.
 */
import { expect, test } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';
import { getDatabase } from './database';
import { getAllSettings, getSetting, setSetting } from './settings';

useTemporaryUserData();

/**
 * Reads the row itself, past the decryption in `getSetting`.
 */
const stored = (key: string) => getDatabase().prepare('SELECT value FROM settings WHERE key = ?').pluck().get(key);

test('the last value of a key is kept as text', () => {
  expect(getAllSettings()).toEqual({});
  setSetting('backup_max_count', '5');
  setSetting('backup_max_count', 7 as unknown as string);
  expect(getSetting('backup_max_count')).toBe('7');
  expect(getAllSettings()).toEqual({ backup_max_count: '7' });
  // The column refuses a missing value, and the earlier one survives the failed write.
  expect(() => setSetting('backup_max_count', undefined as unknown as string)).toThrow('NOT NULL');
  expect(getSetting('backup_max_count')).toBe('7');
});

test('the embedding key is readable and stands nowhere in clear', () => {
  setSetting('vector_api_key', 'sk-secret');
  expect(stored('vector_api_key')).not.toContain('sk-secret');
  expect(getSetting('vector_api_key')).toBe('sk-secret');
  expect(getAllSettings().vector_api_key).toBe('sk-secret');
  // Puts clear text in the row, which `setSetting` would have encrypted.
  getDatabase().exec("UPDATE settings SET value = 'sk-older' WHERE key = 'vector_api_key'");
  expect(getSetting('vector_api_key')).toBe('sk-older');
});
