import type { ChatAttachment, ToolCall } from '../chat';

export interface Conversation {
  id: string;
  bot_id: string;
  title: string;
  /** Chosen for this conversation; empty for none. */
  active_model_provider_id: string;
  active_model_id: string;
  created_at: string;
  /** Of the last activity: creation, a new title, a new message. */
  updated_at: string;
  active_image_provider_id: string;
  active_image_model_id: string;
  /** 1 once the user has set the title, which then stays. */
  title_by_user: number;
}

export interface ModelChoice {
  provider_id?: string;
  model_id?: string;
}

export interface Message {
  id: string;
  conversation_id: string;
  role: 'user' | 'assistant' | 'tool';
  content: string;
  /** What a reply had said when it was broken off; its content tells why it was. */
  unfinished: string;
  attachments: ChatAttachment[];
  tool_calls: ToolCall[];
  /** In a tool's answer, the id of the call. */
  tool_call_id: string;
  created_at: string;
}

/** The content of the message that closes a turn which the user has stopped, or replaced by another */
export const STOPPED_REPLY = '[已中断]';
export const REPLACED_REPLY = '[上一轮已被新消息中断]';
/** What stands before the reason in the message that closes a failed turn: the user reads it, no model does. */
export const FAILED_REPLY = '[Error] ';

export type MessageInput = Pick<Message, 'conversation_id' | 'role' | 'content'> &
  Partial<Pick<Message, 'unfinished' | 'attachments' | 'tool_calls' | 'tool_call_id'>>;
