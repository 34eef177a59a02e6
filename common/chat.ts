// What passes between the chat page and the back end while an agent answers.
import type { Message } from './records/conversation';
import type { FileWritePreview } from './tools';

export interface ToolCall {
  id: string;
  type: 'function';
  /** `arguments` is JSON text as the model wrote it; it may be broken. */
  function: { name: string; arguments: string };
}

export type ContentPart = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } };

/** What a model thought before it called tools, as its service sent it. Some refuse the calls without it later on. */
export interface CallThoughts {
  /** Nobody else gets it back. */
  provider_id: string;
  model_id: string;
  reasoning_content?: string;
  reasoning_details?: unknown[];
  /** In the order of the calls; null where one has none. */
  extra_content?: unknown[];
}

/** A message to a chat model. */
export type ModelMessage =
  | { role: 'system'; content: string }
  | { role: 'user'; content: string | ContentPart[] }
  | { role: 'assistant'; content: string; tool_calls?: ToolCall[]; thoughts?: CallThoughts }
  | { role: 'tool'; content: string; tool_call_id: string };

/** How a page asks a model once, outside any conversation. */
export interface LlmCallOptions {
  /** For `llm:cancel`. A newer call with the same id ends the older one. */
  requestId?: string;
  max_tokens?: number;
  temperature?: number;
  response_format?: Record<string, unknown>;
  /** False: the text is not pushed to the asking window while it arrives. */
  notifyStream?: boolean;
  timeoutMs?: number;
}

export interface ChatAttachment {
  /** Given by the back end when the message is stored. */
  id?: string;
  name: string;
  type: 'image' | 'document';
  /** The data URL of an image, or the text taken out of a document. */
  data: string;
}

export interface ChatSendRequest {
  conversationId: string;
  botId: string;
  /** Names the turn in its events and for `chat:cancel`. */
  requestId?: string;
  content: string;
  attachments?: ChatAttachment[];
  /** Each list that is present replaces the agent's own for this turn, also when it is empty. */
  overrideKbCategoryIds?: string[];
  overrideSkillIds?: string[];
  overrideMcpIds?: string[];
  overridePromptSkillDirs?: string[];
}

interface TurnReference {
  /** Both absent for a page's own question to a model. */
  conversationId?: string;
  requestId?: string;
}

export type ChatStreamEvent = TurnReference &
  (
    | { type: 'content'; content: string }
    | { type: 'done' }
    | { type: 'tool_start'; tools: string[] }
    | { type: 'tool_result'; tool: string; summary: string }
    | { type: 'tool_done' }
    | { type: 'aborted'; content: string }
    | { type: 'error'; error: string }
  );

/** For a page that comes after the turn has begun. */
export interface RunningChatTurn {
  conversationId: string;
  requestId: string;
  /** All events so far, with neighbouring pieces of text joined */
  told: ChatStreamEvent[];
}

export interface ChatTurnEnd {
  requestId: string;
  /** Of the closing message; absent when it could not be stored. */
  messageId?: string;
}

export interface ToolApprovalRequest {
  /** Names this question, not the turn. */
  request_id: string;
  conversation_id: string;
  tool: string;
  args: Record<string, unknown>;
  preview?: FileWritePreview;
}

export interface ConversationTitleUpdate {
  conversationId: string;
  title: string;
}

/** A picture that was ordered in a conversation is ready, or has failed. */
export interface AppendedChatMessage {
  conversationId: string;
  /** Of the turn that ordered it. */
  requestId: string;
  message: Message;
}
