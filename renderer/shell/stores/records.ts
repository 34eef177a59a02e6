/** The list with a record in its new state; an answer of null means that the record no longer exists. */
export function withUpdated<T extends { id: string }>(list: T[], id: string, updated: T | null): T[] {
  return list.flatMap((record) => (record.id === id ? (updated ?? []) : record));
}
