// What is sent to a chat model: one form that every service takes.
import type { CallThoughts, ContentPart, ModelMessage, ToolCall } from '#common/chat';
import { parseRecord } from '#common/loose';
import { toSentToolName } from './toolNames';

/** The body of a request. What is undefined in it is not sent. */
export interface ChatRequest {
  model: string;
  messages: SentMessage[];
  stream: true;
  stream_options: { include_usage: true };
  cloud_model_id?: number;
  tools?: unknown[];
  temperature?: number;
  max_tokens?: number;
  max_completion_tokens?: number;
  response_format?: Record<string, unknown>;
  reasoning_effort?: 'none';
}

export interface SentMessage extends Pick<CallThoughts, 'reasoning_content' | 'reasoning_details'> {
  role: ModelMessage['role'];
  content: string | ContentPart[] | null;
  tool_calls?: SentCall[];
  tool_call_id?: string;
}

type SentCall = ToolCall & { extra_content?: unknown };

/** Stand for what is missing where a model wants a turn of the user or of the assistant. */
const LEFT_OUT = '（此前的对话从略）';
const UNSAID = '（没有文字回答）';

/** Services refuse a second system message, empty texts, broken arguments and odd names, each for reasons of its own. */
export function toSentMessages(messages: ModelMessage[], providerId: string, modelId: string): SentMessage[] {
  const system = messages.filter(({ role, content }) => role === 'system' && content);
  const others = messages.filter(({ role }) => role !== 'system');
  return takeTurns([...system, ...others].map((message) => toSentMessage(message, providerId, modelId)));
}

/**
 * Many models want user and assistant to take turns, the user first. Only tool calls and their results may stand between.
 */
export function takeTurns(messages: SentMessage[]): SentMessage[] {
  const turns: SentMessage[] = [];
  for (const message of messages) {
    const { role } = message;
    const last = turns.at(-1);
    if (last?.role === role && role !== 'tool') {
      turns[turns.length - 1] = { ...last, ...message, content: joinContents(last.content, message.content) };
      continue;
    }
    if (role === 'assistant' && (!last || last.role === 'system')) turns.push({ role: 'user', content: LEFT_OUT });
    if (role === 'user' && last?.role === 'tool') turns.push({ role: 'assistant', content: UNSAID });
    turns.push(message);
  }
  return turns;
}

function joinContents(first: SentMessage['content'], second: SentMessage['content']): SentMessage['content'] {
  if (!Array.isArray(first) && !Array.isArray(second)) return [first, second].filter(Boolean).join('\n\n') || second;
  const parts = [first, second].flatMap((content) =>
    typeof content === 'string' ? { type: 'text' as const, text: content } : (content ?? []),
  );
  return withoutEmptyParts(parts);
}

function toSentMessage(message: ModelMessage, providerId: string, modelId: string): SentMessage {
  if (message.role === 'user') return { role: 'user', content: withoutEmptyParts(message.content) };
  if (message.role !== 'assistant') return message;
  const { role, content, tool_calls = [], thoughts } = message;
  if (!tool_calls.length) return { role, content };
  const isOwn = thoughts?.provider_id === providerId && thoughts.model_id === modelId;
  const { reasoning_content, reasoning_details, extra_content }: Partial<CallThoughts> = isOwn ? thoughts : {};
  return {
    role,
    content: content.trim() ? content : null,
    tool_calls: tool_calls.map((call, index) => toSentCall(call, extra_content?.[index])),
    reasoning_content,
    reasoning_details,
  };
}

function toSentCall({ id, function: { name, arguments: written } }: ToolCall, extra: unknown): SentCall {
  const args = parseRecord(written) ? written : '{}';
  return {
    id,
    type: 'function',
    function: { name: toSentToolName(name), arguments: args },
    extra_content: extra ?? undefined,
  };
}

function withoutEmptyParts(content: string | ContentPart[]): string | ContentPart[] {
  if (typeof content === 'string') return content;
  const parts = content.filter((part) => part.type !== 'text' || part.text.trim());
  return parts.length ? parts : '';
}
