/*
 * Runs a text node into an AI node whose model call fails, and checks what the user is told.
 */
import { expect, test, vi } from 'vitest';
import { toasts } from '#shell/controls/overlays/toast';
import { startTestBackEnd } from '../testing';
import { runOrStop } from './runCommand';

test('a run tells its result, but not for a project that was deleted meanwhile', async () => {
  const invoke = vi.fn().mockRejectedValue(new Error('余额不足'));
  const backEnd = startTestBackEnd({ llm: { invoke } });
  const open = backEnd.open(
    backEnd.add({ nodes: { text: ['textInput', { text: '猫' }], a: ['aiText'] }, edges: [['text', 'a', 'input']] }),
  );
  await runOrStop(open);
  expect(toasts.splice(0)).toMatchObject([{ text: '1 个完成，1 个失败，0 个阻塞' }]);
  // Empties the project in the middle of the run. The second call counted below proves that the
  // run got as far as the model.
  invoke.mockImplementation(() => {
    open.empty();
    return Promise.reject(new Error('余额不足'));
  });
  await runOrStop(open);
  expect([toasts, invoke.mock.calls.length]).toEqual([[], 2]);
});
