/*
 * Tests the matting queue, its run and the store together against a stubbed `api` and under fake
 * timers. Each `segment` call is parked in `calls` until `finishPicture` settles it, so a test can
 * look at the state while a picture is under way. Pictures go from `queue.pendingFiles` through
 * `runQueue` to `calls`, and their outcomes are read from `store.tasks`. A new Pinia before each
 * test keeps store state from carrying over.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { MattingCloudQuota } from '#common/cloud/gateway';
import type { MattingProviderSummary, MattingSegmentInput } from '#common/records/matting';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { json, openTestPage } from '#shell/testing';
import { useMattingStore } from '../mattingStore';
import { type Queue, useQueue } from './queue';
import { useMattingRun } from './run';

let calls: { input: MattingSegmentInput; resolve(result: object): void; reject(error: Error): void }[];
let queue: Queue;
let run: ReturnType<typeof useMattingRun>;
let store: ReturnType<typeof useMattingStore>;
const refreshBalances = vi.fn(async () => {});

beforeEach(() => {
  vi.useFakeTimers();
  calls = [];
  // Operations other than `segment` fail, so a quota comes from `setQuota` alone.
  const invoke = (operation: string, input: MattingSegmentInput) =>
    operation === 'segment'
      ? new Promise((resolve, reject) => calls.push({ input, resolve, reject }))
      : Promise.reject(new Error('offline'));
  openTestPage(() => json(500, {}));
  // Must precede `useMattingStore`, which subscribes to `onProgress` as soon as it is created.
  vi.stubGlobal('api', { ...api, matting: { invoke, onProgress: () => {} } });
  setActivePinia(createPinia());
  // `mockClear` forgets the calls of the test before and returns the mock itself, which then
  // stands in for the store's action.
  useCloudAuthStore().refreshBalancesThrottled = refreshBalances.mockClear();
  store = useMattingStore();
  run = useMattingRun();
  queue = useQueue();
});
afterEach(() => vi.useRealTimers());

const pending = () => queue.pendingFiles.map(({ name }) => name);
const setQuota = (quota: Partial<MattingCloudQuota>) => store.$patch({ cloudQuota: quota as MattingCloudQuota });

/**
 * Settles the latest call, which is the one under way as pictures run singly. An `Error` rejects
 * it; anything else becomes its result, with the number of calls so far in the task id.
 */
async function finishPicture(result: object = { status: 'completed' }) {
  const call = calls.at(-1);
  if (result instanceof Error) call?.reject(result);
  else call?.resolve({ taskId: `task ${calls.length}`, ...result });
  // Advances no time but lets the promise callbacks run, so that the next picture's call is there
  // on return.
  await vi.advanceTimersByTimeAsync(0);
}

test('repeats, files without a path and pictures beyond 60 are left out, and a line says so for a while', () => {
  queue.addPending(['C:\\照片\\a.png', '/b.png', '/b.png']);
  expect([pending(), queue.overflowMessage]).toEqual([['a.png', 'b.png'], '已忽略 1 张重复图片。']);
  queue.addPending(['']);
  expect(queue.overflowMessage).toBe('无法获取文件路径（请确认在桌面端运行）');

  vi.advanceTimersByTime(3000);
  // Two pictures wait already, so 58 of the 68 new ones fit and 10 are left out. The repeated
  // '/b.png' goes unmentioned, as the overflow message comes first.
  queue.addPending(['/b.png', ...Array.from({ length: 68 }, (_, index) => `/${index}.png`)]);
  vi.advanceTimersByTime(3000);
  expect([pending().length, queue.overflowMessage]).toEqual([60, '单次最多 60 张，已忽略 10 张。']);
  // The line stays 4000 ms from the latest message: 3000 have passed since then, and this is the
  // rest.
  vi.advanceTimersByTime(1000);
  expect(queue.overflowMessage).toBe('');
});

test.each([
  [{ matting_enabled: false, allow_image_matting: false }, '抠图服务暂未启用，请稍后再试'],
  [{ allow_image_matting: false }, '当前账号未开通 AI 抠图'],
  [{ image_matting_quota_per_month: 100, used_this_month: 100 }, '本月配额已用完（100 / 100）'],
  [{ image_matting_quota_per_month: 0, used_this_month: 100 }, ''],
  [{}, ''],
])('with the quota %o the button says "%s"', (quota, reason) => {
  setQuota(quota);
  queue.addPending(['/a']);
  void queue.runQueue();
  // Where no reason is expected the text is not compared; the call that started is the proof.
  expect(reason ? queue.runDisabledReason : '').toBe(reason);
  expect(calls).toHaveLength(reason ? 0 : 1);
});

