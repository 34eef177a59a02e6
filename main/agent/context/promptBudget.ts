// How much of a conversation fits into a model's context.
import type { ModelMessage, ToolCall } from '#common/chat';
import { startOf } from '../tools/longTexts';

const DEFAULT_TOTAL_CONTEXT = 32_000;
const RESPONSE_RESERVE_RATIO = 0.25;
const MINIMUM_PROMPT_BUDGET = 2_000;
const MESSAGE_TOKENS = 4;
const IMAGE_TOKENS = 300;
/** Of a call and of its result, in the line that stands for both; fewer where even that has no room */
const NOTED_CHARACTERS = 100;
const FEWER_CHARACTERS = [NOTED_CHARACTERS, 50, 20];

/** The first pattern found anywhere in the model id counts, so the order matters. */
const MODEL_CONTEXT_LIMITS: [RegExp, number][] = [
  [/claude/i, 200_000],
  [/gpt-5/i, 256_000],
  [/gpt-4\.1/i, 1_000_000],
  [/gpt-4o|gpt-4-turbo|gpt-4-1106|gpt-4-0125/i, 128_000],
  [/gpt-4-32k/i, 32_000],
  [/gpt-4/i, 8_000],
  [/o[134]/i, 200_000],
  [/gpt-3\.5/i, 16_000],
  [/gemini-(1\.5|2\.0|2\.5)-(pro|flash)/i, 1_000_000],
  [/gemini/i, 32_000],
  [/deepseek-(r1|reasoner|chat|coder|v3)/i, 64_000],
  [/deepseek/i, 32_000],
  [/qwen.*-(1m|long)/i, 1_000_000],
  [/qwen-?(plus|max|turbo)|qwen2\.5|qwen3/i, 128_000],
  [/qwen/i, 32_000],
  [/glm-4/i, 128_000],
  [/glm/i, 32_000],
  [/mistral-large/i, 128_000],
  [/mistral/i, 32_000],
  [/llama-?3\.[12]/i, 128_000],
  [/llama-?3/i, 8_000],
  [/moonshot|kimi|doubao/i, 128_000],
  [/yi-/i, 32_000],
];

/** The tokens that a prompt may use, as far as the model's name tells. */
export function getModelPromptBudget(modelId: string): number {
  const total = MODEL_CONTEXT_LIMITS.find(([pattern]) => pattern.test(modelId))?.[1] ?? DEFAULT_TOTAL_CONTEXT;
  return Math.max(MINIMUM_PROMPT_BUDGET, promptShareOf(total));
}

/** The rest of a context is the answer's. */
export function promptShareOf(context: number): number {
  return Math.floor(context * (1 - RESPONSE_RESERVE_RATIO));
}

/** A Chinese character counts for one and a half tokens, four others for one. */
export function estimateTokens(text: string): number {
  const chinese = text.match(/[\u4e00-\u9fff\u3000-\u303f\uff00-\uffef]/g)?.length ?? 0;
  return Math.ceil(chinese * 1.5 + (text.length - chinese) / 4);
}

export function estimateMessagesTokens(messages: ModelMessage[]): number {
  return messages.reduce((sum, message) => sum + estimateMessageTokens(message), 0);
}

function estimateMessageTokens(message: ModelMessage): number {
  const { content } = message;
  const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
  const tokens = [
    ...parts.map((part) => (part.type === 'text' ? estimateTokens(part.text) : IMAGE_TOKENS)),
    ...callsOf(message).map((call) => estimateTokens(call.function.arguments)),
  ];
  return tokens.reduce((sum, each) => sum + each, MESSAGE_TOKENS);
}

export const callsOf = (message: ModelMessage) => (message.role === 'assistant' && message.tool_calls) || [];

/**
 * Leaves out what can best be done without, until the rest fits: first the work with tools for earlier questions, then
 * those questions with their answers, and last the work for this question. Of that the newest step always stays, and of each
 * other one a note, or the model would do it again. The last question with its answer stays too where the budget
 * `isGuessed`: they may well fit, and this question may be about them.
 */
export function fitToBudget(messages: ModelMessage[], budget: number, { isGuessed = false } = {}): ModelMessage[] {
  const question = messages.findLastIndex(({ role }) => role === 'user');
  const earlier = messages.slice(0, question).filter(({ role }) => role !== 'system');
  const isWork = (message: ModelMessage) => message.role === 'tool' || callsOf(message).length > 0;
  const said = earlier.filter((message) => !isWork(message));
  const exchanges = groupsFrom(said, 'user').slice(0, isGuessed ? -1 : undefined);
  const isAnswered = (exchange: ModelMessage[]) => exchange.at(-1)?.role === 'assistant';
  const steps = groupsFrom(messages.slice(question + 1), 'assistant').slice(0, -1);
  const expendable = [
    ...groupsFrom(earlier.filter(isWork), 'assistant'),
    ...exchanges.filter((exchange) => !isAnswered(exchange)), // it may have failed for its length
    ...exchanges.filter(isAnswered),
    ...steps,
  ];
  const fitting = new Set(messages);
  const done: ModelMessage[][] = [];
  const notesWith = (characters: number) => done.map((step) => noteOf(step, characters));
  let tokens = estimateMessagesTokens(messages);
  const isWithin = (notes: ModelMessage[]) => tokens + estimateMessagesTokens(notes) <= budget;
  for (const group of expendable) {
    if (isWithin(notesWith(NOTED_CHARACTERS))) break;
    for (const message of group) fitting.delete(message);
    tokens -= estimateMessagesTokens(group);
    if (steps.includes(group)) done.push(group);
  }
  const notes = FEWER_CHARACTERS.map(notesWith).find(isWithin) ?? [];
  return [...fitting].flatMap((message) => (message === messages[question] ? [message, ...notes] : message));
}

/** Told beside the question, since a model takes what it said itself for its own way of calling tools. */
function noteOf([calling, ...results]: ModelMessage[], characters: number): ModelMessage {
  const lines = (calling ? callsOf(calling) : []).map((call, index) => {
    const result = String(results[index]?.content ?? '');
    return `（这一步已经做过：${beginningOfCall(call, characters)}，结果是 ${beginningOf(result, characters)}）`;
  });
  return { role: 'user', content: lines.join('\n') };
}

export function beginningOfCall({ function: { name, arguments: written } }: ToolCall, characters = NOTED_CHARACTERS) {
  return `${name} ${beginningOf(written, characters)}`;
}

const beginningOf = (text: string, characters: number) =>
  startOf(text, characters).replace(/\s+/g, ' ') + (text.length > characters ? '…' : '');

/** Each group begins with a message of this role; the first one may lack it. */
export function groupsFrom<Each extends { role: string }>(messages: Each[], role: Each['role']): Each[][] {
  const groups: Each[][] = [];
  for (const message of messages) {
    if (message.role === role || !groups.length) groups.push([]);
    groups.at(-1)?.push(message);
  }
  return groups;
}
