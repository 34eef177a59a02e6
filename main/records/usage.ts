import type { ModelUsageStats, ProviderUsageStats } from '#common/records/usage';
import { getDatabase } from '#main/core/store/database';

const COUNTS = `coalesce(sum(prompt_tokens), 0) AS prompt_tokens,
  coalesce(sum(completion_tokens), 0) AS completion_tokens,
  coalesce(sum(total_tokens), 0) AS total_tokens, count(*) AS call_count`;

/** Appends the tokens of one model call. */
export function recordUsage(
  providerId: string,
  model: string,
  promptTokens: number,
  completionTokens: number,
  totalTokens: number,
): void {
  getDatabase()
    .prepare(
      `INSERT INTO usage_logs (provider_id, model, prompt_tokens, completion_tokens, total_tokens)
       VALUES (?, ?, ?, ?, ?)`,
    )
    .run(providerId, model, promptTokens, completionTokens, totalTokens);
}

/** The usage of a service that the user set up; null for any other, the cloud included. */
export function getProviderUsageStats(providerId: string): ProviderUsageStats | null {
  const name = providerName(providerId);
  return name === undefined ? null : statsOf(providerId, name);
}

/** The usage of every service that was ever called, deleted ones and the cloud included. */
export function getAllUsageStats(): ProviderUsageStats[] {
  const ids = getDatabase().prepare<[], string>('SELECT DISTINCT provider_id FROM usage_logs').pluck().all();
  return ids.map((id) => statsOf(id, providerName(id) ?? id));
}

/** Forgets the usage of one service or, without an id, of all. */
export function clearUsageStats(providerId?: string): void {
  const database = getDatabase();
  if (providerId) database.prepare('DELETE FROM usage_logs WHERE provider_id = ?').run(providerId);
  else database.prepare('DELETE FROM usage_logs').run();
}

function providerName(id: string): string | undefined {
  return getDatabase().prepare<[string], string>('SELECT name FROM model_providers WHERE id = ?').pluck().get(id);
}

function statsOf(providerId: string, name: string): ProviderUsageStats {
  const database = getDatabase();
  type Counts = Omit<ModelUsageStats, 'model'>;
  const totals = database.prepare<[string], Counts>(`SELECT ${COUNTS} FROM usage_logs WHERE provider_id = ?`);
  const models = database.prepare<[string], ModelUsageStats>(
    `SELECT model, ${COUNTS} FROM usage_logs WHERE provider_id = ? GROUP BY model ORDER BY sum(total_tokens) DESC`,
  );
  return {
    provider_id: providerId,
    provider_name: name,
    ...(totals.get(providerId) as Counts),
    models: models.all(providerId),
  };
}
