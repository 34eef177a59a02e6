import { randomUUID } from 'node:crypto';
import type { Message, MessageInput } from '../../common/records/conversation.js';
import { parseColumn } from '../core/columns.js';
import { getDatabase } from '../core/database.js';

type MessageRow = Omit<Message, 'attachments' | 'tool_calls'> & { attachments: string; tool_calls: string };

/** A conversation's messages in the order in which they were added, also within one millisecond. */
export function getMessages(conversationId: string): Message[] {
  const rows = getDatabase()
    .prepare<[string], MessageRow>('SELECT * FROM messages WHERE conversation_id = ? ORDER BY created_at, rowid')
    .all(conversationId);
  return rows.map((row) => ({
    ...row,
    attachments: parseColumn(row.attachments, []),
    tool_calls: parseColumn(row.tool_calls, []),
  }));
}

export function addMessage(data: MessageInput): Message {
  const message: Message = {
    id: randomUUID(),
    conversation_id: data.conversation_id,
    role: data.role,
    content: data.content,
    attachments: data.attachments ?? [],
    tool_calls: data.tool_calls ?? [],
    tool_call_id: data.tool_call_id ?? '',
    created_at: new Date().toISOString(),
  };
  const database = getDatabase();
  database.transaction(() => {
    database
      .prepare(
        `INSERT INTO messages (id, conversation_id, role, content, attachments, tool_calls, tool_call_id, created_at)
         VALUES (@id, @conversation_id, @role, @content, @attachments, @tool_calls, @tool_call_id, @created_at)`,
      )
      .run({
        ...message,
        attachments: JSON.stringify(message.attachments),
        tool_calls: JSON.stringify(message.tool_calls),
      });
    database
      .prepare('UPDATE conversations SET updated_at = ? WHERE id = ?')
      .run(message.created_at, message.conversation_id);
  })();
  return message;
}
