// The tool calls of one answer: each is looked at and asked about in the model's order, and then runs in its turn.

import type { ToolCall } from '#common/chat';
import { messageOf } from '#common/errors';
import { entryOf, membersOf } from '#common/loose';
import { throwIfAborted, unlessAborted } from '#main/core/abort';
import { addMessage } from '#main/records/messages';
import { needsApproval, requestToolApproval } from '../tools/approvals';
import { CHANGES_FILES } from '../tools/coreTools';
import { completeImageOrder } from '../tools/imageGenTool';
import { MAX_TOOL_RESULT_CHARS, startOf } from '../tools/longTexts';
import { AnswerWithFiles } from '../tools/serverAnswers';
import { buildToolSummary, executeToolCall, ownNameOf, parseArguments } from '../tools/tools';
import { onlyLooks } from '../workspace/commandRules';
import type { FileOpsArgs } from '../workspace/fileOps';
import { previewFileWrite } from '../workspace/filePreview';
import { ONLY_TEXT } from '../workspace/textFiles';
import { type CallQueue, createCallQueue, type Outcome, type Run } from './callQueue';
import type { ChatTurn } from './chatTurn';
import { createLeftFiles, type LeftFiles } from './leftFiles';

type Args = Record<string, unknown>;

/** A turn that runs the calls of one answer */
interface Round extends ChatTurn {
  queue: CallQueue;
  leftFiles: LeftFiles;
}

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

/** What the user and the model read in place of a result */
interface Refusal {
  summary: string;
  error: string;
}

const REFUSED: Refusal = { summary: '[已拒绝]', error: '用户拒绝了该工具调用' };
const BROKEN_OFF: Refusal = {
  summary: '[参数不完整，未运行]',
  error:
    '调用的参数中途断开，可能是因为太长，工具没有运行。请把长内容分成几段，例如先用 file_ops 的 write 写入第一段，' +
    '再用 append 逐段追加',
};
const NO_TEXT_FILE: Refusal = { summary: '[不是文本文件，未写入]', error: ONLY_TEXT };
const KEPT_BACK: Refusal = {
  summary: '[前面的操作未完成，未删除]',
  error:
    '这条回复中前面的 file_ops 或 run_command 失败或没有运行，为避免丢失文件，没有删除。' +
    '请先查看它们的结果；仍需删除时，再次调用 delete',
};
const NOT_EMPTIED: Refusal = {
  summary: '[原有内容未删除，未追加]',
  error:
    '这条回复中前面的 delete 没有执行，文件里还是原有内容，所以没有追加。请先查看文件：需要新内容时用 write 替换，' +
    '确实要接在原有内容后面时，再次调用 append',
};

const nameOf = (call: ToolCall) => call.function?.name || 'unknown';

const isFileOps = (call: ToolCall) => nameOf(call) === 'file_ops';
/** These build on each other's files. */
const runsInOrder = (call: ToolCall) => isFileOps(call) || nameOf(call) === 'run_command';

export async function runToolRound(turn: ChatTurn, calls: ToolCall[]): Promise<RoundOutcome> {
  const { signal, push, selection, conversationId } = turn;
  push({ type: 'tool_start', tools: calls.map((call) => ownNameOf(call, selection)) });
  const queue = createCallQueue(conversationId);
  const round = { ...turn, queue, leftFiles: createLeftFiles(turn.workspace) };
  for (const call of calls) queue.add(withStoredResult(round, call, await planCall(round, call)), runsInOrder(call));
  // An abort ends the turn at once; tools that are still busy end by themselves, and their results are dropped.
  const outcomes = await unlessAborted(queue.finish(), signal);
  throwIfAborted(signal);
  return {
    results: outcomes.map((outcome, index) => toMessage(calls[index] as ToolCall, outcome)),
    hasOrderedImage: outcomes.some(({ hasOrderedImage }) => hasOrderedImage),
  };
}

const toMessage = (call: ToolCall, { text }: Outcome): ToolMessage => ({
  role: 'tool',
  content: text,
  tool_call_id: call.id,
});

/** Stored at once: a turn that is stopped before its other calls have ended has done this one all the same. */
function withStoredResult({ conversationId, signal }: Round, call: ToolCall, run: Run): Run {
  return async () => {
    const outcome = await run();
    if (!signal.aborted) addMessage({ conversation_id: conversationId, ...toMessage(call, outcome) });
    return outcome;
  };
}

