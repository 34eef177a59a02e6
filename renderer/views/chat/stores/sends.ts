// One turn: the user's message and the reply as they stand on screen until the stored messages take their place.
import { shallowReactive } from 'vue';
import type { ChatStreamEvent, RunningChatTurn } from '#common/chat';
import { FAILED_REPLY, type Message, STOPPED_REPLY } from '#common/records/conversation';
import { saidSoFar, withoutThoughts } from '#common/thoughts';
import { translateError } from '#shell/errorMessages';

/** A message as the page shows it. What the back end does not store begins with "_". */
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

export interface Send {
  conversationId: string;
  requestId: string;
  /** Absent when the turn began before this page: then it is stored. */
  question?: ShownMessage;
  reply: ShownMessage;
  /** What the current model call has said so far; the reply shows it with the next frame. */
  text: string;
  logs: string[];
  frame?: number;
  /** Said by the turn when it was stopped or failed */
  closing: string;
  /** The last stored message that the page knew before the question. Page and back end share no clock. */
  afterId?: string;
  /** The back end has taken the message, and the turn is over. */
  isOver?: boolean;
  /** The stored message that closed the turn; none when it could not be stored */
  replyId?: string;
}

const PROVISIONAL = 'temp-';

let lastNumber = 0;

export const isStored = ({ id }: Message) => !id.startsWith(PROVISIONAL);

export function newMessage(conversationId: string, role: Message['role'], fields: Partial<Message>): ShownMessage {
  const id = `${PROVISIONAL}${role}-${++lastNumber}`;
  const created_at = new Date().toISOString();
  const rest = { attachments: [], tool_calls: [], tool_call_id: '', content: '', unfinished: '' };
  return { id, conversation_id: conversationId, role, created_at, ...rest, ...fields };
}

function createRequestId(conversationId: string): string {
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  return `chat-${conversationId}-${Date.now()}-${random}`;
}

export function createSend(conversationId: string, known: Partial<Send>): Send {
  return {
    conversationId,
    requestId: createRequestId(conversationId),
    reply: shallowReactive({ ...newMessage(conversationId, 'assistant', {}), _growing: true }),
    text: '',
    logs: [],
    closing: '',
    ...known,
  };
}

/** A turn that began before this page, as it stands by now */
export function resumeSend({ conversationId, requestId, told }: RunningChatTurn): Send {
  const send = createSend(conversationId, { requestId });
  for (const event of told) followEvent(send, event);
  return send;
}

/** Shows at once what has arrived: frames stand still while the window is minimised. */
function showText(send: Send) {
  if (send.frame !== undefined) cancelAnimationFrame(send.frame);
  send.frame = undefined;
  const isWhole = !send.reply._growing && !send.closing;
  send.reply.content = withClosing(isWhole ? withoutThoughts(send.text) : saidSoFar(send.text), send.closing);
}

const withClosing = (said: string, closing: string) => [said, closing].filter((part) => part.trim()).join('\n\n');

function clearText(send: Send) {
  send.text = '';
  showText(send);
}

function closeReply(send: Send, closing: string) {
  send.closing = closing;
  send.reply._growing = false;
  showText(send);
}

/** The turn is over; a refusal tells why there was none. */
export function endReply(send: Send, refusal = send.closing) {
  closeReply(send, refusal);
  send.reply._toolActive = false;
  send.reply._collapsed = true;
}

export const errorText = (error: string) => FAILED_REPLY + translateError(error);

function log(send: Send, ...lines: string[]) {
  send.logs.push(...lines);
  send.reply._toolLogs = [...send.logs];
}

function startTools(send: Send, tools: string[]) {
  clearText(send);
  if (tools.length === 0) return;
  const others = tools.filter((tool) => tool !== 'image_gen');
  if (others.length < tools.length) log(send, '> 提交生图任务…（约 30-90 秒后图片会自动出现在对话和右上角）');
  if (others.length) log(send, `> calling: ${others.join(', ')}`);
  send.reply._toolActive = true;
  send.reply._collapsed = false;
}

export function followEvent(send: Send, event: ChatStreamEvent) {
  if (event.type === 'content') {
    send.text += event.content;
    send.frame ??= requestAnimationFrame(() => showText(send));
  } else if (event.type === 'tool_start') startTools(send, event.tools);
  else if (event.type === 'tool_result') log(send, `  ${event.tool}: ${event.summary || 'done'}`);
  else if (event.type === 'tool_done') clearText(send);
  else if (event.type === 'aborted') closeReply(send, event.content || STOPPED_REPLY);
  else if (event.type === 'error') closeReply(send, errorText(event.error));
}

/** A stored message as the user reads it. */
export function toShown(message: Message): ShownMessage {
  const { role, content, unfinished } = message;
  if (role !== 'assistant') return message;
  const isError = content.startsWith(FAILED_REPLY);
  const closing = isError ? errorText(content.slice(FAILED_REPLY.length)) : withoutThoughts(content);
  return { ...message, content: withClosing(saidSoFar(unfinished), closing) };
}

/** The stored message of the user that began this send; none while it is not stored. */
export function findQuestion(messages: Message[], { question, afterId }: Send): Message | undefined {
  return messages
    .slice(messages.findLastIndex(({ id }) => id === afterId) + 1)
    .findLast((message) => message.role === 'user' && message.content === question?.content && isStored(message));
}

/** What the page knows about the stored end of a turn beyond the store: the text that had arrived, and the steps. */
export function findReply(messages: Message[], send: Send): ShownMessage | undefined {
  const { replyId, reply, text, logs, closing } = send;
  const stored = messages.findLast(({ id }) => id === replyId);
  if (!stored) return undefined;
  const shown = toShown(closing ? { ...stored, unfinished: text } : stored); // a stop holds back what still arrives
  const steps = logs.length ? { _toolLogs: logs, _collapsed: true } : {};
  return shallowReactive({ ...shown, ...steps, _key: reply.id });
}
