/*
 * Drives the video operations against a real database in a temporary data directory, with a test
 * window that collects what is pushed. Reports go in through syncTask, while updateDownload sets
 * the states a transfer would leave behind. What get, list and the window then show is compared.
 * Database and window are shared by the tests and emptied before each one; files stay on the disk.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeEach, describe, expect, test, vi } from 'vitest';
import type { VideoReferenceAsset } from '#common/cloud/video';
import type { ReportedVideoTask, VideoListOptions } from '#common/records/videoGeneration';
import { getDatabase } from '#main/core/store/database';
import { registerWindow } from '#main/core/windows';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { videoGenOperations as videos } from './operations';
import { updateDownload } from './records';
import { finishedTask, hoursAgo } from './testing';

const dataDir = useTemporaryUserData();
const window = createTestWindow();
registerWindow(window);
// The clock stands still with the timers, so times can be compared to the millisecond.
vi.useFakeTimers(); // no queued save ever starts
afterAll(() => void vi.useRealTimers());

beforeEach(() => {
  getDatabase().exec('DELETE FROM video_generations');
  window.pushed.length = 0;
});

const sync = (task: ReportedVideoTask) => videos.syncTask({ task });
const idsOf = (options?: VideoListOptions) => videos.list(options).items.map(({ id }) => id);

/**
 * Leaves what a finished save leaves: a file and a record that points to it. With the record
 * alone, the next listing would find the file missing and change the state.
 */
function giveFile(id: string, path = join(dataDir, 'videos', `${id}.mp4`)) {
  mkdirSync(join(dataDir, 'videos'), { recursive: true });
  writeFileSync(path, 'video');
  updateDownload(id, { local_path: path, download_status: 'downloaded' });
  return path;
}

describe('a reported task', () => {
  test('replaces numbers by 0 but no text by an empty one, and answers what is stored and pushed', () => {
    const request_params = { mode: 'fast', duration: 5, resolution: '720p' };
    sync({ id: 'a', prompt: '海', progress: 40, estimated_credits: 10, error: '排队超时', request_params });
    const record = videos.syncTask({
      task: { cloud_task_id: 'a', status: 'running', prompt: '', progress: 0, error_message: '', request_params },
      requestParams: { resolution: '1080p', mode: '', duration_seconds: 0 },
    });
    expect(record).toMatchObject({ prompt: '海', progress: 0, estimated_credits: 10, error: '排队超时' });
    // The request's resolution wins over the task's 720p, but its empty mode and its 0 seconds
    // fall through to "fast" and 5. Unlike progress, a duration of 0 doesn't count.
    expect(record).toMatchObject({ mode: 'fast', duration_seconds: 5, resolution: '1080p', completed_at: '' });
    expect(videos.get('a')).toEqual(record);
    expect(window.pushed.at(-1)).toEqual({ event: 'videoGen:updated', payload: record });
  });

  test('keeps its expiry and failures while its place stays, and starts anew with another', () => {
    const first = sync(finishedTask('a', 'https://cloud/1.mp4?signature=1'));
    expect(first?.completed_at).toBe(new Date().toISOString());
    // Built like the expiry itself, by the calendar and not by adding 24 hours: the two differ
    // when the clocks change.
    const tomorrow = new Date();
    tomorrow.setDate(tomorrow.getDate() + 1);
    const failures = { download_status: 'failed', download_error: '断开', download_attempts: 3 } as const;
    updateDownload('a', failures);

    const completed_at = hoursAgo(3);
    const storage_url = 'https://cloud/1.mp4?signature=2';
    const again = sync(finishedTask('a', storage_url, { completed_at }));
    expect(again).toMatchObject({ ...failures, storage_url, remote_expires_at: tomorrow.toISOString() });

    const moved = sync(finishedTask('a', 'https://cloud/2.mp4'));
    expect(moved).toMatchObject({ download_status: 'pending', download_error: '', download_attempts: 0, completed_at });
    // The new expiry is one day after the stored completion of three hours ago, and so falls
    // before the first one.
    expect(Date.parse(moved?.remote_expires_at ?? '')).toBeLessThan(tomorrow.getTime());
  });

  test('takes its references from the reporter, else from its assets, else from its addresses', () => {
    const input_assets = { images: '["https://c/a.png?x=1", "file:///b.png"]', reference_videos: ['HTTP://c/v.mp4'] };
    // The images come as a JSON text, of which only the web address is taken. The index runs on
    // from image to video, while the labels start again at 1.
    expect(sync({ id: 'a', input_assets })).toMatchObject({
      reference_assets: [
        { asset_type: 'image', original_name: 'a.png', index: 1, label: '参考图1', role: 'reference' },
        { asset_type: 'video', original_name: 'v.mp4', index: 2, label: '参考视频1' },
      ],
      reference_image_urls: ['https://c/a.png?x=1'],
      reference_video_urls: ['HTTP://c/v.mp4'],
    });
    const task = { id: 'a', input_assets: { assets: '[{"url":""},{"url":"https://c/b.png"}]' } };
    // The entry without an address drops out before the numbering, so the second one gets index 1.
    expect(sync(task)?.reference_assets).toMatchObject([{ asset_type: 'image', index: 1, label: '参考素材1' }]);
    const referenceAssets = [{ asset_type: 'audio', url: 'https://c/s.mp3', role: 'reference', index: 1 } as const];
    videos.syncTask({ task, referenceAssets });
    // An id alone brings no references, and empty lists leave the stored ones in place.
    expect(sync({ id: 'a' })).toMatchObject({
      reference_assets: referenceAssets,
      reference_image_urls: ['https://c/b.png'],
    });
  });

  test('names no file of the user as its video, cover or reference', () => {
    const path = '/home/me/private.webm';
    // As storage_url is no web address, video_url is looked at in its place and has to be turned
    // down by itself.
    const result = { storage_url: path, video_url: path, remote_url: 'file:///private.webm', cover_url: 'private.png' };
    const record = sync({ id: 'a', result, input_assets: { assets: [{ url: path } as VideoReferenceAsset] } });
    expect(record).toMatchObject({ storage_url: '', remote_url: '', cover_url: '', reference_assets: [] });
  });

  test('without an id fails a batch, and those before it stay written', () => {
    const batch = [{ task: { id: 'a' } }, {} as never, { task: { prompt: '无名' } }, { task: { id: 'b' } }];
    expect(() => videos.syncTasks(batch)).toThrow('缺少视频任务 ID');
    expect(() => sync({})).toThrow('缺少视频任务 ID');
    // The batch is not rolled back: "a" stays, and "b", behind the failing entries, is not
    // written.
    expect(idsOf()).toEqual(['a']);
  });
});

