/*
 * Runs `followUnfinishedTasks` on fake timers between a simulated cloud, which answers from
 * `statuses`, and a simulated back end, which lists `unfinished`. Each step changes one of these
 * or the login, lets time pass and compares the ids that were asked for. The steps build on each
 * other, since the module remembers which login a task was unknown to.
 */
import { createPinia, setActivePinia } from 'pinia';
import { expect, test, vi } from 'vitest';
import type { VideoTaskSyncInput } from '#common/records/videoGeneration';
import { startCloudLogin } from '#shell/cloud/token';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { json, openTestPage } from '#shell/testing';
import { followUnfinishedTasks, polledTasks } from './unfinished';

test('unfinished tasks are refreshed every 10 s, and one that the cloud does not know rests until the next sign-in', async () => {
  vi.useFakeTimers();
  const statuses: Record<string, string> = { slow: 'running' };
  let leavesAt = '';
  const page = openTestPage(({ path }) => {
    // The id is the second last segment of the path. Signing out here happens while the request
    // for that task is still under way.
    const id = path.split('/').at(-2) ?? '';
    if (id === leavesAt) account.logout();
    return statuses[id] ? json(200, { task: { id, status: statuses[id] } }) : json(404, { error: '视频任务不存在' });
  });
  const unfinished = new Set(['slow', 'foreign']);
  const videoGen = {
    async invoke(operation: string, input: VideoTaskSyncInput) {
      if (operation === 'getUnfinishedIds') return [...unfinished];
      if (input.task.status === 'completed') unfinished.delete(String(input.task.id));
    },
  };
  vi.stubGlobal('api', { ...api, videoGen });
  setActivePinia(createPinia());
  const account = useCloudAuthStore();
  const signIn = () => {
    startCloudLogin('token');
    account.syncTokenState();
  };
  async function refreshedIn(ms: number) {
    // Emptied first, so each expectation sees only the requests of its own span.
    page.asked.length = 0;
    await vi.advanceTimersByTimeAsync(ms);
    return page.asked.map(({ path }) => path.split('/').at(-2));
  }

  followUnfinishedTasks();
  expect(await refreshedIn(20_000)).toEqual([]);
  signIn();
  expect(await refreshedIn(0)).toEqual(['slow', 'foreign']);
  statuses.slow = 'completed';
  expect(await refreshedIn(10_000)).toEqual(['slow']);
  // `slow` is completed and `foreign` got a 404 under this login, so nothing is left to ask.
  expect(await refreshedIn(60_000)).toEqual([]);

  statuses.made = 'running';
  unfinished.add('made');
  polledTasks.add('made');
  expect(await refreshedIn(10_000)).toEqual([]);
  polledTasks.clear();
  expect(await refreshedIn(10_000)).toEqual(['made']);

  account.logout();
  expect(await refreshedIn(20_000)).toEqual([]);
  signIn();
  // A new login makes the earlier 404 void, so `foreign` is asked about once more.
  expect(await refreshedIn(0)).toEqual(['foreign', 'made']);

  account.logout();
  await refreshedIn(0);
  leavesAt = 'foreign';
  signIn();
  // The login ended during the first request, so the round skips `made`.
  expect(await refreshedIn(0)).toEqual(['foreign']);
});
