import { randomUUID } from 'node:crypto';
import type { CallThoughts } from '#common/chat';
import { FAILED_REPLY, type Message, type MessageInput } from '#common/records/conversation';
import { parseColumn } from '#main/core/store/columns';
import { getDatabase } from '#main/core/store/database';

type MessageRow = Omit<Message, 'attachments' | 'tool_calls'> & { attachments: string; tool_calls: string };

/** All but `call_thoughts`, which are long and only for the model that had them. */
const COLUMNS = 'id, conversation_id, role, content, unfinished, attachments, tool_calls, tool_call_id, created_at';

/** Services refuse a reply of nothing else. */
const BLANKS = ' \t\n\v\f\r\u00a0\u3000';
/** What user and assistant have said to each other, without the assistant's work with tools. */
const IS_SPOKEN = `(role = 'user' OR (role = 'assistant' AND tool_calls = '[]' AND (unfinished <> ''
  OR (trim(content, '${BLANKS}') <> '' AND substr(content, 1, ${FAILED_REPLY.length}) <> '${FAILED_REPLY}'))))`;

function parseMessage(row: MessageRow): Message {
  return { ...row, attachments: parseColumn(row.attachments, []), tool_calls: parseColumn(row.tool_calls, []) };
}

/** A reply that was broken off goes on to models with what it had said. */
function toSpoken<Spoken extends Pick<Message, 'content' | 'unfinished'>>(message: Spoken): Spoken {
  const { content, unfinished } = message;
  if (!unfinished) return message;
  return { ...message, content: content.startsWith(FAILED_REPLY) ? unfinished : `${unfinished}\n\n${content}` };
}

/** A conversation's messages, or those added after one of them, in their order, also within one millisecond. */
export function getMessages(conversationId: string, afterId = ''): Message[] {
  const rows = getDatabase()
    .prepare<[string, string], MessageRow>(
      `SELECT ${COLUMNS} FROM messages
       WHERE conversation_id = ? AND rowid > coalesce((SELECT rowid FROM messages WHERE id = ?), 0)
       ORDER BY created_at, rowid`,
    )
    .all(conversationId, afterId);
  return rows.map(parseMessage);
}

export function addMessage(data: MessageInput, callThoughts?: CallThoughts): Message {
  const database = getDatabase();
  const now = new Date().toISOString();
  const newest = database
    .prepare<[string], string | null>('SELECT max(created_at) FROM messages WHERE conversation_id = ?')
    .pluck()
    .get(data.conversation_id);
  const message: Message = {
    id: randomUUID(),
    conversation_id: data.conversation_id,
    role: data.role,
    content: data.content,
    unfinished: data.unfinished ?? '',
    attachments: data.attachments ?? [],
    tool_calls: data.tool_calls ?? [],
    tool_call_id: data.tool_call_id ?? '',
    created_at: newest && newest > now ? newest : now, // the computer's clock may have been set back
  };
  database.transaction(() => {
    database
      .prepare(
        `INSERT INTO messages (${COLUMNS}, call_thoughts)
         VALUES (@id, @conversation_id, @role, @content, @unfinished, @attachments, @tool_calls, @tool_call_id, @created_at,
           @thoughts)`,
      )
      .run({
        ...message,
        attachments: JSON.stringify(message.attachments),
        tool_calls: JSON.stringify(message.tool_calls),
        thoughts: callThoughts ? JSON.stringify(callThoughts) : '',
      });
    database.prepare('UPDATE conversations SET updated_at = ? WHERE id = ?').run(now, message.conversation_id);
  })();
  return message;
}

/** What came with the tool calls of a message. */
export function getCallThoughts(messageId: string): CallThoughts | undefined {
  const query = 'SELECT call_thoughts FROM messages WHERE id = ?';
  const row = getDatabase().prepare<[string], { call_thoughts: string }>(query).get(messageId);
  return parseColumn(row?.call_thoughts ?? '', undefined);
}

/** At most `limit` messages in their stored order, counted from the newest. */
export function getNewestMessages(conversationId: string, limit: number): Message[] {
  return getDatabase()
    .prepare<[string, number], MessageRow>(
      `SELECT ${COLUMNS} FROM messages WHERE conversation_id = ? ORDER BY created_at DESC, rowid DESC LIMIT ?`,
    )
    .all(conversationId, limit)
    .map(parseMessage)
    .reverse();
}

export type SpokenMessage = Pick<Message, 'id' | 'role' | 'content' | 'unfinished'>;

/** What models get to know of a conversation, without attachments. */
export function getSpokenMessages(conversationId: string): SpokenMessage[] {
  return getDatabase()
    .prepare<[string], SpokenMessage>(
      `SELECT id, role, content, unfinished FROM messages
       WHERE conversation_id = ? AND ${IS_SPOKEN} ORDER BY created_at, rowid`,
    )
    .all(conversationId)
    .map(toSpoken);
}

/** The newest spoken messages, and the work with tools that lies between them. */
export function getSpokenAndWork(conversationId: string, spokenCount: number): Message[] {
  return getDatabase()
    .prepare<[string, string, number], MessageRow>(
      `SELECT ${COLUMNS} FROM messages
       WHERE conversation_id = ? AND (${IS_SPOKEN} OR role = 'tool' OR tool_calls <> '[]')
         AND (created_at, rowid) >= (
           SELECT created_at, rowid FROM (
             SELECT created_at, rowid FROM messages WHERE conversation_id = ? AND ${IS_SPOKEN}
             ORDER BY created_at DESC, rowid DESC LIMIT ?)
           ORDER BY created_at, rowid LIMIT 1)
       ORDER BY created_at, rowid`,
    )
    .all(conversationId, conversationId, spokenCount)
    .map(parseMessage)
    .map(toSpoken);
}

/** Like `getNewestMessages`, but only what user messages have attached. */
export function getMessagesWithAttachments(
  conversationId: string,
  limit: number,
  skip: number,
): Pick<Message, 'id' | 'attachments'>[] {
  return getDatabase()
    .prepare<[string, number, number], Pick<MessageRow, 'id' | 'attachments'>>(
      `SELECT id, attachments FROM messages
       WHERE conversation_id = ? AND role = 'user' AND octet_length(attachments) > 2
       ORDER BY created_at DESC, rowid DESC LIMIT ? OFFSET ?`,
    )
    .all(conversationId, limit, skip)
    .map(({ id, attachments }) => ({ id, attachments: parseColumn(attachments, []) }))
    .reverse();
}
