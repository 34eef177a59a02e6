// Secrets in the system's protected storage. One that refuses costs only the comfort of being remembered.
import { oneAtATime } from '#common/queues';

const inTurn = oneAtATime();

/** Keeps a secret, or forgets it. One after the other, so that a slow storage never ends with an older value. */
export function keepSecret(name: string, value: string | null): Promise<void> {
  return inTurn(() => (value ? desktop.secrets.set(name, value) : desktop.secrets.remove(name))).catch((error) =>
    console.warn(`The protected storage refused "${name}":`, error),
  );
}

export function recallSecret(name: string): Promise<string | null> {
  return desktop.secrets.get(name).catch(() => null);
}
