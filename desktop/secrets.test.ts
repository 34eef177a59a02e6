/*
 * Exercises the secret store with real files in a temporary folder and a map in place of the
 * system's keyring, whose lock a test can switch. The keyring is emptied and unlocked before each
 * test, while the folder lives through the whole run, so a later test may find entries of an
 * earlier one.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { createSecretStore } from './secrets';

const folder = mkdtempSync(join(tmpdir(), 'trellisk-secrets-'));
afterAll(() => rmSync(folder, { recursive: true }));

/** The system's keyring: entries by service and name, or a failure for each call while it is locked. */
const keyring = vi.hoisted(() => ({ entries: new Map<string, string>(), isLocked: false }));
vi.mock('@napi-rs/keyring', () => ({
  AsyncEntry: class {
    constructor(
      readonly service: string,
      readonly name: string,
    ) {}
    /**
     * Being async, it turns the lock into a rejected promise instead of a throw at the call.
     */
    async run<Result>(action: (key: string) => Result) {
      if (keyring.isLocked) throw new Error('locked');
      return action(`${this.service}|${this.name}`);
    }
    getPassword = () => this.run((key) => keyring.entries.get(key) ?? null);
    setPassword = (value: string) => this.run((key) => keyring.entries.set(key, value));
    deletePassword = () => this.run((key) => keyring.entries.delete(key));
  },
}));

beforeEach(() => {
  keyring.entries.clear();
  keyring.isLocked = false;
});

test('a secret in the file can be read after a restart, by this user alone, and is not there in clear', async () => {
  const options = { folder, userData: '/data', useFile: true };
  // A new store for each step remembers nothing of the one before, so the answers must come from
  // the files.
  await createSecretStore(options).set('cloud_token', '令牌-123');
  await createSecretStore(options).set('login_saved_password', 'p');
  expect(await createSecretStore(options).get('cloud_token')).toBe('令牌-123');
  for (const name of readdirSync(folder)) {
    expect(readFileSync(join(folder, name), 'utf8')).not.toContain('123');
    if (process.platform !== 'win32') expect(statSync(join(folder, name)).mode & 0o777).toBe(0o600);
  }
  await createSecretStore(options).remove('cloud_token');
  expect(await createSecretStore(options).get('cloud_token')).toBeNull();
  expect(await createSecretStore(options).get('login_saved_password')).toBe('p');
  expect(keyring.entries.size).toBe(0);
});

test('damaged files cost the secrets in them, and take new ones', async () => {
  const store = createSecretStore({ folder, userData: '/data', useFile: true });
  // Valid JSON that is no record, broken JSON, and nothing. As a key they have 4, 1 and 0 bytes
  // instead of 32, so the next set makes a new one.
  for (const content of ['null', '[', '']) {
    await store.set('token', '1');
    writeFileSync(join(folder, 'secrets.json'), content);
    expect(await store.get('token')).toBeNull();
    writeFileSync(join(folder, 'secrets.key'), content);
    await store.set('token', '2');
    expect(await store.get('token')).toBe('2');
  }
});

test('the keyring keeps the secrets of two installations apart', async () => {
  const [one, two] = ['/one', '/two'].map((userData) => createSecretStore({ folder, userData, useFile: false }));
  // The test before leaves a token in the shared folder. The file is asked before the keyring, so
  // this set must also remove that entry, or both stores would answer with it.
  await one?.set('token', '1');
  expect([await one?.get('token'), await two?.get('token')]).toEqual(['1', null]);
});

test('the newest word counts while the keyring comes and goes', async () => {
  const store = createSecretStore({ folder, userData: '/data', useFile: false });
  await store.set('token', 'old');
  keyring.isLocked = true;
  // The keyring refuses, so this goes to the file while the keyring still holds 'old'; get asks
  // the file first.
  await store.set('token', 'new');
  keyring.isLocked = false;
  expect(await store.get('token')).toBe('new');
  await store.set('token', 'newest');
  keyring.isLocked = true;
  // Notes the removal in the file, which hides the 'newest' that the locked keyring still holds.
  await store.remove('token');
  keyring.isLocked = false;
  expect(await store.get('token')).toBeNull();
});
