/*
 * Follows video orders from submission to their end, with a fake cloud and the real poller on fake
 * timers. `setUp` builds a project with one video node and the pictures joined to it; a test then
 * sets `cloud.says` and moves the clock with `tick`, so that the poller meets the new answer. A
 * node that is run alone returns once its task is submitted, while a workflow run waits for the
 * task's end.
 */
import { promiseTimeout } from '@vueuse/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CloudVideoTask, VideoCatalogModel } from '#common/cloud/video';
import type { NodeData } from '#common/records/canvas';
import { CloudRefusal } from '#shell/cloud/request';
import { cancelWorkflow } from '#shell/stores/workflowRun';
import { getHeldProject } from '../../project/openProject';
import { fakeServices, openTestProject } from '../../testing';
import { executeSingleNode, resumeOrders, runWorkflow } from '../runs';
import { createVideoPoller } from '../video/poller';
import type { VideoServices } from '../video/videoServices';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * With room for two references, the third picture, c, is left out of the request.
 */
const MODEL = {
  model_id: 'film',
  max_reference_images: 2,
  skus: [{ sku_key: 'any', mode: '', duration_seconds: 5, resolution: '', aspect_ratio: '' }],
} as VideoCatalogModel;
/**
 * The end frame stands before the start frame, so the order expected in the request cannot come
 * from the order of the edges.
 */
const PICTURES = {
  a: 'image-input',
  b: 'image-input',
  c: 'image-input',
  end: 'last-frame-input',
  start: 'first-frame-input',
};

/**
 * The default is long enough for the poller to ask again.
 */
const tick = (ms = 6000) => vi.advanceTimersByTimeAsync(ms);

/** `cloud.says` is the answer to each refresh. */
function setUp(data: NodeData = {}, pictures: Record<string, string> = PICTURES) {
  // The picture's content is its node's id, and the fake upload answers the content as the URL. An
  // asset with the URL `a` therefore came from node a.
  const asNode = (id: string): [string, NodeData] => ['refImage', { image_data: `data:image/png;base64,${btoa(id)}` }];
  const project = openTestProject({
    nodes: {
      video: ['aiVideo', { model_id: 'film', duration_seconds: 5, prompt: ' 海浪 ', ...data }],
      ...Object.fromEntries(Object.keys(pictures).map((id) => [id, asNode(id)])),
    },
    edges: Object.entries(pictures).map(([id, handle]) => [id, 'video', handle]),
  });
  const cloud = {
    says: { status: 'running', progress: 40 } as Partial<CloudVideoTask> | Error,
    signIn: Promise.resolve(),
  };
  const refresh = vi.fn(async (id: string) => {
    if (cloud.says instanceof Error) throw cloud.says;
    return { task: { id, ...cloud.says } as CloudVideoTask };
  });
  const video = {
    loadCatalog: async () => [MODEL],
    uploadReference: async (file: File) => ({ asset: { url: await file.text() } }),
    submitTask: vi.fn(async (_request: object, _card: object) => ({ task: { id: 'task' } })),
    // By default the order has already settled, with the task id that is stored on the node.
    awaitOrder: async () => project.stored('video')?.cloud_task_id ?? '',
    syncTask: vi.fn(async () => null),
    poller: createVideoPoller({ refresh, wait: promiseTimeout, untilSignedIn: () => cloud.signIn }),
  };
  const refreshBalances = vi.fn();
  const clock = { now: Date.now, wait: promiseTimeout };
  const services = fakeServices({ video: video as unknown as VideoServices, clock, refreshBalances });
  const { open } = project;
  return {
    ...{ open, cloud, refresh, video, services, refreshBalances },
    operations: project.operations,
    stored: () => project.stored('video'),
    runAlone: () => executeSingleNode(open, 'video', services),
    /** Answers once the run waits for the task. */
    async startRun() {
      const result = runWorkflow(open, services);
      await expect.poll(() => video.syncTask).toHaveBeenCalled();
      // Wrapped in an object, because an async function that returned the bare promise would
      // itself wait for the whole run.
      return { result };
    },
  };
}

