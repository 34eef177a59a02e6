// Writing rows of the two tables. Column names come from our own code, never from what a page sent.
import { randomUUID } from 'node:crypto';
import { numberOf, textOf } from '#common/loose';
import { TEMPLATE_LIMITS } from '#common/records/creativeTemplate';
import { getDatabase } from '#main/core/store/database';

type Table = 'creative_templates' | 'creative_template_categories';

/** A column without a value is not written. */
export type Columns = Record<string, string | number | undefined>;

function withValues(columns: Columns): Columns {
  return Object.fromEntries(Object.entries(columns).filter(([, value]) => value !== undefined));
}

/** Answers the new id. */
export function insertRow(table: Table, columns: Columns): string {
  const id = randomUUID();
  const now = new Date().toISOString();
  const row = { ...withValues(columns), id, created_at: now, updated_at: now };
  const names = Object.keys(row);
  getDatabase()
    .prepare(`INSERT INTO ${table} (${names.join(', ')}) VALUES (${names.map((name) => `@${name}`).join(', ')})`)
    .run(row);
  return id;
}

/** With nothing to write, the row keeps its time too. */
export function updateRow(table: Table, id: string, columns: Columns): void {
  const changes = withValues(columns);
  const assignments = Object.keys(changes).map((name) => `${name} = @${name}`);
  if (!assignments.length) return;
  getDatabase()
    .prepare(`UPDATE ${table} SET ${assignments.join(', ')}, updated_at = @now WHERE id = @id`)
    .run({ ...changes, id, now: new Date().toISOString() });
}

export function deleteRow(table: Table, id: string): boolean {
  return getDatabase().prepare(`DELETE FROM ${table} WHERE id = ?`).run(id).changes > 0;
}

/** The column's value for a member that was given, and none for one that was left out. */
export function ifGiven<Given, Value>(member: Given | undefined, convert: (member: Given) => Value): Value | undefined {
  return member === undefined ? undefined : convert(member);
}

export function cutText(member: unknown, limit: number): string | undefined {
  return ifGiven(member, (text) => textOf(text).slice(0, limit));
}

/** The columns that templates and categories have alike. */
export function sharedColumns(data: { description?: string; sort_order?: number; is_visible?: boolean | number }) {
  return {
    description: cutText(data.description, TEMPLATE_LIMITS.description),
    sort_order: ifGiven(data.sort_order, numberOf),
    is_visible: ifGiven(data.is_visible, (flag) => (flag === false || flag === 0 ? 0 : 1)),
  };
}
