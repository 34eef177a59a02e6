/*
 * Sends video orders through the real operations to a local server that plays the cloud, and
 * checks the answer, the records and the canvas card that result. Each test sets `answer` to
 * decide how the server treats an order that has a valid login. The list of requested paths
 * matters as much as the result, since an order sent twice could create two tasks.
 */
import type { ServerResponse } from 'node:http';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { VideoTaskRequest } from '#common/cloud/video';
import { canvasOperations as canvas } from '#main/canvas/operations';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { sendJson, startServer } from '#main/testing/httpServer';
import { holdTimers } from '#main/testing/timers';
import { useTemporaryUserData } from '#main/testing/userData';
import { videoGenOperations as videos } from './operations';

useTemporaryUserData();
const ORDER = '/api/client/videos/tasks';
let asked: string[] = [];
let answer: (response: ServerResponse) => void;

const server = await startServer(({ url = '', headers }, response) => {
  asked.push(url);
  // Whatever is not an order is taken for the renewal of the login and gets the token that the
  // server accepts.
  if (url !== ORDER) sendJson(response, 200, { token: 'new' });
  else if (headers.authorization === 'Bearer old') sendJson(response, 401, { error: 'Token expired' });
  else answer(response);
});
vi.stubEnv('TRELLISK_CLOUD', server.url);
afterAll(server.stop);
beforeEach(() => {
  asked = [];
  setCloudToken('new');
});

const submit = () => videos.submitTask({ sku_key: 'sku', prompt: '海' } as VideoTaskRequest);

test('an order answers its task and records it, with an expired login too', async () => {
  setCloudToken('old');
  answer = (response) => sendJson(response, 200, { task: { id: 'a' } });
  expect(await submit()).toEqual({ task: { id: 'a' } });
  // The old login is refused, renewed, and the order sent again. This is safe to repeat because
  // the refusal created no task.
  expect(asked).toEqual([ORDER, '/api/auth/refresh', ORDER]);
  expect(videos.getUnfinishedIds()).toEqual(['a']);
  answer = (response) => sendJson(response, 200, { task: {} });
  expect(await submit()).toEqual({ task: {} }); // it is ordered, though nothing can be recorded
});

test('an order of a canvas card is noted there, though no page hears its answer', async () => {
  const { id: canvasProjectId } = canvas.createProject({});
  // The card still carries the result of an earlier order. The new one must replace its task id
  // and empty its result path, while the prompt stays.
  const earlier = { prompt: '海', cloud_task_id: 'old', result_path: 'old.mp4', status: 'running' } as const;
  const place = { type: 'aiVideo', position_x: 0, position_y: 0 };
  const { id: canvasNodeId } = canvas.createNode(canvasProjectId, { ...place, data: earlier });
  let reply = () => {};
  // Holds the answer back, so that awaitOrder is called while the order is still under way.
  answer = (response) => {
    reply = () => sendJson(response, 200, { task: { id: 'b' } });
  };
  const request = { sku_key: 'sku', prompt: '海' } as VideoTaskRequest;
  void videos.submitTask(request, { canvasProjectId, canvasNodeId });
  await expect.poll(() => asked).toEqual([ORDER]);
  const awaited = videos.awaitOrder(canvasNodeId);
  reply();
  expect(await awaited).toBe('b');
  const noted = { prompt: '海', cloud_task_id: 'b', result_path: '', status: 'running' };
  expect(canvas.getNode(canvasNodeId)?.data).toMatchObject(noted);
  expect(videos.get('b')).toMatchObject({ canvas_project_id: canvasProjectId, canvas_node_id: canvasNodeId });

  // With its card gone, the order still succeeds and is recorded, but without a node id.
  canvas.deleteNode(canvasNodeId);
  answer = (response) => sendJson(response, 200, { task: { id: 'c' } });
  await videos.submitTask(request, { canvasProjectId, canvasNodeId });
  expect(videos.get('c')).toMatchObject({ canvas_node_id: '' }); // the library alone has it
});

// An answer from the server gives a definite failure, with its own message or the HTTP status. If
// the connection breaks before a whole answer, the task may exist all the same, and the message
// says so.
test.each<{ why: string; reply: typeof answer; message: string }>([
  { why: 'a refusal', reply: (to) => sendJson(to, 402, { error: '积分余额不足' }), message: '积分余额不足' },
  { why: 'an error page', reply: (to) => void to.writeHead(502).end('<html>'), message: '服务器错误 (502)' },
  { why: 'no answer', reply: (to) => void to.destroy(), message: '任务可能已创建' },
  { why: 'half an answer', reply: (to) => void to.write('{"task"', () => to.destroy()), message: '任务可能已创建' },
])('an order that meets $why fails with "$message", and is not sent again', async ({ reply, message }) => {
  answer = (response) => sendJson(response, 200, { task: { id: 'a' } });
  await submit(); // the next one finds an open connection
  answer = reply;
  await expect(submit()).rejects.toThrow(message);
  // One request from the order that succeeded and one from the order that failed; a silent retry
  // would add a third.
  expect(asked).toEqual([ORDER, ORDER]);
});

test('an order that is never answered fails after a minute', async () => {
  holdTimers();
  // Instead of answering, the server moves the held clock on by a minute, so the time runs out
  // only after the order has arrived.
  answer = () => void vi.advanceTimersByTime(60_000);
  await expect(submit()).rejects.toThrow('提交超时，任务可能已创建，请先查看最近任务');
});