test.each([
  {
    mode: 'image_to_video',
    assets: [
      { url: 'a', role: 'reference', index: 1 },
      { url: 'b', index: 2 },
    ],
  },
  {
    mode: 'first_last_frame',
    assets: [
      { url: 'start', role: 'first_frame' },
      { url: 'end', role: 'last_frame', index: 2 },
    ],
  },
])('$mode sends only its own pictures', async ({ mode, assets }) => {
  const { runAlone, video } = setUp({ mode });
  await runAlone();
  expect(video.submitTask.mock.calls[0]?.[0]).toMatchObject({
    sku_key: 'any',
    prompt: '海浪',
    mode,
    reference_assets: assets,
  });
});

test.each([
  { data: { model_id: 'gone' }, error: '请先在节点中选择视频模型' },
  { data: { duration_seconds: 0 }, error: '当前规格暂无可用计费档' },
  { data: { prompt: ' ' }, error: 'AI 视频节点需要提示词' },
  { data: { mode: 'first_last_frame' }, error: '首尾帧模式需要分别连接' },
])('nothing is submitted when "$error"', async ({ data, error }) => {
  // Only a start frame is joined, so the two-frame case lacks its end. The catalogue has no model
  // `gone`, and its one SKU lasts 5 seconds, which 0 does not match.
  const { runAlone, video, stored } = setUp(data, { start: 'first-frame-input' });
  await runAlone();
  expect([stored()?.error, video.submitTask.mock.calls]).toEqual([expect.stringContaining(error), []]);
});

test('a task is submitted once, holds its project, bears failures, and is followed to its end', async () => {
  const { open, runAlone, video, stored, cloud, refreshBalances } = setUp();
  await runAlone();
  // The first task is still unfinished here, so this second run must not order another.
  await runAlone();
  expect(video.submitTask).toHaveBeenCalledOnce();
  expect([stored()?.progress, getHeldProject(open.project.id)]).toEqual([1, open]);

  // One failed report to the library and then a 503 from the cloud: neither may end the task or
  // lose its progress.
  video.syncTask.mockRejectedValueOnce(new Error('磁盘已满'));
  await tick();
  cloud.says = new CloudRefusal('稍后再试', 503);
  await tick();
  expect(stored()).toMatchObject({ status: 'running', progress: 40 });

  const result = { video_url: 'https://video', cover_url: '/home/me/private.png' } as CloudVideoTask['result'];
  cloud.says = { status: 'completed', result };
  await tick(60_000);
  // The cover was a path on the local disk, not a web address, and is not taken over.
  expect(stored()).toMatchObject({ status: 'done', video_url: 'https://video', cover_url: '' });
  expect(video.syncTask).toHaveBeenLastCalledWith(expect.objectContaining({ canvasNodeId: 'video' }));
  // At the end the balances have been refreshed once, no timer is left, and the project is no
  // longer held.
  expect([refreshBalances.mock.calls.length, vi.getTimerCount(), getHeldProject(open.project.id)]).toEqual([
    1,
    0,
    undefined,
  ]);
});

test('a refused submission leaves the earlier video on its node', async () => {
  const earlier = { cloud_task_id: 'old', result_path: 'old.mp4' };
  const { runAlone, video, stored } = setUp({ ...earlier, status: 'done' });
  video.submitTask.mockRejectedValueOnce(new CloudRefusal('余额不足', 402));
  await runAlone();
  // The old task and file give way only when a new submission succeeds, as the next run shows.
  expect(stored()).toMatchObject({ ...earlier, error: '余额不足' });
  await runAlone();
  expect(stored()).toMatchObject({ cloud_task_id: 'task', result_path: '' });
});

test('a paid task reaches the library when its node cannot be written', async () => {
  const { runAlone, video, operations } = setUp();
  video.submitTask.mockImplementationOnce(async () => {
    // Broken only from inside the submission, so the writes before it succeed and the one that
    // follows the paid order fails.
    operations.updateNode = () => Promise.reject(new Error('写入失败'));
    return { task: { id: 'task' } };
  });
  await expect(runAlone()).rejects.toThrow('写入失败');
  expect(video.syncTask).toHaveBeenCalledOnce();
});

test('a finished video is reported until the library has heard of it, and the run does not wait for that', async () => {
  const { startRun, cloud, video } = setUp({}, {});
  const { result } = await startRun();
  cloud.says = { status: 'completed' };
  // Counts from here on: the first report fails and the second succeeds, which makes the two calls
  // expected below. The run has ended well before the second.
  video.syncTask.mockClear().mockRejectedValueOnce(new Error('磁盘已满'));
  await tick();
  expect((await result).ok).toBe(true);
  await tick(60_000);
  expect(video.syncTask).toHaveBeenCalledTimes(2);
});

