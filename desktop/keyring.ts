import type { SecretStore } from './secrets';

/** Long enough to type the keyring's password; a keyring that hangs must not keep the pages waiting for ever. */
const ANSWERS_WITHIN_MS = 60_000;

async function withinLimit<Result>(answer: Promise<Result>): Promise<Result> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<never>((_, reject) => {
    timer = setTimeout(() => reject(new Error('The keyring does not answer')), ANSWERS_WITHIN_MS);
  });
  return Promise.race([answer, limit]).finally(() => clearTimeout(timer));
}

export function createKeyring(userData: string): SecretStore {
  async function entry(name: string) {
    const { AsyncEntry } = await import('@napi-rs/keyring');
    // Otherwise Linux may fall back to the kernel's own keyring, which forgets everything when the machine restarts.
    return new AsyncEntry(`Trellisk ${userData}`, name, { linux: { store: 'secret-service' } });
  }
  return {
    get: (name) => withinLimit(entry(name).then((found) => found.getPassword())),
    set: (name, value) => withinLimit(entry(name).then((found) => found.setPassword(value))),
    remove: (name) => withinLimit(entry(name).then(async (found) => void (await found.deletePassword()))),
  };
}
