/*
 * Pins the budgets that model names lead to, and the estimates that prompts are measured with.
 */
import { expect, test } from 'vitest';
import { estimateMessagesTokens, estimateTokens, getModelPromptBudget } from './promptBudget';

// Each budget is three quarters of the context. The names that nearly match guard the order of the
// patterns: llama-3.3 misses the one for 3.1 and 3.2 and gets 6,000.
test.each([
  ['claude-3-5-sonnet', 150_000],
  ['gpt-4o-mini#@标准线路', 96_000],
  ['gpt-4-0613', 6_000],
  ['gpt-4.1', 750_000],
  ['o3-mini', 150_000],
  ['gpt-3.5-turbo', 12_000],
  ['gemini-2.5-flash', 750_000],
  ['Qwen-Plus', 96_000],
  ['qwen-long', 750_000],
  ['qwen-vl', 24_000],
  ['glm-4.5', 96_000],
  ['llama-3.3-70b', 6_000],
  ['llama3.1', 96_000],
  ['deepseek-v3.1', 48_000],
  ['deepseek-v2', 24_000],
  ['unheard-of', 24_000],
])('a prompt to %s may use %d tokens', (modelId, budget) => {
  expect(getModelPromptBudget(modelId)).toBe(budget);
});

test('tokens are estimated by script; a picture has its fixed share', () => {
  expect(['', 'abc', '你好', '你好abcd'].map(estimateTokens)).toEqual([0, 1, 3, 4]);
  const picture = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AAAA' } };
  // 4 for the message, 3 for the two characters and 300 for the picture.
  expect(estimateMessagesTokens([{ role: 'user', content: [{ type: 'text', text: '你好' }, picture] }])).toBe(307);
});
