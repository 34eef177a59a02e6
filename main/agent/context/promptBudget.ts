// How much of a conversation fits into a model's context.
import type { ModelMessage, ToolCall } from '#common/chat';

/** The newest 2 × 6 messages go to the model; the conversation's summary leaves out as many. */
export const RECENT_ROUNDS = 6;

const DEFAULT_TOTAL_CONTEXT = 32_000;
const RESPONSE_RESERVE_RATIO = 0.25;
const MINIMUM_PROMPT_BUDGET = 2_000;
const MESSAGE_TOKENS = 4;
const IMAGE_TOKENS = 300;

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

/** The tokens that a prompt may use; the rest of the context is the answer's. */
export function getModelPromptBudget(modelId: string): number {
  const total = MODEL_CONTEXT_LIMITS.find(([pattern]) => pattern.test(modelId))?.[1] ?? DEFAULT_TOTAL_CONTEXT;
  return Math.max(MINIMUM_PROMPT_BUDGET, Math.floor(total * (1 - RESPONSE_RESERVE_RATIO)));
}

/** A Chinese character counts for one and a half tokens, four others for one. */
export function estimateTokens(text: string): number {
  const chinese = text.match(/[\u4e00-\u9fff\u3000-\u303f\uff00-\uffef]/g)?.length ?? 0;
  return Math.ceil(chinese * 1.5 + (text.length - chinese) / 4);
}

export function estimateMessagesTokens(messages: ModelMessage[]): number {
  return messages.reduce((sum, { content }) => {
    const parts = typeof content === 'string' ? [{ type: 'text' as const, text: content }] : content;
    const tokens = parts.map((part) => (part.type === 'text' ? estimateTokens(part.text) : IMAGE_TOKENS));
    return tokens.reduce((total, each) => total + each, sum + MESSAGE_TOKENS);
  }, 0);
}

/** Shortens the history window from its front. Its last message, the user's new one, always stays. */
export function fitToBudget(window: ModelMessage[], budget: number): ModelMessage[] {
  let fitting = window;
  while (fitting.length > 2 && estimateMessagesTokens(fitting) > budget) fitting = repairHistoryHead(fitting.slice(2));
  return fitting;
}

interface HistoryEntry {
  role: string;
  tool_calls?: ToolCall[];
  tool_call_id?: string;
}

/** Leaves out tool messages without their call, and calls without their answers, at either end. */
export function repairHistoryHead<Entry extends HistoryEntry>(messages: Entry[]): Entry[] {
  let start = 0;
  while (messages[start]?.role === 'tool') start++;
  if (hasUnansweredCalls(messages, start)) start++;
  let end = messages.length;
  while (end > start && hasUnansweredCalls(messages.slice(0, end), end - 1)) end--;
  return messages.slice(start, end);
}

function hasUnansweredCalls(messages: HistoryEntry[], index: number): boolean {
  const answered = new Set(messages.slice(index + 1).map(({ role, tool_call_id }) => role === 'tool' && tool_call_id));
  return (messages[index]?.tool_calls ?? []).some(({ id }) => id && !answered.has(id));
}
