/*
 * Runs the optimizer against a model whose answers the test releases by hand, so that the prompt
 * can change between question and answer.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import { ref } from 'vue';
import { ANSWER_UNUSED } from '#shell/models/instructModel';
import { json, openTestPage } from '#shell/testing';
import type { ModelChoices } from '../stores/modelChoices';
import { usePromptOptimizer } from './promptOptimizer';

test('a rewriting takes the place of the prompt, unless the user has typed on meanwhile', async () => {
  let answer = (_reply: string) => {};
  // `answer` settles the latest call. The test uses it without waiting, so `optimize` must reach
  // `invoke` before its first pause, or the test would hang.
  const invoke = () => new Promise<string>((resolve) => (answer = resolve));
  openTestPage(() => json(500, {}));
  vi.stubGlobal('api', { ...api, llm: { invoke } });
  setActivePinia(createPinia());
  const prompt = ref('猫');
  const optimizer = usePromptOptimizer({ optimizeProviderId: 'own', optimizeModelId: 'chat' } as ModelChoices, prompt);

  const first = optimizer.optimize('cn');
  answer('窗台上的橘猫');
  await first;
  expect([prompt.value, optimizer.error]).toEqual(['窗台上的橘猫', '']);

  const second = optimizer.optimize('en');
  // The prompt now differs from the one sent, so the English reply must be dropped.
  prompt.value += '，窗外下着雨';
  answer('a ginger cat');
  await second;
  expect([prompt.value, optimizer.error]).toEqual(['窗台上的橘猫，窗外下着雨', ANSWER_UNUSED]);
});