/** Answers what is to run when it is the call's turn. */
async function planCall(round: Round, call: ToolCall): Promise<Run> {
  const args = completeArguments(round, call);
  if (!args) return refuse(round, call, BROKEN_OFF);
  const refusal = await findRefusal(round, call, args);
  throwIfAborted(round.signal);
  return refusal ? refuse(round, call, refusal) : () => runCall(round, call, args);
}

function completeArguments(turn: ChatTurn, call: ToolCall): Args | undefined {
  const args = parseArguments(call, turn.selection);
  if (!args || nameOf(call) !== 'image_gen') return args;
  return completeImageOrder(args, turn.conversation, () => turn.referenceImages(args));
}

/** What the calls before this one have left undone forbids it, whether the user is asked or not. */
async function findObstacle({ queue, leftFiles }: Round, call: ToolCall, args: Args): Promise<Refusal | undefined> {
  if (!isFileOps(call)) return undefined;
  if (args.action === 'append' && (await leftFiles.has(args.path))) return NOT_EMPTIED;
  if (args.action !== 'delete' || !queue.hasUndone()) return undefined;
  await leftFiles.add(args.path);
  return KEPT_BACK;
}

/** What these questions show, and whether they still make sense, depends on the calls before them. */
const ASKED_IN_TURN = ['write', 'append', 'write_json', 'delete'];

/** Asks the user, where somebody has to be asked. */
async function findRefusal(round: Round, call: ToolCall, args: Args): Promise<Refusal | undefined> {
  const { bot, conversationId, workspace, selection, signal, queue } = round;
  if (!needsApproval(bot.tool_approval, nameOf(call), args)) return undefined;
  if (isFileOps(call) && ASKED_IN_TURN.includes(String(args.action))) await unlessAborted(queue.catchUp(), signal);
  const obstacle = await findObstacle(round, call, args);
  if (obstacle) return obstacle;
  const preview = isFileOps(call) ? await previewFileWrite(args as FileOpsArgs, workspace) : undefined;
  if (preview?.isBinary) return NO_TEXT_FILE;
  const tool = ownNameOf(call, selection);
  const isAllowed = await requestToolApproval({ conversation_id: conversationId, tool, args, preview }, signal);
  return isAllowed ? undefined : REFUSED;
}

/** The user hears of it at once. */
function refuse(round: Round, call: ToolCall, { summary, error }: Refusal): Run {
  round.push({ type: 'tool_result', tool: ownNameOf(call, round.selection), summary });
  const text = JSON.stringify({ error, tool: nameOf(call) });
  return async () => ({ text, isUndone: leavesUndone(round, call), hasOrderedImage: false });
}

/** Of a call that has failed or does not run. An exit code alone tells nothing: a copy may fail in silence too. */
function leavesUndone({ selection }: Round, call: ToolCall): boolean {
  const { action, command } = parseArguments(call, selection) ?? {};
  if (!isFileOps(call)) return !onlyLooks(String(command));
  // Models also ask for actions that are none, such as "move", and mean to change files.
  return action !== 'delete' && entryOf(CHANGES_FILES, String(action)) !== false;
}

async function runCall(round: Round, call: ToolCall, args: Args): Promise<Outcome> {
  throwIfAborted(round.signal);
  const obstacle = await findObstacle(round, call, args);
  if (obstacle) return refuse(round, call, obstacle)();
  const name = nameOf(call);
  const result = await executeToolCall(call, args, round);
  const text = limitToolResult(toText(result), result);
  if (!round.signal.aborted) {
    const summary = buildToolSummary(name, result, text);
    round.push({ type: 'tool_result', tool: ownNameOf(call, round.selection), summary });
  }
  const { error, ok, status, success, path } = membersOf(result);
  const isReplaced = isFileOps(call) && success && args.action !== 'mkdir'; // which leaves a folder as it is
  if (isReplaced) await round.leftFiles.remove(path);
  return {
    text,
    isUndone: (error !== undefined || ok === false) && leavesUndone(round, call),
    hasOrderedImage: name === 'image_gen' && status === 'pending',
  };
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
