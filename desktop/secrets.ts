// Named secrets in the system's keyring or, where none answers, in an encrypted file that only the user can read.
import { createKeyring } from './keyring';
import { createSecretFile } from './secretFile';

export interface SecretStore {
  get(name: string): Promise<string | null>;
  set(name: string, value: string): Promise<void>;
  remove(name: string): Promise<void>;
}

interface SecretStoreOptions {
  /** The desktop layer's folder. */
  folder: string;
  /** The user-data folder. Installations share a keyring, and this tells their entries apart. */
  userData: string;
  /** Leaves the keyring alone. */
  useFile: boolean;
}

export function createSecretStore({ folder, userData, useFile }: SecretStoreOptions) {
  const file = createSecretFile(folder);
  const keyring = useFile ? undefined : createKeyring(userData);

  /** Whether the keyring did it; it may be locked, missing or unwilling to take a long text. */
  async function tryKeyring(action: (entries: SecretStore) => Promise<void>): Promise<boolean> {
    try {
      if (keyring) await action(keyring);
      return Boolean(keyring);
    } catch {
      return false;
    }
  }

  const ahead = new Map<string, Promise<string | null>>();

  // What the keyring would not do stands in the file, a removal as "". So the file knows better where it knows at all.
  async function read(name: string): Promise<string | null> {
    const kept = file.get(name);
    if (kept !== undefined) return kept || null;
    return keyring ? keyring.get(name).catch(() => null) : null;
  }

  return {
    /** Begins to read a secret that will be asked for soon: a keyring can be slow. */
    readAhead(name: string) {
      ahead.set(name, read(name));
    },
    async get(name: string): Promise<string | null> {
      const begun = ahead.get(name);
      ahead.delete(name);
      return begun ?? read(name);
    },
    async set(name: string, value: string) {
      ahead.delete(name);
      if (await tryKeyring((entries) => entries.set(name, value))) file.remove(name);
      else file.set(name, value);
    },
    async remove(name: string) {
      ahead.delete(name);
      const isRemoved = await tryKeyring((entries) => entries.remove(name));
      if (isRemoved || !keyring) file.remove(name);
      else file.set(name, '');
    },
  };
}
