// Sums up what has become too long for the model. Runs behind the chat and never fails it.
import { randomUUID } from 'node:crypto';
import type { ModelMessage } from '#common/chat';
import { getDatabase } from '#main/core/store/database';
import { askOnce } from '#main/models/askOnce';
import { getSpokenMessages, type SpokenMessage } from '#main/records/messages';
import { askWithinContext } from './contextSize';
import { RECENT_MESSAGES, toLine, unansweredIn } from './history';
import { estimateMessagesTokens, estimateTokens, getModelPromptBudget } from './promptBudget';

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

/**
 * Covers everything before the messages that the model still sees whole. A former summary holds the oldest of it, so
 * that each request is short; as many as the model sees join it, in case that the last ones have failed.
 */
export async function maybeGenerateSummary(conversationId: string, providerId: string, modelId: string): Promise<void> {
  try {
    const spoken = getSpokenMessages(conversationId);
    const older = spoken.slice(0, -RECENT_MESSAGES);
    if (!older.length) return;
    let former = getSummary(conversationId)?.summary;
    let joining = former ? older.slice(-RECENT_MESSAGES) : older;
    const unanswered = unansweredIn(spoken);
    const answered = joining.filter((message) => !unanswered.has(message));
    const summary = await askWithinContext(
      { providerId, modelId },
      {
        within: (budget) => summaryRequest(joining, former, Math.min(budget, getModelPromptBudget(modelId))),
        forget() {
          if (!answered.length || (joining === answered && !former)) return false;
          if (joining === answered) former = undefined; // it may tell what was refused
          joining = answered;
          return true;
        },
      },
      (messages) => askOnce(providerId, { modelId, messages }),
    );
    if (summary) upsertSummary(conversationId, summary, estimateTokens(summary));
  } catch (error) {
    console.warn('[chat] no summary:', error);
  }
}

/** Leaves out the oldest lines that do not fit: the former summary covers them. */
export function summaryRequest(
  older: Pick<SpokenMessage, 'role' | 'content'>[],
  former: string | undefined,
  budget: number,
): ModelMessage[] {
  const request = (lines: string[]): ModelMessage[] => [
    {
      role: 'system',
      content:
        '你是一个对话摘要助手。请将对话压缩为简洁的摘要，保留关键事实、用户偏好和重要决定，不超过200字。只输出摘要。',
    },
    {
      role: 'user',
      content: `${former ? `之前的摘要：${former}\n\n` : ''}需要摘要的对话：\n${lines.join('\n')}`,
    },
  ];
  let left = budget - estimateMessagesTokens(request([]));
  const longestLine = Math.floor(left / 2); // no text has more than one and a half tokens for a character
  const lines: string[] = [];
  for (const message of older.toReversed()) {
    const line = toLine(message).slice(0, longestLine);
    left -= estimateTokens(line) + 1;
    if (left < 0) break;
    lines.unshift(line);
  }
  return request(lines);
}
