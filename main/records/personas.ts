/*
 * Keeps personas in the database and adds the preset ones that are missing. Writers read the row
 * back through getPersona, so callers get what is stored. Seeding recognises a preset by its name
 * alone, so a preset that was renamed or deleted is added anew the next time seeding runs.
 */
import { randomUUID } from 'node:crypto';
import { PRESET_PERSONAS } from '#common/presetPersonas';
import type { Persona, PersonaInput } from '#common/records/persona';
import { getDatabase } from '#main/core/store/database';

export function listPersonas(): Persona[] {
  return getDatabase().prepare<[], Persona>('SELECT * FROM personas ORDER BY created_at DESC, rowid DESC').all();
}

export function getPersona(id: string): Persona | null {
  return getDatabase().prepare<[string], Persona>('SELECT * FROM personas WHERE id = ?').get(id) ?? null;
}

export function createPersona(data: PersonaInput): Persona {
  const id = randomUUID();
  const now = new Date().toISOString();
  getDatabase()
    .prepare('INSERT INTO personas (id, name, system_prompt, created_at, updated_at) VALUES (?, ?, ?, ?, ?)')
    .run(id, data.name, data.system_prompt, now, now);
  return getPersona(id) as Persona;
}

export function updatePersona(id: string, data: Partial<PersonaInput>): Persona | null {
  // An omitted field is bound as NULL and coalesce keeps the old value, whereas an empty string
  // does replace it. updated_at moves even if no field is given.
  getDatabase()
    .prepare(
      `UPDATE personas SET name = coalesce(?, name), system_prompt = coalesce(?, system_prompt), updated_at = ?
       WHERE id = ?`,
    )
    .run(data.name, data.system_prompt, new Date().toISOString(), id);
  // Null here means that the id is unknown, as the update then matched no row.
  return getPersona(id);
}

export function deletePersona(id: string): boolean {
  return getDatabase().prepare('DELETE FROM personas WHERE id = ?').run(id).changes > 0;
}

/** Brings back every preset persona that no persona has the name of. */
export function seedPresetPersonas(): void {
  const database = getDatabase();
  const isThere = database.prepare<[string]>('SELECT 1 FROM personas WHERE name = ?');
  try {
    // One transaction, so a failure halfway leaves none of the presets from this run behind.
    database.transaction(() => {
      for (const preset of PRESET_PERSONAS) {
        // The lookup sees rows inserted earlier in this loop, so a name that occurs twice is added
        // once.
        if (!isThere.get(preset.name)) createPersona(preset);
      }
    })();
  } catch (error) {
    // Not thrown on, so the caller continues without the presets.
    console.error('Failed to seed preset personas:', error);
  }
}
