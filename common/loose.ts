// Reading JSON that somebody else wrote (the cloud, a model), where any member may be missing or of another kind.

/** The members of a record; anything else has none. */
export function membersOf(value: unknown): Record<string, unknown> {
  return isRecord(value) ? value : {};
}

export function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** The record that a JSON text holds; nothing when it is broken or holds anything else. */
export function parseRecord(text: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

export function listOf(value: unknown): unknown[] {
  return Array.isArray(value) ? value : [];
}

/** The text form of a value; nothing and records have the empty one. */
export function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.map(textOf).join(',');
  return value === undefined || typeof value === 'object' ? '' : String(value);
}

export function numberOf(value: unknown): number {
  const number = Number(textOf(value));
  return Number.isFinite(number) ? number : 0;
}

/** What a table holds for a word that somebody else sent, which may be any word: "constructor" finds nothing. */
export function entryOf<Entry>(table: Partial<Record<string, Entry>>, key = ''): Entry | undefined {
  return Object.hasOwn(table, key) ? table[key] : undefined;
}
