import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { nextTick } from 'vue';
import type { ModelMessage } from '#common/chat';
import { clearCloudAuth } from '#shell/cloud/token';
import { ANSWER_UNUSED } from '#shell/models/instructModel';
import { getSystemPrompt } from '#shell/pictures/imageToPrompt';
import { json, openTestPage } from '#shell/testing';
import { useImage2PromptStore } from './image2prompt';

/** The calls to the model, by the picture that they are about */
let calls: { image: string; resolve(text: string): void; reject(error: Error): void }[];
let store: ReturnType<typeof useImage2PromptStore>;

beforeEach(() => {
  calls = [];
  const invoke = (_call: string, _provider: string, _model: string, messages: ModelMessage[]) =>
    new Promise((resolve, reject) => {
      calls.push({ image: /"url":"(\w)"/.exec(JSON.stringify(messages))?.[1] ?? '', resolve, reject });
    });
  openTestPage(() => json(500, {}));
  vi.stubGlobal('api', { ...api, llm: { invoke }, settings: { invoke: async () => '' } });
  setActivePinia(createPinia());
  store = useImage2PromptStore();
  Object.assign(store.vision, { providerId: 'own', modelId: 'vision' });
  store.tasks = [...'abcde'].map((id) => ({ id, image: id, name: id, status: 'pending', result: '', error: '' }));
});

const asked = () => calls.map(({ image }) => image).join('');

test('a batch that outlives its page pays for no picture twice, and a failure costs only its own task', async () => {
  const first = store.runAll();
  expect(asked()).toBe('ab');
  const second = store.runAll();
  store.removeTask('e');
  calls[2]?.resolve(' 丙 ');
  await expect.poll(() => store.tasks[2]?.result).toBe('丙');
  store.changeTask('c', { result: '改过的' });
  store.removeTask('a');
  calls[0]?.resolve('甲');
  calls[1]?.reject(new Error('限流'));
  calls[3]?.resolve('丁');
  await Promise.all([first, second]);
  expect(asked()).toBe('abcd');
  expect(store.tasks.map(({ result, error }) => result || error)).toEqual(['限流', '改过的', '丁']);

  void store.runAll();
  expect(asked()).toBe('abcdb');
});

test('a new answer replaces the old one, but not what was typed while the model worked', async () => {
  store.changeTask('a', { status: 'done', result: '甲' });
  for (const typed of ['', '改过的']) {
    const [task] = store.tasks;
    const run = task && store.runOne(task);
    if (typed) store.changeTask('a', { result: typed });
    calls.at(-1)?.resolve('乙');
    await run;
    expect(store.tasks[0]).toMatchObject({ status: 'done', result: typed || '乙', error: typed && ANSWER_UNUSED });
  }
});

test('a batch ends with its login, and the pictures that it has not begun wait', async () => {
  const batch = store.runAll();
  clearCloudAuth();
  for (const call of calls) call.resolve('好');
  await expect.poll(() => store.tasks[1]?.status).toBe('done');
  expect(asked()).toBe('ab');
  await batch;
  expect(store.tasks.map(({ status }) => status)).toEqual(['done', 'done', 'pending', 'pending', 'pending']);
});

test('the instruction follows style and language until the user has edited it', async () => {
  store.stylePreset = 'sd_tag';
  await nextTick();
  expect([store.outputLang, store.systemPrompt]).toEqual(['en', getSystemPrompt('sd_tag', 'en')]);
  store.systemPrompt = '我自己的';
  store.stylePreset = 'general';
  await nextTick();
  expect([store.outputLang, store.systemPrompt]).toEqual(['en', '我自己的']);
});
