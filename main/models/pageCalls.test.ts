import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { LlmCallOptions } from '#common/chat';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { startTestModel, type TestModel } from '#main/testing/modelService';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { callLLMFromPage, cancelLLMFromPage } from './pageCalls';

useTemporaryUserData();
let model: TestModel;
beforeAll(async () => {
  model = await startTestModel();
  vi.stubEnv('TRELLISK_CLOUD', model.url);
  setCloudToken('token');
});
afterAll(() => model.stop());

const window = createTestWindow();
const ask = (options?: LlmCallOptions) =>
  callLLMFromPage(window, 'cloud:default', 'm', [{ role: 'user', content: '?' }], options);
const silent = () => {};

test('a question streams to its window unless the page wants the whole answer alone', async () => {
  model.replies = [{ content: '好' }, { content: '好' }];
  expect(await ask()).toBe('好');
  expect(window.pushed.map(({ payload }) => payload)).toEqual([{ type: 'content', content: '好' }, { type: 'done' }]);
  window.pushed = [];
  expect(await ask({ notifyStream: false })).toBe('好');
  expect(window.pushed).toEqual([]);
});

test('a newer call with the same id, a cancel and the time limit each end a call', async () => {
  model.replies = [silent, silent, silent];
  const outcomes = [ask({ requestId: 'a' }), ask({ requestId: 'a' }), ask({ timeoutMs: 50 })].map((call) =>
    call.catch((error: Error) => error.message),
  );
  expect(await outcomes[0]).toBe('Aborted');
  cancelLLMFromPage('a');
  expect(await Promise.all(outcomes)).toEqual(['Aborted', 'Aborted', 'Aborted']);
  model.replies = Array(4).fill({ content: '好' }); // requests of the ended calls may still arrive
  expect(await ask({ requestId: 'a' })).toBe('好');
});
