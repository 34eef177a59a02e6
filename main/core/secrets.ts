// The installation's device id, and the protection of stored credentials by a key derived from it.
import { createCipheriv, createDecipheriv, randomBytes, randomUUID, scryptSync } from 'node:crypto';
import { mkdirSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { replaceFileSync } from './files';
import { getUserDataDir, PRIVATE_FOLDER } from './installation/userData';

export const DEVICE_ID_FILE = 'device-id.txt';
const ALGO = 'aes-256-gcm';
const SALT = 'trellisk-salt-v1'; // another salt would make every stored secret unreadable
const ENCRYPTED = /^v1:[0-9a-f]{24}:[0-9a-f]{32}:(?:[0-9a-f]{2})+$/i;

let deviceId: string | undefined;
let key: Buffer | undefined;

function getDeviceIdPath(): string {
  return join(getUserDataDir(), DEVICE_ID_FILE);
}

export function getDeviceId(): string {
  deviceId ??= readDeviceId();
  return deviceId;
}

function readDeviceId(): string {
  const path = getDeviceIdPath();
  const fresh = randomUUID().replaceAll('-', '');
  try {
    const stored = readFileSync(path, 'utf8').trim();
    if (stored && stored.length <= 64) return stored;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== 'ENOENT') {
      console.error('[device-id] read failed:', error);
      return fresh; // for this process alone: a new file would make every stored secret unreadable
    }
  }
  try {
    mkdirSync(dirname(path), PRIVATE_FOLDER);
    replaceFileSync(path, fresh, { mode: 0o600 });
  } catch (error) {
    console.error('[device-id] persist failed:', error);
  }
  return fresh;
}

/** Derived once for each process: it costs noticeable time and 16 MiB. */
function getKey(): Buffer {
  key ??= scryptSync(getDeviceId(), SALT, 32, { N: 16384, r: 8, p: 1 });
  return key;
}

export function encryptSecret(plain: string | null | undefined): string {
  if (!plain) return '';
  const vector = randomBytes(12);
  const cipher = createCipheriv(ALGO, getKey(), vector);
  const content = Buffer.concat([cipher.update(plain, 'utf8'), cipher.final()]);
  return ['v1', ...[vector, cipher.getAuthTag(), content].map((bytes) => bytes.toString('hex'))].join(':');
}

/** Fails for a text that another installation encrypted, or that is none of ours. */
export function decryptSecret(stored: string | null | undefined): string {
  if (!stored) return '';
  const [version, vector, tag, content, ...more] = stored.split(':');
  if (version !== 'v1' || vector === undefined || tag === undefined || content === undefined || more.length) {
    throw new Error('Invalid encrypted secret format');
  }
  const decipher = createDecipheriv(ALGO, getKey(), Buffer.from(vector, 'hex'), { authTagLength: 16 });
  decipher.setAuthTag(Buffer.from(tag, 'hex'));
  return decipher.update(content, 'hex', 'utf8') + decipher.final('utf8');
}

export function isEncrypted(stored: string): boolean {
  return ENCRYPTED.test(stored);
}

/**
 * A secret as it stands in a record: text in clear, which earlier versions stored, is read as it is, and what cannot
 * be decrypted here reads as empty, so that it never breaks the list it stands in.
 */
export function readSecret(stored: string | null | undefined): string {
  if (!stored || !isEncrypted(stored)) return stored ?? '';
  try {
    return decryptSecret(stored);
  } catch {
    return '';
  }
}
