/*
 * Plays a service with a smaller context than the model's name tells, and checks that
 * askWithinContext shortens the prompt after its refusal, keeps the size found there for the next
 * request and drops it ten minutes later.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { ModelMessage } from '#common/chat';
import { LLMHttpError } from '#main/models/llmErrors';
import { askWithinContext } from './contextSize';
import { fitToBudget } from './shortening';

test('a small context is used in the tokens of its service, and not taken for small for ever', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const messages = Array.from({ length: 21 }, (_, index): ModelMessage => {
    return { role: index % 2 ? 'assistant' : 'user', content: '长'.repeat(1000) };
  });
  let context = 8000;
  const ask = vi.fn(async (sent: ModelMessage[]) => {
    const tokens = 600 * sent.length; // we take them for 1,500 each
    if (tokens <= context) return sent.length;
    const message = `request (${tokens} tokens) exceeds the available context size (${context} tokens)`;
    throw new LLMHttpError(400, message);
  });
  const askAll = () =>
    askWithinContext(
      { providerId: 'p', modelId: 'm' },
      { within: (budget) => fitToBudget(messages, budget), forget: () => false },
      ask,
    );
  // The refusal of 12,600 tokens for 8,000 leaves a budget of about 15,040. Messages go in pairs,
  // so 9 of 1,504 each remain. The second request begins with those 9, hence three calls, not
  // four.
  expect([await askAll(), await askAll(), ask.mock.calls.length]).toEqual([9, 9, 3]);
  context = 16_000; // it was started anew
  vi.advanceTimersByTime(10 * 60_000);
  expect(await askAll()).toBe(21);
});
