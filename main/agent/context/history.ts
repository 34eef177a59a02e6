// Turns the stored messages of a conversation into what a model can read.
import type { ChatAttachment, ContentPart, ModelMessage } from '#common/chat';
import type { Message } from '#common/records/conversation';
import { getCallThoughts, getNewestMessages } from '#main/records/messages';
import { RECENT_ROUNDS, repairHistoryHead } from './promptBudget';

const PAGE = 20;

/**
 * The newest stored messages that a model may see, without half a tool exchange at either end. They are read backwards
 * until they are enough: a long conversation with its pictures would hold up the back end.
 */
export function readRecentMessages(conversationId: string): Message[] {
  const wanted = 2 * RECENT_ROUNDS;
  let stored: Message[] = [];
  for (;;) {
    const page = getNewestMessages(conversationId, PAGE, stored.length);
    stored = [...page, ...stored];
    const readable = joinToolExchanges(stored);
    if (readable.length >= wanted || page.length < PAGE) return repairHistoryHead(readable.slice(-wanted));
  }
}

/**
 * Puts the answers of tool calls directly behind the message that made them, whatever was stored in between, since
 * services refuse anything else. An exchange that was cut off is left out whole.
 */
function joinToolExchanges(messages: Message[]): Message[] {
  const joined: Message[] = [];
  messages.forEach((message, index) => {
    if (message.role === 'user') joined.push(message);
    if (message.role !== 'assistant') return;
    if (message.tool_calls.length) joined.push(...toolExchange(messages, index));
    else if (message.content) joined.push(message);
  });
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
