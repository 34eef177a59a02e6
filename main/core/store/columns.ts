// Turning column values into what records hold, and back.

/** The value of a JSON column; text that is empty, broken or says null reads as the fallback. */
export function parseColumn<T>(text: string | null | undefined, fallback: T): T {
  try {
    return (JSON.parse(text || 'null') as T | null) ?? fallback;
  } catch {
    return fallback;
  }
}

/** Flags are stored as 0 and 1; the store refuses true and false. */
export function toFlag(value: unknown): 0 | 1 {
  return value ? 1 : 0;
}
