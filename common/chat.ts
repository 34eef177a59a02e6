// What passes between the chat page and the back end while an agent answers.

export interface ToolCall {
  id: string;
  type: 'function';
  /** `arguments` is JSON text as the model wrote it; it may be broken. */
  function: { name: string; arguments: string };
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

/** What a write would do to a file, shown before the user allows it. */
export interface FileWritePreview {
  type: 'file_write';
  action: 'write' | 'append' | 'write_json';
  path: string;
  exists: boolean;
  isBinary: boolean;
  tooLarge: boolean;
  /** Absent when there is no readable text file. */
  currentContent?: string;
  newContent: string;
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
