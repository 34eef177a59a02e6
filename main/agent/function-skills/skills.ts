// Function skills: tools that the user adds to agents.

import { randomUUID } from 'node:crypto';
import { messageOf } from '#common/errors';
import type { Skill, SkillExportEntry, SkillImportResult, SkillInput, SkillUpdate } from '#common/records/skill';
import { parseColumn, toFlag } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';
import { removeFromAgents } from '#main/records/agentLists';
import { formerImplementations, skillPresets } from './skillPresets';

/**
 * Thrown by deleteSkill before it changes anything; the default message is the text for the user.
 */
class BuiltinSkillProtectedError extends Error {
  override name = 'BuiltinSkillProtectedError';
  constructor(message = '内置预设不可删除') {
    super(message);
  }
}

/**
 * Thrown by createSkill before the insert. During an import it becomes the reason reported for
 * that one entry.
 */
class SkillNameConflictError extends Error {
  override name = 'SkillNameConflictError';
  constructor(readonly fnName: string) {
    super(`已存在同名工具：${fnName}`);
  }
}

/**
 * A row as SQLite returns it: the definition is JSON text and the flags are numbers. toSkill turns
 * it into the Skill that callers get.
 */
type StoredSkill = Omit<Skill, 'function_def' | 'enabled' | 'is_builtin'> & {
  function_def: string;
  enabled: number;
  is_builtin: number;
};

/**
 * A definition that cannot be parsed becomes an empty object, so one damaged row does not make the
 * whole list unreadable.
 */
function toSkill(row: StoredSkill): Skill {
  return {
    ...row,
    function_def: parseColumn(row.function_def, {}),
    enabled: row.enabled !== 0,
    is_builtin: row.is_builtin !== 0,
  };
}

/**
 * Built-in skills first, then the newest. The rowid settles equal times, as when two skills are
 * created within the same millisecond.
 */
export function listSkills(): Skill[] {
  return getDatabase()
    .prepare<[], StoredSkill>('SELECT * FROM skills ORDER BY is_builtin DESC, created_at DESC, rowid DESC')
    .all()
    .map(toSkill);
}

export function getSkill(id: string): Skill | null {
  const row = getDatabase().prepare<[string], StoredSkill>('SELECT * FROM skills WHERE id = ?').get(id);
  return row ? toSkill(row) : null;
}

/**
 * Finds disabled and built-in skills too, so their names stay taken. SQLite raises an error when
 * it extracts from malformed JSON; the CASE yields NULL for such rows instead, which equals no
 * name.
 */
export function findSkillByFunctionName(fnName: string): Skill | undefined {
  // Skills without a function name may exist side by side; an empty name must not count as a match
  // between them.
  if (!fnName) return undefined;
  const row = getDatabase()
    .prepare<[string], StoredSkill>(
      "SELECT * FROM skills WHERE CASE WHEN json_valid(function_def) THEN function_def ->> '$.name' END = ?",
    )
    .get(fnName);
  return row && toSkill(row);
}

/**
 * Refuses a function name that another skill has; without a function name there is nothing to
 * check. The flags are not among the inserted columns and take the table's defaults.
 */
