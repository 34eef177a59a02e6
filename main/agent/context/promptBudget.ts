// How many tokens a prompt may have, and how many it has, as far as we can tell.
import type { ModelMessage } from '#common/chat';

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