test('too little credit runs nothing and keeps the list; just enough is enough', () => {
  queue.addPending(['/a', '/b', '/c']);
  setQuota({ credit_per_call: 0.1, current_credit_balance: 0.29 });
  void queue.runQueue();
  expect(queue.lowBalance).toMatchObject({ visible: true, available: 0.29 });
  expect([calls.length, pending().length]).toEqual([0, 3]);
  // `$patch` merges into the quota, so the price stays 0.1. Three times 0.1 is 0.30000000000000004
  // in floating point, which must still count as covered by 0.3.
  setQuota({ current_credit_balance: 0.3 });
  void queue.runQueue();
  expect(calls).toHaveLength(1);
});

test('pictures run one at a time past any failure; a cancel drops the rest, and what was added meanwhile stays', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  queue.addPending(['/a', '/b', '/c', '/d', '/e']);
  void queue.runQueue();
  await finishPicture(new Error('localPath 不存在'));
  await finishPicture({ status: 'failed', error: '不是图片' });
  queue.addPending(['/new']);
  // During a run a retry does not start a call but puts the picture back on the list, behind
  // '/new'.
  void queue.retry('/a');
  run.cancel();
  // The third picture is under way: a cancel does not break it off, and '/d' and '/e' never get a
  // call.
  expect([run.progress, run.images.length, calls.length]).toEqual([3, 5, 3]);
  await finishPicture();

  expect([queue.isRunning, calls.length, pending()]).toEqual([false, 3, ['new', 'a']]);
  // Newest first. The rejected call brought no task id, so its entry keeps the placeholder that
  // was sent as `clientId`.
  expect(store.tasks).toMatchObject([
    { id: 'task 3', status: 'completed' },
    { id: 'task 2', status: 'failed', error: '不是图片' },
    { id: calls[0]?.input.clientId, status: 'failed', error: 'localPath 不存在' },
  ]);
  expect(refreshBalances).toHaveBeenCalled();
});

test('a page that is opened again finds the run that goes on, and can cancel it; what was only chosen is dropped', async () => {
  queue.addPending(['/a', '/b', '/c']);
  void queue.runQueue();
  queue.addPending(['/chosen']);
  await finishPicture();

  // A second queue stands for the reopened page. The stores are the same, so the run is found
  // again, while '/chosen' was known to the first queue alone.
  queue = useQueue();
  expect([queue.isRunning, run.progress, pending()]).toEqual([true, 2, ['a', 'b', 'c']]);
  queue.addPending(['/new']);
  run.cancel();
  await finishPicture();
  expect([queue.isRunning, calls.length, pending()]).toEqual([false, 2, ['new']]);
});

test('a run ends with its login, and the next account sees no price of the first', async () => {
  setQuota({ credit_per_call: 1, current_credit_balance: 5 });
  queue.addPending(['/a', '/b']);
  void queue.runQueue();
  // Logging out empties the quota at once, but the picture under way still finishes; '/b' is not
  // sent.
  useCloudAuthStore().logout();
  expect(queue.quota).toBeNull();
  await finishPicture();
  expect([queue.isRunning, calls.length]).toEqual([false, 1]);
});

test('an entry that was cleared during its run does not come back', async () => {
  queue.addPending(['/a']);
  void queue.runQueue();
  // The late result looks for its entry by the placeholder id, finds none and changes nothing.
  store.removeTask(store.tasks[0]?.id ?? '');
  await finishPicture();
  expect(store.tasks).toEqual([]);
});

test('an own account knows no price or quota, and is used only while the right lasts', async () => {
  const account = useCloudAuthStore();
  account.permissions = { ...account.permissions, allow_custom_matting_provider: true };
  // Neither is marked as default, so the first in the list is taken.
  store.providers = [{ id: 'oldest' }, { id: 'newer' }] as MattingProviderSummary[];
  setQuota({ matting_enabled: false, credit_per_call: 5, current_credit_balance: 0 });
  queue.addPending(['/a', '/b']);
  // The cloud's price of 5 does not count for an own account, nor does its disabled service stop
  // the run.
  expect(queue.estimate).toBe(0);
  void queue.runQueue();

  // The right is lost between two pictures. The destination is worked out for each one, so '/b'
  // goes to the cloud.
  account.permissions = { ...account.permissions, allow_custom_matting_provider: false };
  await finishPicture();
  expect(calls.map(({ input }) => [input.source, input.providerId])).toEqual([
    ['custom', 'oldest'],
    ['cloud', undefined],
  ]);
  // The finished picture went to the own account, and the one in the cloud is still waiting;
  // balances are refreshed after a cloud call has ended.
  expect(refreshBalances).not.toHaveBeenCalled();
});
