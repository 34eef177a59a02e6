// Names a conversation and sums up what has become too long for the model. Both run behind the chat and never fail it.
import type { ModelMessage } from '#common/chat';
import { pushToAllWindows } from '#main/core/windows';
import { askOnce } from '#main/models/askOnce';
import { getConversation, updateAutomaticTitle } from '#main/records/conversations';
import { getSpokenMessages, type SpokenMessage } from '#main/records/messages';
import { askWithinContext } from '../context/contextSize';
import { RECENT_MESSAGES, unansweredIn } from '../context/history';
import { estimateMessagesTokens, estimateTokens, getModelPromptBudget } from '../context/promptBudget';
import { getSummary, upsertSummary } from '../context/summaries';

/** At which user message a title is made, and how many of the first messages it is made from. */
const TITLE_SOURCES = new Map([
  [1, 2],
  [5, 10],
]);
const TITLE_LENGTH = 15;
/** A title needs no more of a message, which may be a whole article. */
const TITLE_SOURCE_LENGTH = 200;

type Spoken = Pick<SpokenMessage, 'role' | 'content'>;

const toLine = ({ role, content }: Spoken) => `${role === 'user' ? '用户' : 'AI'}: ${content}`;

/** Reads the messages at once; only the model is waited for. */
export async function maybeGenerateTitle(conversationId: string, providerId: string, modelId: string): Promise<void> {
  try {
    const spoken = getSpokenMessages(conversationId);
    const count = TITLE_SOURCES.get(spoken.filter(({ role }) => role === 'user').length);
    if (!count || getConversation(conversationId)?.title_by_user) return;
    const unanswered = unansweredIn(spoken);
    const answered = spoken.filter((message) => !unanswered.has(message)); // the others may be refused again
    const messages: ModelMessage[] = [
      {
        role: 'system',
        content: '请为下面的对话起一个简短的中文标题，不超过10个字。只输出标题本身，不要引号或其他内容。',
      },
      {
        role: 'user',
        content: (answered.length ? answered : spoken)
          .slice(0, count)
          .map((message) => toLine(message).slice(0, TITLE_SOURCE_LENGTH))
          .join('\n'),
      },
    ];
    const answer = await askOnce(providerId, { modelId, messages });
    const title = answer.replace(/^["'「]|["'」]$/g, '').slice(0, TITLE_LENGTH);
    if (title && updateAutomaticTitle(conversationId, title))
      pushToAllWindows('chat:titleUpdated', { conversationId, title });
  } catch (error) {
    console.warn('[chat] no title:', error);
  }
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
export function summaryRequest(older: Spoken[], former: string | undefined, budget: number): ModelMessage[] {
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
