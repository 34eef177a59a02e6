// Turns the stored messages of a conversation into what a model can read.
import type { ChatAttachment, ContentPart, ModelMessage } from '#common/chat';
import { type Message, REPLACED_REPLY, STOPPED_REPLY } from '#common/records/conversation';
import { getCallThoughts, getSpokenAndWork, type SpokenMessage } from '#main/records/messages';

/**
 * So many messages go to the model with the question, and about as many of the work with tools between them. The
 * conversation's summary covers what was before.
 */
export const RECENT_MESSAGES = 12;

/** A message of a prompt, with what no model gets to know of it */
export type ContextMessage = ModelMessage & {
  /** Belongs to an earlier question, one with or without a whole answer, or notes what was done for one */
  past?: 'answered' | 'unanswered' | 'noted';
};

/** For a call that was busy, or still waiting, when its turn was cut off */
const NO_RESULT = JSON.stringify({
  error: '回复在这一步结束前中断：它可能没有运行，也可能已经做了一部分，甚至全部。请先查看实际情况，再决定是否重做',
});

/** The question, which is stored last, and what the model gets to see of the conversation before it. */
export function readRecentMessages(conversationId: string): Message[] {
  return joinToolExchanges(getSpokenAndWork(conversationId, RECENT_MESSAGES + 1));
}

/**
 * Puts the answers of tool calls directly behind the message that made them, whatever was stored in between, since
 * services refuse anything else. Of older work only the calls are left.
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
    } else if (message.role !== 'tool') {
      joined.unshift(message);
    }
  }
  return joined;
}

/** Every call gets its answer, in the order of the calls. In older conversations several of them may share an id. */
function toolExchange(messages: Message[], index: number): Message[] {
  const call = messages[index] as Message;
  const end = messages.findIndex((later, position) => position > index && later.tool_calls.length > 0);
  const left = new Set(messages.slice(index + 1, end < 0 ? undefined : end)); // the same ids may come in a later round
  const answers = call.tool_calls.map(({ id }): Message => {
    const answer = [...left].find(({ tool_call_id }) => tool_call_id === id);
    if (!answer) return { ...call, role: 'tool', content: NO_RESULT, tool_calls: [], tool_call_id: id };
    left.delete(answer);
    return answer;
  });
  return answers.every(({ tool_call_id }) => tool_call_id) ? [call, ...answers] : [];
}

/** Each group begins with a message of this role; the first one may lack it. */
export function groupsFrom<Each extends { role: string }>(messages: Each[], role: Each['role']): Each[][] {
  const groups: Each[][] = [];
  for (const message of messages) {
    if (message.role === role || !groups.length) groups.push([]);
    groups.at(-1)?.push(message);
  }
  return groups;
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

/** Of a conversation that a model is told about */
export function toLine({ role, content }: Pick<Message, 'role' | 'content'>): string {
  return `${role === 'user' ? '用户' : 'AI'}: ${content}`;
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
