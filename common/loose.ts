// Reading JSON that somebody else wrote (the cloud, a model), where any member may be missing or of another kind.

/** The members of a record; anything else has none. */
export function membersOf(value: unknown): Record<string, unknown> {
  return hasMembers(value) ? value : {};
}

export function hasMembers(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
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
