// How a message of the user and its reply stand on screen, until their stored messages take their place.
import { shallowReactive } from 'vue';
import type { ChatStreamEvent, RunningChatTurn } from '#common/chat';
import { type Message, STOPPED_REPLY } from '#common/records/conversation';
import { saidSoFar, withoutThoughts } from '#common/thoughts';
import { failureText, isStored, provisionalMessage, type ShownMessage, toShown, withClosing } from './shownMessage';

/**
 * A send begins with `createSend`, or with `resumeSend` when the page finds a turn that it has not begun.
 *
 * - `running`: the reply grows with what the back end tells (`followEvent`).
 * - `ended`: `endReply` has closed it, and the stored messages are on their way to the screen. Until they are there, the
 *   conversation takes no other message.
 * - `unseen`: they did not get there, mostly since another conversation is open. Its next load brings them.
 *
 * With its stored messages on screen a send is forgotten. So is one that the back end refuses: what it has put on screen
 * stays there.
 */
export interface Send {
  state: 'running' | 'ended' | 'unseen';
  conversationId: string;
  requestId: string;
  /** Absent when the turn began before this page: then it is stored. */
  question?: ShownMessage;
  reply: ShownMessage;
  /** What the current model call has said so far; the reply shows it with the next frame. */
  text: string;
  frame?: number;
  /** Said by the turn when it was stopped or failed */
  closing: string;
  /** The last stored message that the page knew before the question. Page and back end share no clock. */
  afterId?: string;
  /** The stored message that closed the turn; none when it could not be stored */
  replyId?: string;
}

function createRequestId(conversationId: string): string {
  const random = Math.random().toString(36).slice(2, 8).padEnd(6, '0');
  return `chat-${conversationId}-${Date.now()}-${random}`;
}

export function createSend(conversationId: string, known: Pick<Partial<Send>, 'requestId' | 'question'>): Send {
  return shallowReactive<Send>({
    state: 'running',
    conversationId,
    requestId: createRequestId(conversationId),
    reply: shallowReactive({ ...provisionalMessage(conversationId, 'assistant'), _growing: true }),
    text: '',
    closing: '',
    ...known,
  });
}

/** A turn that began before this page, as it stands by now */
export function resumeSend({ conversationId, requestId, told }: RunningChatTurn): Send {
  const send = createSend(conversationId, { requestId });
  for (const event of told) followEvent(send, event);
  return send;
}

export function followEvent(send: Send, event: ChatStreamEvent) {
  if (event.type === 'content') {
    send.text += event.content;
    send.frame ??= requestAnimationFrame(() => showText(send));
  } else if (event.type === 'tool_start') startTools(send, event.tools);
  else if (event.type === 'tool_result') log(send, `  ${event.tool}: ${event.summary || 'done'}`);
  else if (event.type === 'tool_done') clearText(send);
  else if (event.type === 'aborted') closeReply(send, event.content || STOPPED_REPLY);
  else if (event.type === 'error') closeReply(send, failureText(event.error));
}

/** Shows at once what has arrived: frames stand still while the window is minimised. */
function showText(send: Send) {
  if (send.frame !== undefined) cancelAnimationFrame(send.frame);
  send.frame = undefined;
  const isWhole = !send.reply._growing && !send.closing;
  send.reply.content = withClosing(isWhole ? withoutThoughts(send.text) : saidSoFar(send.text), send.closing);
}

function clearText(send: Send) {
  send.text = '';
  showText(send);
}

function log({ reply }: Send, ...lines: string[]) {
  reply._toolLogs = [...(reply._toolLogs ?? []), ...lines];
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
  send.state = 'ended';
}

/** The stored message that takes the place of the question; none while it is not stored. */
export function findQuestion(messages: Message[], { question, afterId }: Send): ShownMessage | undefined {
  const stored = messages
    .slice(messages.findLastIndex(({ id }) => id === afterId) + 1)
    .findLast((message) => message.role === 'user' && message.content === question?.content && isStored(message));
  return stored && { ...stored, _key: question?.id };
}

/** The one that takes the place of the reply, with what only the page knows: the text that had arrived, and the steps. */
export function findReply(messages: Message[], send: Send): ShownMessage | undefined {
  const { replyId, reply, text, closing } = send;
  const stored = messages.findLast(({ id }) => id === replyId);
  if (!stored) return undefined;
  const shown = toShown(closing ? { ...stored, unfinished: text } : stored); // a stop holds back what still arrives
  const steps = reply._toolLogs ? { _toolLogs: reply._toolLogs, _collapsed: true } : {};
  return shallowReactive({ ...shown, ...steps, _key: reply.id });
}
