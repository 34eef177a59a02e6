import { randomUUID } from 'node:crypto';
import { getDatabase } from '#main/core/store/database';

interface ConversationSummary {
  id: string;
  conversation_id: string;
  summary: string;
  token_count: number;
  created_at: string;
  updated_at: string;
}

export function getSummary(conversationId: string): ConversationSummary | null {
  const query = 'SELECT * FROM conversation_summaries WHERE conversation_id = ? ORDER BY updated_at DESC LIMIT 1';
  return getDatabase().prepare<[string], ConversationSummary>(query).get(conversationId) ?? null;
}

/** A conversation has one summary, which the newest replaces. */
export function upsertSummary(conversationId: string, summary: string, tokenCount: number): ConversationSummary {
  const now = new Date().toISOString();
  const stored = getSummary(conversationId);
  const next = stored
    ? { ...stored, summary, token_count: tokenCount, updated_at: now }
    : {
        id: randomUUID(),
        conversation_id: conversationId,
        summary,
        token_count: tokenCount,
        created_at: now,
        updated_at: now,
      };
  getDatabase()
    .prepare(
      `INSERT INTO conversation_summaries (id, conversation_id, summary, token_count, created_at, updated_at)
       VALUES (@id, @conversation_id, @summary, @token_count, @created_at, @updated_at)
       ON CONFLICT (id) DO UPDATE
         SET summary = excluded.summary, token_count = excluded.token_count, updated_at = excluded.updated_at`,
    )
    .run(next);
  return next;
}
