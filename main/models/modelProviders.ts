// The model services that the user set up, with their keys encrypted in the store.

import { randomUUID } from 'node:crypto';
import { isRecord } from '#common/loose';
import { type CustomParam, type ModelProvider, type ModelProviderInput, normalizeApiBase } from '#common/modelProvider';
import { encryptSecret, isEncrypted, readSecret } from '#main/core/secrets';
import { parseColumn } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';

/**
 * A row as the table holds it: these three fields are JSON text, the others keep their
 * ModelProvider types. That includes api_key, so the compiler cannot tell a key as stored from a
 * readable one.
 */
type StoredProvider = Omit<ModelProvider, 'models' | 'custom_params' | 'request_override_patch'> &
  Record<'models' | 'custom_params' | 'request_override_patch', string>;

function toProvider(row: StoredProvider): ModelProvider {
  // The spread stands first so that the decoded fields after it replace their stored text.
  return {
    ...row,
    api_key: readSecret(row.api_key),
    models: parseColumn(row.models, []),
    custom_params: parseColumn(row.custom_params, []),
    request_override_patch: parseColumn(row.request_override_patch, {}),
  };
}

/**
 * The rowid settles ties: two providers created in the same millisecond have equal created_at, and
 * the higher rowid comes first.
 */
export function listModelProviders(): ModelProvider[] {
  return getDatabase()
    .prepare<[], StoredProvider>('SELECT * FROM model_providers ORDER BY created_at DESC, rowid DESC')
    .all()
    .map(toProvider);
}

/**
 * Gives the row undecoded, so that updateModelProvider can write untouched columns back exactly as
 * they were.
 */
function getRow(id: string): StoredProvider | undefined {
  return getDatabase().prepare<[string], StoredProvider>('SELECT * FROM model_providers WHERE id = ?').get(id);
}

export function getModelProvider(id: string): ModelProvider | null {
  const row = getRow(id);
  return row ? toProvider(row) : null;
}

export function createModelProvider(data: ModelProviderInput): ModelProvider {
  const id = randomUUID();
  const now = new Date().toISOString();
  getDatabase()
    .prepare(
      `INSERT INTO model_providers
        (id, name, type, api_base, api_key, models, custom_params, request_override_patch, created_at, updated_at)
        VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?, ?)`,
    )
    .run(
      id,
      data.name,
      data.type,
      normalizeApiBase(data.api_base),
      data.api_key == null ? null : encryptSecret(data.api_key), // a missing key is the store's to refuse
      JSON.stringify(data.models ?? []),
      JSON.stringify(normalizeCustomParams(data.custom_params)),
      JSON.stringify(normalizeOverridePatch(data.request_override_patch)),
      now,
      now,
    );
  // Reading the row back returns the values as stored, such as the normalized api_base. The cast
  // holds because a refused INSERT throws before this line.
  return getModelProvider(id) as ModelProvider;
}

/**
 * A null name, type, api_key or models counts as left out. An empty api_key does not: it replaces
 * the stored key. Any update, even of the name alone, also encrypts a kept key that isEncrypted
 * does not recognise.
 */
export function updateModelProvider(id: string, data: Partial<ModelProviderInput>): ModelProvider | null {
  const stored = getRow(id);
  if (!stored) return null;
  // Without a new key the stored text stays, even one that cannot be decrypted here.
  const keptKey = isEncrypted(stored.api_key) ? stored.api_key : encryptSecret(stored.api_key);
  // Only undefined keeps the stored text. A null goes on to toText, so custom_params: null is
  // stored as [].
  const given = <T>(value: T | undefined, kept: string, toText: (value: T) => string) =>
    value === undefined ? kept : toText(value);
  getDatabase()
    .prepare(
      `UPDATE model_providers SET name = ?, type = ?, api_base = ?, api_key = ?, models = ?, custom_params = ?,
        request_override_patch = ?, updated_at = ? WHERE id = ?`,
    )
    .run(
      data.name ?? stored.name,
      data.type ?? stored.type,
      given(data.api_base, stored.api_base, normalizeApiBase),
      data.api_key == null ? keptKey : encryptSecret(data.api_key),
      data.models ? JSON.stringify(data.models) : stored.models,
      given(data.custom_params, stored.custom_params, (params) => JSON.stringify(normalizeCustomParams(params))),
      given(data.request_override_patch, stored.request_override_patch, (patch) =>
        JSON.stringify(normalizeOverridePatch(patch)),
      ),
      new Date().toISOString(),
      id,
    );
  return getModelProvider(id);
}

export function deleteModelProvider(id: string): boolean {
  return getDatabase().prepare('DELETE FROM model_providers WHERE id = ?').run(id).changes > 0;
}

/**
 * Non-objects go first, since destructuring null would throw. Names are trimmed before the last
 * filter, so blank ones drop out too: [null, { name: ' k ', value: 5 }, { name: ' ' }] becomes [{
 * name: 'k', value: '5' }]. Values become text but are not trimmed.
 */
function normalizeCustomParams(input: unknown): CustomParam[] {
  if (!Array.isArray(input)) return [];
  return input
    .filter((param) => typeof param === 'object' && param !== null)
    .map(({ name, value }) => ({ name: String(name ?? '').trim(), value: String(value ?? '') }))
    .filter(({ name }) => name);
}

function normalizeOverridePatch(input: unknown): Record<string, unknown> {
  return isRecord(input) ? input : {};
}
