// Turns the stored messages of a conversation into what a model can read.
import type { ChatAttachment, ContentPart, ModelMessage } from '#common/chat';
import type { Message } from '#common/records/conversation';
import {
  getCallThoughts,
  getSpokenAndWork,
  REPLACED_REPLY,
  type SpokenMessage,
  STOPPED_REPLY,
} from '#main/records/messages';
import { groupsFrom } from './promptBudget';

/**
 * So many messages go to the model with the question, and about as many of the work with tools between them. The
 * conversation's summary covers what was before.
 */
export const RECENT_MESSAGES = 12;

/** The question, which is stored last, and what the model gets to see of the conversation before it. */
export function readRecentMessages(conversationId: string): Message[] {
  return joinToolExchanges(getSpokenAndWork(conversationId, RECENT_MESSAGES + 1));
}

/**
 * Puts the answers of tool calls directly behind the message that made them, whatever was stored in between, since
 * services refuse anything else. An exchange that was cut off is left out whole, and so is older work.
 */
function joinToolExchanges(messages: Message[]): Message[] {
  const joined: Message[] = [];
  let work = 0;
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index] as Message;
    if (message.tool_calls.length && work < RECENT_MESSAGES) {
      const exchange = toolExchange(messages, index);
      work += exchange.length;
      joined.unshift(...exchange);
    } else if (!message.tool_calls.length && message.role !== 'tool') {
      joined.unshift(message);
    }
  }
  return joined;
}

function toolExchange(messages: Message[], index: number): Message[] {
  const call = messages[index] as Message;
  const ids = call.tool_calls.map(({ id }) => id).filter(Boolean);
  const end = messages.findIndex((later, position) => position > index && later.tool_calls.length > 0);
  const answers = messages
    .slice(index + 1, end < 0 ? undefined : end) // the same ids may come again in a later round
    .filter(({ role, tool_call_id }) => role === 'tool' && ids.includes(tool_call_id));
  const isComplete = ids.length > 0 && ids.every((id) => answers.some(({ tool_call_id }) => tool_call_id === id));
  return isComplete ? [call, ...answers] : [];
}

/**
 * What belongs to questions without a whole answer: none, a failure, or one that was cut short. A service may have refused
 * something in it.
 */
export function unansweredIn<Each extends SpokenMessage & { tool_calls?: unknown[] }>(messages: Each[]): Set<Each> {
  const isWholeAnswer = ({ role, content, unfinished, tool_calls }: Each) =>
    role === 'assistant' &&
    !tool_calls?.length &&
    !unfinished &&
    content !== STOPPED_REPLY &&
    content !== REPLACED_REPLY;
  return new Set(groupsFrom(messages, 'user').flatMap((exchange) => (exchange.some(isWholeAnswer) ? [] : exchange)));
}

/** `readDocument` gives the text of an attached document that goes to the model. */
export async function toModelMessage(
  message: Message,
  readDocument: (attachment: ChatAttachment, message: Message, index: number) => Promise<string>,
): Promise<ModelMessage> {
  const { role, content, attachments, tool_calls, tool_call_id } = message;
  if (role === 'tool') return { role, content, tool_call_id };
  if (role === 'assistant') {
    return { role, content, ...(tool_calls.length && { tool_calls, thoughts: getCallThoughts(message.id) }) };
  }
  if (!attachments.length) return { role, content };
  const parts = await Promise.all(
    attachments.map(async (attachment, index): Promise<ContentPart | undefined> => {
      if (isImageAttachment(attachment)) return { type: 'image_url', image_url: { url: attachment.data } };
      if (attachment?.type !== 'document' || !attachment.data) return undefined;
      return { type: 'text', text: `[${attachment.name}]\n${await readDocument(attachment, message, index)}` };
    }),
  );
  return { role, content: [{ type: 'text', text: content }, ...parts.filter((part) => part !== undefined)] };
}

export function isImageAttachment(attachment: unknown): boolean {
  const { type, data } = (attachment ?? {}) as Partial<ChatAttachment>;
  return type === 'image' && typeof data === 'string' && data.startsWith('data:image/');
}
