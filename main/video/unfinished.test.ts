/*
 * Runs the five-minute round against a local server that stands in for the cloud and notes each
 * refresh request with its login. The single test carries one state through five rounds: window
 * open, window closed, a task finished, no login, a new login. Each step relies on what the
 * earlier ones left in the store and in the follower's memory of unknown tasks.
 */
import { afterAll, expect, test, vi } from 'vitest';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { registerWindow } from '#main/core/windows';
import { sendJson, startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { mergeTask } from './mergeTask';
import { videoGenOperations as videos } from './operations';
import { parseRow, writeGeneration } from './records';
import { finishedTask, hoursAgo } from './testing';
import { followUnfinishedVideos } from './unfinished';

useTemporaryUserData();
const window = createTestWindow();
registerWindow(window);

let asked: string[] = [];
const states: Record<string, string> = { slow: 'running', failed: 'completed' };
const server = await startServer(({ url = '', headers }, response) => {
  // "/client/videos/tasks/slow/refresh" gives "slow". A download address such as "/slow" gives an
  // empty text, but is answered before the id counts.
  const id = url.split('/').at(-2) ?? '';
  if (!url.endsWith('/refresh')) return void response.end('video');
  asked.push(`${headers.authorization?.split(' ')[1]}: ${id}`);
  // "foreign" has no state here, so it gets the 404 that makes later rounds of the same login skip
  // it.
  if (!states[id]) return sendJson(response, 404, { error: '视频任务不存在' });
  sendJson(response, 200, { task: { ...finishedTask(id, `${server.url}/${id}`), status: states[id] } });
});
vi.stubEnv('TRELLISK_CLOUD', server.url);
afterAll(server.stop);

async function askedAfterFiveMinutes(count: number) {
  asked = [];
  vi.advanceTimersByTime(300_000);
  await expect.poll(() => asked).toHaveLength(count);
  // Sorted, so that the expectations do not depend on the order in which the store lists the
  // tasks.
  return asked.sort();
}

test('without a window the cloud is asked every five minutes, and a finished video is saved', async () => {
  // Must come before the interval is set up. Requests and polling keep their real timers.
  vi.useFakeTimers({ toFake: ['setInterval'] });
  followUnfinishedVideos();
  // In this order the last question is one whose answer changes nothing for the next round.
  for (const id of ['foreign', 'slow']) videos.syncTask({ task: { id, status: 'running' } });
  const unsaved = mergeTask(parseRow({}), { task: finishedTask('failed', `${server.url}/failed`) }, hoursAgo(0));
  writeGeneration({ ...unsaved, download_status: 'failed' });

  setCloudToken('first');
  expect(await askedAfterFiveMinutes(1)).toEqual(['first: failed']); // the page asks about the others
  window.close();
  expect(await askedAfterFiveMinutes(3)).toEqual(['first: failed', 'first: foreign', 'first: slow']);
  states.slow = 'completed';
  expect(await askedAfterFiveMinutes(2)).toEqual(['first: failed', 'first: slow']);
  await expect.poll(() => videos.get('slow')?.download_status).toBe('downloaded');

  setCloudToken(null);
  vi.advanceTimersByTime(300_000);
  setCloudToken('second');
  // The new login has another signal, so "foreign" is asked about again, while "slow" is saved and
  // has dropped out.
  expect(await askedAfterFiveMinutes(2)).toEqual(['second: failed', 'second: foreign']);
});
