// One exchange between the user and an agent: from the stored question to the stored answer, whatever happens between.

import { randomUUID } from 'node:crypto';
import { setMaxListeners } from 'node:events';
import type { ChatAttachment, ChatSendRequest, ChatStreamEvent, ToolCall } from '#common/chat';
import { CLOUD_PROVIDER_ID } from '#common/cloud/modelKey';
import { messageOf } from '#common/errors';
import type { AskingWindow } from '#common/protocol/operations';
import type { Bot } from '#common/records/bot';
import {
  type Conversation,
  FAILED_REPLY,
  type MessageInput,
  REPLACED_REPLY,
  STOPPED_REPLY,
} from '#common/records/conversation';
import { withoutThoughts } from '#common/thoughts';
import { loginSignal } from '#main/cloud/cloudLogin';
import { isAbortedError, throwIfAborted, unlessAborted } from '#main/core/abort';
import { callLLM, type ToolDefinition } from '#main/models/callLLM';
import type { ModelAnswer } from '#main/models/llmAnswer';
import { getBot } from '#main/records/bots';
import { getConversation } from '#main/records/conversations';
import { addMessage } from '#main/records/messages';
import { buildContext, type ChatContext } from '../context/chatContext';
import { askWithinContext, noteFullContext } from '../context/contextSize';
import { readRecentMessages } from '../context/history';
import { maybeGenerateSummary } from '../context/summaries';
import { prepareMcpTools } from '../mcp/mcpProcesses';
import { enabledPromptSkills } from '../tools/promptSkillTool';
import { collectImageAttachmentRefs, readRecentImages, resolveImageGenRefImages } from '../tools/referenceImages';
import type { ToolContext } from '../tools/toolContext';
import { buildToolsList } from '../tools/tools';
import { getWorkspaceDir } from '../workspace/workspace';
import {
  cancelChat,
  cancelReasonOf,
  forgetChatCancel,
  isChatRequestCanceled,
  type RunningTurn,
  registerTurn,
  trackTurnWork,
  unfinishedReply,
  unregisterTurn,
  windowsOf,
} from './runningTurns';
import { maybeGenerateTitle } from './titles';
import { runToolRound } from './toolRound';

const AGENT_HARD_DEADLINE_MS = 30 * 60_000;
const MAX_TOOL_ROUNDS = 25;
const IMAGE_REPLY = '已为你提交生图任务，约 30-90 秒后图片会自动出现在对话和右上角。';
const DEADLINE_ERROR = '本轮 Agent 执行已超过 30 分钟硬上限，已自动中断';
const NOTHING_SAID = '模型没有写出回答：它可能一直思考到了长度上限。请把问题拆小，或换一个模型再试';

export interface ChatTurn extends ToolContext {
  bot: Bot;
  conversation: Conversation;
  providerId: string;
  modelId: string;
  /** Stands for whatever windows are open: a turn outlives the one that asked. */
  window: Pick<AskingWindow, 'push'>;
  push(event: ChatStreamEvent): void;
  /** The pictures that an order may take along. */
  referenceImages(args: Record<string, unknown>): string[];
}

/**
 * Serves `chat:sendMessage`. Fails only where no turn can start; how a turn ended is told by events and messages.
 * Answers the id of its closing message, or nothing when that could not be stored.
 */
export async function sendMessage(
  request: ChatSendRequest,
  deadlineMs = AGENT_HARD_DEADLINE_MS,
): Promise<string | undefined> {
  const { conversationId, content } = request;
  const bot = getBot(request.botId);
  if (!bot) throw new Error('Bot not found');
  const conversation = getConversation(conversationId);
  if (!conversation) throw new Error('Conversation not found');
  const providerId = conversation.active_model_provider_id || bot.model_provider_id || CLOUD_PROVIDER_ID;
  const modelId = conversation.active_model_id || bot.model_id;
  if (!modelId) throw new Error('未选择对话模型，请在输入框左下角选择模型');

  const workspace = getWorkspaceDir(conversationId);

  const requestId = request.requestId || `chat_${randomUUID()}`;
  forgetChatCancel(requestId);
  // From here to the history without a pause: a newer message must find this turn registered, and this turn must not
  // see what an older one still stores.
  const attachments = normalizeAttachments(request.attachments);
  const userMessage = addMessage({ conversation_id: conversationId, role: 'user', content, attachments });
  const entry: RunningTurn = { conversationId, requestId, handle: new AbortController(), told: [] };
  setMaxListeners(0, entry.handle.signal); // every call of a round listens
  registerTurn(entry);

  const window = windowsOf(entry);
  const push = (event: ChatStreamEvent) => {
    if (event.type !== 'aborted' && isChatRequestCanceled(requestId)) return;
    window.push('chat:stream', { ...event, conversationId, requestId });
  };
  const turn: ChatTurn = {
    bot,
    conversation,
    providerId,
    modelId,
    conversationId,
    requestId,
    window,
    signal: entry.handle.signal,
    workspace,
    selection: {
      skillIds: request.overrideSkillIds ?? bot.skill_ids,
      mcpIds: request.overrideMcpIds ?? bot.mcp_ids,
      promptSkillDirs: request.overridePromptSkillDirs ?? bot.prompt_skill_dirs,
      kbCategoryIds: request.overrideKbCategoryIds ?? bot.kb_category_ids,
      enableImageGen: Boolean(bot.enable_image_gen),
    },
    push,
    referenceImages: (args) =>
      resolveImageGenRefImages(
        args,
        readRecentImages(conversationId),
        collectImageAttachmentRefs([userMessage]),
        content,
      ),
  };
  const ended = runToItsEnd(turn, entry, deadlineMs);
  trackTurnWork(conversationId, ended);
  const messageId = await ended;
  window.push('chat:turnEnded', { requestId, messageId });
  return messageId;
}

