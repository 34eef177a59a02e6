/*
 * Runs callLLMFromPage and cancelLLMFromPage against a local model service and checks the returned
 * text, what the window is sent and the errors. The tests share one service and one window, so
 * each sets the replies it needs before it asks.
 */
import type { ServerResponse } from 'node:http';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import type { LlmCallOptions } from '#common/chat';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { startTestModel, type TestModel } from '#main/testing/modelService';
import { holdTimers } from '#main/testing/timers';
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
  // The two entries of the first call would otherwise still be there and fail the last check.
  window.pushed = [];
  expect(await ask({ notifyStream: false })).toBe('好');
  expect(window.pushed).toEqual([]);
});

test('an answer comes without thoughts, wherever they stand', async () => {
  // The second text has no opening tag and the third never closes, so nothing is left of the
  // third. They are asked one at a time to keep answers in the order of the replies.
  const contents = ['<think>用户让我</think>\n\n好', '用户让我</think>好', '<think>用户让我', '好 <think>想</think>的'];
  model.replies = contents.map((content) => ({ content }));
  const answers: string[] = [];
  for (const _ of contents) answers.push(await ask());
  expect(answers).toEqual(['好', '好', '', '好 的']);
});

test('a service that says nothing is given up for good', async () => {
  holdTimers();
  model.requests = [];
  // Sends nothing and moves the held clock on by 200 ms, the silence limit given below, so the
  // test need not really wait.
  model.replies = [() => void vi.advanceTimersByTime(200)];
  const asked = callLLMFromPage(window, 'cloud:default', 'm', [{ role: 'user', content: '?' }], null, 200);
  await expect(asked).rejects.toThrow('请求超时，请检查网络后重试');
  expect(model.requests).toHaveLength(1);
});

test('a question about a picture fails where the model sees none', async () => {
  const refuse = (response: ServerResponse) => response.writeHead(400).end('Model do not support image input');
  model.replies = [refuse];
  const picture = { type: 'image_url' as const, image_url: { url: 'data:image/png;base64,AAAA' } };
  const asked = callLLMFromPage(window, 'cloud:default', 'blind', [{ role: 'user', content: [picture] }]);
  await expect(asked).rejects.toThrow('当前模型不支持图片，请换一个视觉模型');
});

test('a newer call with the same id, a cancel and the time limit each end a call', async () => {
  model.replies = [silent, silent, silent];
  // Each call runs up to its first await at once, so the second takes over the id 'a' and aborts
  // the first before anything is awaited. The third has no id and ends by its own 50 ms timer.
  // Catching here turns each rejection into its message.
  const outcomes = [ask({ requestId: 'a' }), ask({ requestId: 'a' }), ask({ timeoutMs: 50 })].map((call) =>
    call.catch((error: Error) => error.message),
  );
  expect(await outcomes[0]).toBe('Aborted');
  // The first call has cleaned up by now but left the entry alone, because the handle under 'a'
  // belongs to the second. Had it deleted the entry, this cancel would find nothing to abort.
  cancelLLMFromPage('a');
  expect(await Promise.all(outcomes)).toEqual(['Aborted', 'Aborted', 'Aborted']);
  model.replies = Array(4).fill({ content: '好' }); // requests of the ended calls may still arrive
  expect(await ask({ requestId: 'a' })).toBe('好');
});
