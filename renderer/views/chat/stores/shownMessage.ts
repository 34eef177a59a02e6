// A message as the page shows it, stored or not.
import { FAILED_REPLY, type Message } from '#common/records/conversation';
import { saidSoFar, withoutThoughts } from '#common/thoughts';
import { translateError } from '#shell/errorMessages';

/** What the back end does not store begins with "_". */
export interface ShownMessage extends Message {
  /** Stays the same when a stored message takes the place of a provisional one, and with it the element. */
  _key?: string;
  /** More text may follow. */
  _growing?: boolean;
  /** Tool steps of the turn, line by line */
  _toolLogs?: string[];
  /** A tool step runs. */
  _toolActive?: boolean;
  /** The steps are folded. */
  _collapsed?: boolean;
}

const PROVISIONAL = 'temp-';

let lastNumber = 0;

export function provisionalMessage(
  conversationId: string,
  role: Message['role'],
  fields: Partial<Message> = {},
): ShownMessage {
  const id = `${PROVISIONAL}${role}-${++lastNumber}`;
  const created_at = new Date().toISOString();
  const rest = { attachments: [], tool_calls: [], tool_call_id: '', content: '', unfinished: '' };
  return { id, conversation_id: conversationId, role, created_at, ...rest, ...fields };
}

export const isStored = ({ id }: Message) => !id.startsWith(PROVISIONAL);

export const keyOf = ({ _key, id }: ShownMessage) => _key ?? id;

/** A stored message as the user reads it. */
export function toShown(message: Message): ShownMessage {
  const { role, content, unfinished } = message;
  if (role !== 'assistant') return message;
  const isFailure = content.startsWith(FAILED_REPLY);
  const closing = isFailure ? failureText(content.slice(FAILED_REPLY.length)) : withoutThoughts(content);
  return { ...message, content: withClosing(saidSoFar(unfinished), closing) };
}

export const failureText = (error: string) => FAILED_REPLY + translateError(error);

/** What a reply had said, above the reason why it ended there */
export const withClosing = (said: string, closing: string) =>
  [said, closing].filter((part) => part.trim()).join('\n\n');
