// The tool calls of one answer: consent call by call, then all allowed ones together.

import type { ToolCall } from '#common/chat';
import { messageOf } from '#common/errors';
import { throwIfAborted, unlessAborted } from '#main/core/abort';
import { needsApproval, requestToolApproval } from '../tools/approvals';
import { completeImageOrder } from '../tools/imageGenTool';
import { MAX_TOOL_RESULT_CHARS, startOf } from '../tools/longTexts';
import { AnswerWithFiles } from '../tools/serverAnswers';
import { buildToolSummary, executeToolCall, ownNameOf, parseArguments } from '../tools/tools';
import type { FileOpsArgs } from '../workspace/fileOps';
import { previewFileWrite } from '../workspace/filePreview';
import type { ChatTurn } from './chatTurn';
import { trackTurnWork } from './runningTurns';

type Args = Record<string, unknown>;

interface ToolMessage {
  role: 'tool';
  content: string;
  tool_call_id: string;
}

interface RoundOutcome {
  /** In the order of the calls. */
  results: ToolMessage[];
  /** A picture is being made behind the chat, so there is nothing left to say. */
  hasOrderedImage: boolean;
}

interface Outcome {
  text: string;
  hasOrderedImage: boolean;
}

/** What the user and the model read in place of a result */
const REFUSED = { summary: '[已拒绝]', error: '用户拒绝了该工具调用' };
const BROKEN_OFF = {
  summary: '[参数不完整，未运行]',
  error:
    '调用的参数中途断开，可能是因为太长，工具没有运行。请把长内容分成几段，例如先用 file_ops 的 write 写入第一段，' +
    '再用 append 逐段追加',
};

const nameOf = (call: ToolCall) => call.function?.name || 'unknown';

export async function runToolRound(turn: ChatTurn, calls: ToolCall[]): Promise<RoundOutcome> {
  const { signal, push, conversationId } = turn;
  push({ type: 'tool_start', tools: calls.map((call) => ownNameOf(call, turn.selection)) });
  const planned: (() => Promise<Outcome>)[] = [];
  for (const call of calls) {
    const args = completeArguments(turn, call);
    const isAllowed = args && (await askForConsent(turn, call, args));
    throwIfAborted(signal);
    if (isAllowed) {
      planned.push(() => runCall(turn, call, args));
    } else {
      const { summary, error } = args ? REFUSED : BROKEN_OFF;
      push({ type: 'tool_result', tool: ownNameOf(call, turn.selection), summary });
      const text = JSON.stringify({ error, tool: nameOf(call) });
      planned.push(async () => ({ text, hasOrderedImage: false }));
    }
  }
  const running = planned.map((run) => run());
  trackTurnWork(conversationId, Promise.allSettled(running));
  // An abort ends the turn at once; tools that are still busy end by themselves, and their results are dropped.
  const outcomes = await unlessAborted(Promise.all(running), signal);
  throwIfAborted(signal);
  return {
    results: outcomes.map(({ text }, index) => ({ role: 'tool', content: text, tool_call_id: calls[index]?.id || '' })),
    hasOrderedImage: outcomes.some(({ hasOrderedImage }) => hasOrderedImage),
  };
}

function completeArguments(turn: ChatTurn, call: ToolCall): Args | undefined {
  const args = parseArguments(call, turn.selection);
  if (!args || nameOf(call) !== 'image_gen') return args;
  return completeImageOrder(args, turn.conversation, () => turn.referenceImages(args));
}

async function askForConsent(turn: ChatTurn, call: ToolCall, args: Args): Promise<boolean> {
  const { bot, conversationId, workspace, selection, signal } = turn;
  const name = nameOf(call);
  if (!needsApproval(bot.tool_approval, name, args)) return true;
  const preview = name === 'file_ops' ? await previewFileWrite(args as FileOpsArgs, workspace) : undefined;
  const tool = ownNameOf(call, selection);
  return requestToolApproval({ conversation_id: conversationId, tool, args, preview }, signal);
}

async function runCall(turn: ChatTurn, call: ToolCall, args: Args): Promise<Outcome> {
  const name = nameOf(call);
  const result = await executeToolCall(call, args, turn);
  const text = limitToolResult(toText(result), result);
  if (!turn.signal.aborted) {
    const summary = buildToolSummary(name, result, text);
    turn.push({ type: 'tool_result', tool: ownNameOf(call, turn.selection), summary });
  }
  const status = (result as { status?: unknown } | null)?.status;
  return { text, hasOrderedImage: name === 'image_gen' && status === 'pending' };
}

function toText(result: unknown): string {
  if (typeof result === 'string') return result;
  try {
    return JSON.stringify(result ?? null, (_key, value) => (isLostInJson(value) ? String(value) : value));
  } catch (error) {
    return JSON.stringify({ error: messageOf(error) }); // a script may return what JSON cannot hold
  }
}

/** A script may answer with numbers that JSON turns into null or refuses. */
function isLostInJson(value: unknown): boolean {
  return typeof value === 'bigint' || (typeof value === 'number' && !Number.isFinite(value));
}

function limitToolResult(text: string, result: unknown): string {
  if (text.length <= MAX_TOOL_RESULT_CHARS) return text;
  const kept = startOf(text, MAX_TOOL_RESULT_CHARS);
  const files = result instanceof AnswerWithFiles ? result.files.map((file) => JSON.stringify(file)) : [];
  const notice = `...[tool result truncated, ${text.length} chars total]`;
  return [kept, notice, ...files.filter((file) => !kept.includes(file))].join('\n');
}