export function createSkill(data: SkillInput): Skill {
  const fnName = data.function_def?.name;
  if (fnName && findSkillByFunctionName(fnName)) throw new SkillNameConflictError(fnName);
  const id = randomUUID();
  getDatabase()
    .prepare(
      `INSERT INTO skills (id, name, description, function_def, implementation, source, version, created_at)
       VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      id,
      data.name,
      data.description,
      JSON.stringify(data.function_def),
      data.implementation,
      data.source ?? 'local',
      data.version ?? '1.0.0',
      new Date().toISOString(),
    );
  // Read back, so that the caller also gets the values that the table filled in.
  return getSkill(id) as Skill;
}

/**
 * Fields left out are bound as NULL, and coalesce then keeps the stored value. An empty string or
 * a false flag is a value and is written. For an unknown id no row changes and the result is null.
 */
export function updateSkill(id: string, data: SkillUpdate): Skill | null {
  getDatabase()
    .prepare(
      `UPDATE skills SET name = coalesce(?, name), description = coalesce(?, description),
       function_def = coalesce(?, function_def), implementation = coalesce(?, implementation),
       enabled = coalesce(?, enabled) WHERE id = ?`,
    )
    .run(
      data.name,
      data.description,
      data.function_def && JSON.stringify(data.function_def),
      data.implementation,
      data.enabled == null ? null : toFlag(data.enabled),
      id,
    );
  return getSkill(id);
}

/**
 * Returns false for an unknown id, so a second deletion does no harm, and throws for a built-in
 * skill.
 */
export function deleteSkill(id: string): boolean {
  const skill = getSkill(id);
  if (!skill) return false;
  if (skill.is_builtin) throw new BuiltinSkillProtectedError();
  getDatabase().prepare('DELETE FROM skills WHERE id = ?').run(id);
  // Agents hold lists of skill ids, which would otherwise go on naming the deleted skill.
  removeFromAgents('skill_ids', id);
  return true;
}

/** Adds built-in skills that are missing, unless the user has a skill of the same function name, and renews old ones. */
export function seedBuiltinSkillPresets(): void {
  const database = getDatabase();
  // Touches only the flag and the source, so a name or code that the user changed survives.
  const markBuiltin = database.prepare(
    "UPDATE skills SET is_builtin = 1, source = 'builtin' WHERE id = ? AND is_builtin = 0",
  );
  // Replaces the code only where it still equals the former text, so edited code stays. For a
  // preset without a former text the last parameter is NULL, and a comparison with NULL matches no
  // row.
  const renew = database.prepare('UPDATE skills SET implementation = ? WHERE id = ? AND implementation = ?');
  const insert = database.prepare(
    `INSERT INTO skills
      (id, name, description, function_def, implementation, source, is_builtin, created_at)
     VALUES (?, ?, ?, ?, ?, 'builtin', 1, ?)`,
  );
  const now = new Date().toISOString();
  // One transaction, so a failure halfway leaves the table as it was.
  database.transaction(() => {
    // backwards, since of two skills with the same time the later one is listed first
    for (const { id, name, description, function_def, implementation } of skillPresets.toReversed()) {
      // The id is looked up first: a preset that is already stored would otherwise be found by its
      // own function name and never be marked or renewed.
      if (getSkill(id)) {
        markBuiltin.run(id);
        renew.run(implementation, id, formerImplementations[id]);
      } else if (!findSkillByFunctionName(function_def.name ?? '')) {
        insert.run(id, name, description, JSON.stringify(function_def), implementation, now);
      }
    }
  })();
}

/**
 * Follows the order of the ids and skips unknown ones. Id, source and flags stay behind, so an
 * import creates a new, local skill.
 */
export function exportSkills(ids: string[]): SkillExportEntry[] {
  return ids
    .map(getSkill)
    .filter((skill) => skill !== null)
    .map(({ name, description, function_def, implementation, version }) => ({
      name,
      description,
      function_def,
      implementation,
      version,
    }));
}

/** An entry that is refused holds up no other. */
export function importSkills(entries: Partial<SkillExportEntry>[]): SkillImportResult {
  const result: SkillImportResult = { created: [], errors: [] };
  for (const entry of entries) {
    try {
      // The defaults let sparse entries through. A null entry is read as an empty object and then
      // fails for its missing name like any other.
      const { name, description = '', function_def = {}, implementation = '', version = '1.0.0' } = entry ?? {};
      const data = { name: name as string, description, function_def, implementation, version };
      result.created.push(createSkill(data)); // a missing name is the store's to refuse
    } catch (error) {
      // Falls back from the name to the function name and then to a placeholder, also when a name
      // is an empty string.
      const name = entry?.name || entry?.function_def?.name || '未命名';
      result.errors.push({ name, reason: messageOf(error) });
    }
  }
  return result;
}
