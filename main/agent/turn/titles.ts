// Names a conversation after what was said in it. Runs behind the chat and never fails it.
import type { ModelMessage } from '#common/chat';
import { pushToAllWindows } from '#main/core/windows';
import { askOnce } from '#main/models/askOnce';
import { getConversation, updateAutomaticTitle } from '#main/records/conversations';
import { getSpokenMessages } from '#main/records/messages';
import { toLine, unansweredIn } from '../context/history';

/** At which user message a title is made, and how many of the first messages it is made from. */
const TITLE_SOURCES = new Map([
  [1, 2],
  [5, 10],
]);
const TITLE_LENGTH = 15;
/** A title needs no more of a message, which may be a whole article. */
const TITLE_SOURCE_LENGTH = 200;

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