test('a task that a run gave up waiting for is taken up after a restart, and not submitted again', async () => {
  const { open, services, cloud, runAlone, video, stored } = setUp({
    status: 'error',
    error: '视频生成超时',
    cloud_task_id: 'old',
  });
  // Takes the old task up again although its node shows an error. The run that follows finds it
  // being worked on.
  resumeOrders(open, services);
  await runAlone();
  cloud.says = { status: 'completed' };
  await tick();
  expect([stored()?.status, video.submitTask.mock.calls]).toEqual(['done', []]);
});

test('a poll does not bring back a video that was deleted while it was under way', async () => {
  const { open, runAlone, video, stored } = setUp();
  await runAlone();
  // The node is reset while the poller is inside this call, so whatever the poller writes next
  // would revive the video.
  video.syncTask.mockImplementationOnce(async () => {
    void open.patchNodeData('video', { status: 'idle', cloud_task_id: '' });
    return null;
  });
  await tick(12_000);
  expect([stored()?.status, vi.getTimerCount()]).toEqual(['idle', 0]);
});

test.each([
  { why: 'fails', says: { status: 'failed' as const, error_message: '内容违规' }, error: '内容违规' },
  { why: 'is unknown', says: new CloudRefusal('视频任务不存在', 404), error: '视频任务不存在' },
])('a run waits for its task, and fails when that $why', async ({ says, error }) => {
  // The first tick still finds the task running, so the run is really waiting when the bad answer
  // comes. Unlike the 503 above, a 404 is final.
  const { startRun, cloud, stored } = setUp({}, {});
  const { result } = await startRun();
  await tick();
  cloud.says = says;
  await tick();
  expect([(await result).ok, stored()]).toMatchObject([false, { status: 'error', error }]);
});

// A stop leaves the node running, since its task goes on in the cloud. The time limit writes an
// error, which the finished video later clears.
test.each([
  { why: 'a stop', leave: async () => cancelWorkflow(), left: { status: 'running' } },
  { why: 'half an hour', leave: () => tick(30 * 60_000 + 1000), left: { status: 'error', error: '视频生成超时' } },
])('after $why the run ends, and the video still arrives', async ({ leave, left }) => {
  const { startRun, cloud, stored } = setUp({}, {});
  // Failing requests do not end the wait, so it is the stop or the time limit that ends the run.
  cloud.says = new Error('网络请求失败');
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { result } = await startRun();
  await leave();
  await result;
  expect(stored()).toMatchObject(left);
  cloud.says = { status: 'completed' };
  await tick();
  expect(stored()).toMatchObject({ status: 'done', error: '' });
});

test('an opened project asks for its unfinished task once somebody is signed in; an unknown one ends idle', async () => {
  const { open, services, cloud, refresh, stored } = setUp({ status: 'running', cloud_task_id: 'old' });
  let signIn = () => {};
  cloud.signIn = new Promise((resolve) => {
    signIn = resolve;
  });
  cloud.says = new CloudRefusal('视频任务不存在', 404);
  resumeOrders(open, services);
  await tick(60_000);
  // Before the login nothing is asked and no timer runs: the poller waits for the promise instead
  // of trying again and again.
  expect([refresh.mock.calls, vi.getTimerCount()]).toEqual([[], 0]);
  signIn();
  // Moves no time; it only lets the pending promises settle.
  await tick(0);
  expect([refresh.mock.calls, stored()?.status, open.isWorkingOn('video')]).toEqual([[['old']], 'idle', false]);
});

test('a page that is opened while a video is being ordered follows the new one, and never the one before', async () => {
  const { open, services, cloud, video, refresh, stored } = setUp({ status: 'running', cloud_task_id: 'old' });
  // The order settles after 9 seconds. At 6 seconds nothing may have been asked, not even about
  // `old`, and at 12 only `new` has been.
  video.awaitOrder = () => promiseTimeout(9000).then(() => 'new');
  resumeOrders(open, services);
  cloud.says = { status: 'completed' };
  await tick();
  expect(refresh).not.toHaveBeenCalled();
  await tick();
  expect([refresh.mock.calls, stored()]).toMatchObject([[['new']], { status: 'done', cloud_task_id: 'new' }]);
});