/** Attachments get ids, so that later turns can name them. */
function normalizeAttachments(attachments?: ChatAttachment[]): ChatAttachment[] | undefined {
  return attachments?.map((attachment) =>
    typeof attachment === 'object' && attachment && !attachment.id
      ? { ...attachment, id: `att_${randomUUID()}` }
      : attachment,
  );
}

async function runToItsEnd(turn: ChatTurn, entry: RunningTurn, deadlineMs: number): Promise<string | undefined> {
  const { conversationId, providerId, modelId, push } = turn;
  let isPastDeadline = false;
  const deadline = setTimeout(() => {
    isPastDeadline = true;
    entry.handle.abort();
  }, deadlineMs);
  const login = loginSignal();
  // Not at once: the turn whose call the cloud has just refused for good ends with that reason.
  const endWithLogin = () => setImmediate(cancelChat, conversationId, turn.requestId);
  login.addEventListener('abort', endWithLogin);
  try {
    const reply = await answer(turn);
    const { id } = addMessage({ conversation_id: conversationId, role: 'assistant', content: reply });
    void maybeGenerateTitle(conversationId, providerId, modelId);
    void maybeGenerateSummary(conversationId, providerId, modelId);
    return id;
  } catch (error) {
    const closing = { conversation_id: conversationId, role: 'assistant' as const, unfinished: unfinishedReply(entry) };
    // The handle tells a cancel, not the error: an abort may look like any failure.
    if (!isPastDeadline && (turn.signal.aborted || isAbortedError(error))) {
      const content = cancelReasonOf(turn.requestId) === 'replaced' ? REPLACED_REPLY : STOPPED_REPLY;
      push({ type: 'aborted', content });
      return storeClosing({ ...closing, content });
    }
    const message = isPastDeadline ? DEADLINE_ERROR : messageOf(error);
    push({ type: 'error', error: message });
    return storeClosing({ ...closing, content: FAILED_REPLY + message });
  } finally {
    clearTimeout(deadline);
    login.removeEventListener('abort', endWithLogin);
    unregisterTurn(entry);
  }
}

function storeClosing(message: MessageInput): string | undefined {
  try {
    return addMessage(message).id;
  } catch (error) {
    console.error('[chat] the closing message could not be stored:', error);
  }
}

/** Calls the model, and the tools it asks for, until it answers. */
async function answer(turn: ChatTurn): Promise<string> {
  const { conversationId, selection, signal, push } = turn;
  const history = readRecentMessages(conversationId);
  const preparing = Promise.all([
    enabledPromptSkills(selection.promptSkillDirs),
    prepareMcpTools(selection.mcpIds, signal),
  ]);
  const [promptSkills] = await unlessAborted(preparing, signal);
  const recentImages = () => readRecentImages(conversationId);
  const context = await buildContext({ ...turn, history, promptSkills, recentImages });
  const tools = buildToolsList(selection, promptSkills);
  for (let round = 1; round <= MAX_TOOL_ROUNDS; round++) {
    const reply = await askModel(turn, round, context, tools);
    if (!reply.tool_calls) return closingOf(turn, reply, round > 1);
    const { content, thoughts } = reply;
    const tool_calls = withOwnIds(reply.tool_calls);
    addMessage({ conversation_id: conversationId, role: 'assistant', content, tool_calls }, thoughts);
    const { results, hasOrderedImage } = await runToolRound(turn, tool_calls);
    context.add({ role: 'assistant', content, tool_calls, thoughts }, ...results);
    push({ type: 'tool_done' });
    if (hasOrderedImage) {
      push({ type: 'content', content: IMAGE_REPLY });
      return IMAGE_REPLY;
    }
  }
  console.warn(`[chat] ${MAX_TOOL_ROUNDS} rounds of tool calls are reached`);
  throwIfAborted(signal);
  return closingOf(turn, await askModel(turn, MAX_TOOL_ROUNDS + 1, context, []), true);
}

/** Some services give all calls of an answer one id, or none, and their results could not be told apart. */
function withOwnIds(calls: ToolCall[]): ToolCall[] {
  const ids = new Set<string>();
  return calls.map((call) => {
    const id = call.id && !ids.has(call.id) ? call.id : randomUUID();
    ids.add(id);
    return { ...call, id };
  });
}

/** After work with tools a model may end without a word: the work is done. */
function closingOf(turn: ChatTurn, reply: ModelAnswer, hasWorked: boolean): string {
  const isCut = reply.finish_reason === 'length';
  if (withoutThoughts(reply.content).trim() || (hasWorked && !isCut)) return reply.content;
  if (isCut) noteFullContext(turn, reply);
  throw new Error(NOTHING_SAID);
}

async function askModel(turn: ChatTurn, round: number, context: ChatContext, tools: ToolDefinition[]) {
  const { providerId, modelId, conversationId, requestId, signal, window } = turn;
  throwIfAborted(signal);
  const started = performance.now();
  const streamContext = { conversationId, requestId };
  const result = await askWithinContext({ providerId, modelId, tools }, context, (messages) =>
    callLLM(providerId, { modelId, messages, tools, signal, streamContext }, window),
  );
  const duration = Math.round(performance.now() - started);
  console.log(
    `[chat] round ${round}: ${duration} ms, ${result.content.length} characters, ${result.tool_calls?.length ?? 0} calls`,
  );
  return result;
}