describe('the library', () => {
  test('lists the newest first, by pages, text and both states', () => {
    sync({ id: 'old', prompt: '海边的 Cat', status: 'failed', created_at: hoursAgo(9) });
    // Created first but completed last: only an order that prefers the completion puts it at the
    // top.
    sync(finishedTask('slow', 'https://c/1', { created_at: hoursAgo(10), completed_at: hoursAgo(1) }));
    sync({ id: 'new', sku_title: "it's cat", status: 'running', created_at: hoursAgo(2) });
    giveFile('slow');
    expect(idsOf({ page: 0, pageSize: 0 })).toEqual(['slow', 'new', 'old']);
    // The second page skips two rows, while the total still counts all three.
    expect(videos.list({ page: 2, pageSize: 2 })).toMatchObject({ items: [{ id: 'old' }], total: 3 });
    expect(idsOf({ search: ' CAT ' })).toEqual(['new', 'old']);
    // The apostrophe must be searched for as a character and not end a text within the query.
    expect(idsOf({ search: "t's", status: 'running' })).toEqual(['new']);
    expect(idsOf({ downloadStatus: 'downloaded', status: ' ' })).toEqual(['slow']);
  });

  // One hour after completion the cloud still has its copy, so the video can be fetched again;
  // after 30 hours the day has passed.
  test.each([
    { hours: 1, download_status: 'pending', download_error: '本地视频文件不存在，等待重新保存' },
    { hours: 30, download_status: 'expired', download_error: '云端视频已超过有效期，且本地文件不存在' },
  ])('says $download_status of a removed file after $hours h', ({ hours, ...state }) => {
    sync(finishedTask('a', 'https://c/1', { completed_at: hoursAgo(hours) }));
    rmSync(giveFile('a'));
    // No listing has run since the file went, so the stored state is still "downloaded" and the
    // answer has to correct it. The error text is compared only below, since the listing writes
    // it.
    expect(videos.get('a')).toMatchObject({ download_status: state.download_status, local_exists: false });
    expect(videos.list({ downloadStatus: state.download_status }).items).toMatchObject([state]);
  });

  test('keeps a deleted video deleted, and removes its file only when asked and only when it is ours', async () => {
    for (const id of ['kept', 'gone', 'outside']) sync(finishedTask(id, 'https://c/1'));
    // The path of "outside" begins with the same characters as the data directory but lies beside
    // it, so comparing mere beginnings would take it for ours.
    const files = [giveFile('kept'), giveFile('gone'), giveFile('outside', `${dataDir}-outside.mp4`)];
    const answers = [videos.delete('kept'), videos.delete('gone', true), videos.delete('outside', true)];
    expect(await Promise.all([...answers, videos.delete('unknown')])).toEqual([true, true, true, false]);
    expect(files.map(existsSync)).toEqual([true, false, true]);
    rmSync(`${dataDir}-outside.mp4`);

    // Drops the pushes of the deletions, so that one caused by the late report would show.
    window.pushed.length = 0;
    // The report even names another place, which would start a living record's download anew; a
    // deleted one must not come back.
    expect(sync(finishedTask('kept', 'https://c/2'))).toBeNull();
    expect([window.pushed, idsOf(), videos.get('kept')]).toEqual([[], [], null]);
    expect(videos.getDeletedIds([' kept ', 'kept', 'unknown', ''])).toEqual(['kept']);
  });

  test('keeps a task with the canvas node that has ordered it', () => {
    videos.syncTask({ task: { id: 'a' }, canvasProjectId: 'p', canvasNodeId: 'n' });
    sync({ id: 'a' }); // the video page knows nothing of the canvas
    expect(videos.get('a')).toMatchObject({ canvas_project_id: 'p', canvas_node_id: 'n' });
  });
});
