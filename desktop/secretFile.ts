/*
 * Encrypts each named text with AES-256-GCM under one random key and keeps the results as base64
 * in a JSON object. Reading and writing share the key that readKey loads, or makes when there is
 * none. A change reads the whole object, alters one entry and writes it all back, so a damaged
 * file counts as empty and the next set replaces it.
 */
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { parseRecord } from '#common/loose';

const CIPHER = 'aes-256-gcm';
const VECTOR_BYTES = 12;
const TAG_BYTES = 16;
const KEY_BYTES = 32;

/** Keeps named texts in an encrypted file, with the key in a second one; both can be read by this user alone. */
export function createSecretFile(folder: string) {
  const file = join(folder, 'secrets.json');
  const keyFile = join(folder, 'secrets.key');

  function write(path: string, content: string | Uint8Array) {
    mkdirSync(folder, { recursive: true });
    // Written aside and then renamed, so a failure midway leaves the former file whole.
    writeFileSync(`${path}.tmp`, content, { mode: 0o600, flush: true });
    renameSync(`${path}.tmp`, path);
  }

  function readKey(): Uint8Array {
    const kept = existsSync(keyFile) ? readFileSync(keyFile) : undefined;
    // A key of any other length is replaced; what was encrypted under the former one then reads as
    // undefined.
    if (kept?.length === KEY_BYTES) return kept;
    const key = randomBytes(KEY_BYTES);
    write(keyFile, key);
    return key;
  }

  function readAll(): Record<string, unknown> {
    try {
      return parseRecord(readFileSync(file, 'utf8')) ?? {};
    } catch {
      return {};
    }
  }

  return {
    /** Undefined when there is none, or none that can be read. */
    get(name: string): string | undefined {
      const all = readAll();
      if (!Object.hasOwn(all, name)) return undefined;
      try {
        const bytes = Buffer.from(String(all[name]), 'base64');
        const decipher = createDecipheriv(CIPHER, readKey(), bytes.subarray(0, VECTOR_BYTES), {
          authTagLength: TAG_BYTES,
        });
        decipher.setAuthTag(bytes.subarray(VECTOR_BYTES, VECTOR_BYTES + TAG_BYTES));
        const text = decipher.update(bytes.subarray(VECTOR_BYTES + TAG_BYTES));
        // final throws when the tag does not fit key and text, which ends in undefined.
        return Buffer.concat([text, decipher.final()]).toString('utf8');
      } catch {
        return undefined;
      }
    },
    set(name: string, value: string) {
      const vector = randomBytes(VECTOR_BYTES);
      const cipher = createCipheriv(CIPHER, readKey(), vector);
      const text = Buffer.concat([cipher.update(value, 'utf8'), cipher.final()]);
      // Vector, tag, text: 5 bytes of text give 12 + 16 + 5 = 33 bytes, or 44 characters. get cuts
      // at the same places.
      const stored = Buffer.concat([vector, cipher.getAuthTag(), text]).toString('base64');
      write(file, JSON.stringify({ ...readAll(), [name]: stored }));
    },
    remove(name: string) {
      const { [name]: removed, ...rest } = readAll();
      if (removed !== undefined) write(file, JSON.stringify(rest));
    },
  };
}
