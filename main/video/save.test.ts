/*
 * Runs video saves from end to end: records go into a real database in a temporary folder, a local
 * server plays the cloud's storage, and the files, the stored states and the messages to a window
 * are then compared. The path of an address chooses how the server answers, from a whole video to
 * a connection that breaks off. Tests seed records with `store`, which queues nothing, or report
 * tasks through the operations to see what starts by itself. Database, folders and lists are
 * shared by the whole file and emptied before each test.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { afterAll, afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import type { ReportedVideoTask, VideoTaskSyncInput } from '#common/records/videoGeneration';
import type { Desktop } from '#desktop/interface';
import { provideDesktop } from '#main/core/desktop';
import { pauseBackgroundWork, whileOthersWait } from '#main/core/gate';
import { getDatabase } from '#main/core/store/database';
import { registerWindow } from '#main/core/windows';
import { startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { connectVideoSaves, startVideoSaves } from './autoSave';
import { mergeTask } from './mergeTask';
import { cloudVideoOperations, videoGenOperations as videos } from './operations';
import { findGeneration, parseRow, writeGeneration } from './records';
import { finishedTask, hoursAgo } from './testing';
import { allowTransfers } from './transfer';

const dataDir = useTemporaryUserData();
/**
 * Its `pushed` list collects what is sent to windows, so a test can check which changes a page
 * would hear of.
 */
const window = createTestWindow();
registerWindow(window);
connectVideoSaves();

/**
 * The requested addresses in order, by which tests tell a new attempt from an answer without one.
 */
const asked: string[] = [];
/** Answers that have sent their first half */
const held: ServerResponse[] = [];
const server = await startServer(({ url = '' }, response) => {
  asked.push(url);
  const type = new URL(url, 'http://cloud').searchParams.get('type');
  // Matches the start only, so that addresses with different signatures are refused as well.
  if (url.startsWith('/gone')) return void response.writeHead(404).end('no such video');
  if (url === '/empty') return void response.end();
  // The answer ends properly after three bytes and announces no length, so the connection itself
  // shows no error.
  if (url === '/short') return void response.write('vid', () => response.end());
  if (url === '/part') return void response.writeHead(206, { 'Content-Length': 5 }).end('video');
  if (url === '/page') return void response.writeHead(200, { 'Content-Type': 'video/mp4' }).end('\n<!doctype html>');
  if (url === '/refusal') return void response.end('{"error":"blocked"}');
  // Five bytes are promised. Both /cut and /held send two of them: the first then drops the
  // connection, the second waits until a test sends "deo".
  response.writeHead(200, { 'Content-Length': 5, ...(type && { 'Content-Type': type }) });
  if (url.startsWith('/cut')) response.write('vi', () => response.destroy());
  else if (url === '/held') response.write('vi', () => held.push(response));
  else response.end('video');
});
afterAll(server.stop);

beforeEach(() => {
  getDatabase().exec('DELETE FROM video_generations');
  for (const folder of ['videos', 'canvas', 'tmp']) rmSync(join(dataDir, folder), { recursive: true, force: true });
  // The lists are emptied in place because the server and the window hold on to the same arrays.
  for (const list of [asked, held, window.pushed]) list.length = 0;
  allowTransfers();
});
afterEach(async () => {
  await pauseBackgroundWork();
  vi.useRealTimers();
});

const filesIn = (folder: string) => (existsSync(join(dataDir, folder)) ? readdirSync(join(dataDir, folder)) : []);

/** As an earlier run left it: no save is queued. */
function store(id: string, path: string, more: ReportedVideoTask = {}, origin: Partial<VideoTaskSyncInput> = {}) {
  // A path with a leading slash is taken from the test server; anything else, such as '' or a file
  // address, is stored as it is.
  const storage_url = path.startsWith('/') ? server.url + path : path;
  const task = finishedTask(id, storage_url, more);
  // The address is set after the merge, so the record holds exactly the one under test, even if it
  // is unusable.
  writeGeneration({ ...mergeTask(parseRow({}), { task, ...origin }, hoursAgo(0)), storage_url });
}

async function startHeldSave(id: string) {
  store(id, '/held');
  const result = videos.save(id);
  // Waits for the server's first half and for a file in the folder, so that the test interferes
  // with a transfer that is truly half done.
  await expect.poll(() => [held.length, filesIn('videos').length]).toEqual([1, 1]);
  // The promise is wrapped in an object because an async function waits for a promise it returns.
  // Returned bare, it would wait for a save that ends only after the test has answered it, and the
  // test would hang.
  return { result };
}

describe('a save', () => {
  // The name is made of the model's name, the id and an extension. The extension in the address
  // goes before the type, so /v.MOV with video/mp4 is saved as .mov, and without one the type
  // decides, its codecs ignored. Slash and colon become underscores, and a model name of 200
  // characters is cut to 40.
  test.each([
    { path: '/v', name: '海风-a.mp4', mime_type: 'video/mp4' },
    { path: '/v.MOV?type=video/mp4', name: '海风-a.mov', mime_type: 'video/mp4' },
    { path: '/v?type=video/webm%3Bcodecs=mpeg', name: '海风-a.webm', mime_type: 'video/webm' },
    { path: '/v', model_name: ' ../A:\0  b.2', name: '.._A_ b.2-a.mp4' },
    { path: '/v', model_name: '长'.repeat(200), name: `${'长'.repeat(40)}-a.mp4` },
  ])('of $path is named $name', async ({ path, name, model_name = '海风', ...fields }) => {
    store('a', path, { model_name });
    const result = await videos.save('a');
    expect(result).toMatchObject({ success: true, path: join('videos', name), item: { file_size: 5, ...fields } });
    expect(readFileSync(join(dataDir, 'videos', name), 'utf8')).toBe('video');
    // The lengths must match too: exactly two messages, one at the start and one at the end.
    expect(window.pushed.map(({ payload }) => payload)).toMatchObject([
      { download_status: 'downloading' },
      { download_status: 'downloaded', local_exists: true },
    ]);
  });

  test('overwrites no file, and fetches none that it has', async () => {
    mkdirSync(join(dataDir, 'videos'));
    writeFileSync(join(dataDir, 'videos', '海风-a.mp4'), 'older');
    store('a', '/v');
    await videos.save('a');
    // The file called 海风-a.mp4 is not this record's, so the video got the suffix -1. The second
    // save finds that file present and answers from it, and the server has been asked only once.
    expect(await videos.save('a')).toMatchObject({ success: true, path: join('videos', '海风-a-1.mp4') });
    expect(asked).toHaveLength(1);
  });

  test("of a canvas node goes into its project's folder, and nowhere else", async () => {
    store('a', '/v', {}, { canvasProjectId: 'p', canvasNodeId: 'n' });
    // Joined to the canvas folder, this project id would lead out of it into the data folder,
    // which is where the last line looks.
    store('b', '/v', {}, { canvasProjectId: '../outside', canvasNodeId: 'n' });
    expect((await videos.save('a')).path).toBe(join('canvas', 'p', 'n_a.mp4'));
    expect(await videos.save('b')).toMatchObject({ success: false, item: { download_status: 'failed' } });
    expect(existsSync(join(dataDir, 'outside'))).toBe(false);
  });

  // An attempt is counted once a transfer has begun and failed. A missing address and an expired
  // copy are settled before that, so they cost none, and the missing address leaves the state at
  // pending. UND_ERR is how the error codes of Node's fetch begin.
  test.each([
    { path: '/gone', error: '下载失败 HTTP 404', state: 'failed', attempts: 1 },
    { path: '/empty', error: '下载的视频文件为空', state: 'failed', attempts: 1 },
    { path: '/cut', error: 'UND_ERR', state: 'failed', attempts: 1 },
    { path: '/short', error: '下载的视频不完整', state: 'failed', attempts: 1 },
    { path: '/part', error: '下载失败 HTTP 206', state: 'failed', attempts: 1 },
    { path: '/page', error: '下载的内容不是视频', state: 'failed', attempts: 1 },
    { path: '/refusal', error: '下载的内容不是视频', state: 'failed', attempts: 1 },
    { path: 'file:///etc/hosts', error: '无效的视频地址', state: 'failed', attempts: 1 },
    { path: '', error: '缺少可下载的视频地址', state: 'pending', attempts: 0 },
    { path: '/v', hours: 30, error: '云端视频已超过有效期', state: 'expired', attempts: 0 },
  ])('fails with $error and leaves no file', async ({ path, hours = 0, error, state, attempts }) => {
    store('a', path, { completed_at: hoursAgo(hours) });
    const item = { download_status: state, download_attempts: attempts, local_path: '' };
    expect(await videos.save('a')).toMatchObject({ success: false, error: expect.stringContaining(error), item });
    expect(filesIn('videos')).toEqual([]);
  });

  test.each([
    { how: 'well', end: (response?: ServerResponse) => response?.end('deo') },
    { how: 'badly', end: (response?: ServerResponse) => response?.destroy() },
  ])('that ends $how brings no deleted record back', async ({ end }) => {
    const { result } = await startHeldSave('a');
    // While the first save runs, a second one is turned away instead of fetching the same video
    // twice.
    expect((await videos.save('a')).error).toBe('视频正在保存中');
    videos.delete('a');
    // Drops the messages of the start and the deletion, so that only those sent after the
    // transfer's end would show.
    window.pushed.length = 0;
    end(held[0]);
    expect(await result).toEqual({ success: false, error: '视频记录不存在' });
    // However the transfer ended, the row still says 'skipped', the file is gone and no window
    // heard of the record.
    expect([findGeneration('a')?.download_status, filesIn('videos'), window.pushed]).toEqual(['skipped', [], []]);
  });
});

describe('saving without a click', () => {
  test('follows the report of a finished task, once', async () => {
    const task = finishedTask('a', `${server.url}/v`);
    // The same task comes twice in one batch, yet one request is made, and the running task b
    // causes none.
    videos.syncTasks([{ task }, { task }, { task: { ...task, id: 'b', status: 'running' } }]);
    await expect.poll(() => videos.get('a')?.download_status).toBe('downloaded');
    expect(asked).toHaveLength(1);
  });

  test('leaves a failed video to the passes, however often it is reported', async () => {
    store('a', '/gone');
    await videos.save('a');
    // Only now, as the save before needs real timers. A save queued by the report would show as a
    // waiting timer.
    vi.useFakeTimers({ toFake: ['setTimeout'] });
    videos.syncTask({ task: finishedTask('a', `${server.url}/gone`) });
    expect(vi.getTimerCount()).toBe(0);
  });

  test('takes the newest waiting videos in a pass, and gives up on one after five failures', async () => {
    store('broken', '/gone');
    store('older', '/v', { completed_at: hoursAgo(2) });
    store('oldest', '/v', { completed_at: hoursAgo(3) });
    store('late', '/v', { completed_at: hoursAgo(30) });
    // Three videos could be fetched, and a pass takes two when no number is given: the newest,
    // which fails, and the next. The one from 30 hours ago is marked as expired and not tried.
    expect(await videos.runPendingDownloads()).toEqual({ attempted: 2, downloaded: 1, failed: 1 });
    expect(videos.get('oldest')?.download_status).toBe('pending');
    expect(videos.list({ downloadStatus: 'expired' }).items).toMatchObject([{ id: 'late' }]);
    // The first pass used one attempt, so four of these six use up the rest and the server sees
    // five requests. A save asked for by hand ignores the limit and is counted as the sixth.
    for (let pass = 0; pass < 6; pass += 1) await videos.runPendingDownloads(9);
    expect(asked.filter((path) => path === '/gone')).toHaveLength(5);
    expect((await videos.save('broken')).item?.download_attempts).toBe(6);
  });

  test.each([
    { failure: 'a refusal, which an expired signature may cause', path: '/gone', more: ['/gone?signature=2'] },
    { failure: 'a transfer that breaks off', path: '/cut', more: [] },
  ])('goes on with a newly signed address, one attempt a pass, only after $failure', async ({ path, more }) => {
    const report = (signature: number) =>
      videos.syncTask({ task: finishedTask('a', `${server.url}${path}?signature=${signature}`) });
    store('a', `${path}?signature=0`);
    // Six passes, but only five requests: the limit is reached and the last pass finds nothing to
    // do.
    for (let pass = 0; pass < 6; pass += 1) await videos.runPendingDownloads();
    // The same address once more is no news and frees no attempt.
    report(0);
    expect(await videos.runPendingDownloads()).toMatchObject({ attempted: 0 });
    // Two new signatures before the next pass free one attempt, not two: the two passes after them
    // make a single request, with the latest signature. After a broken transfer they free none.
    for (const signature of [1, 2]) expect(report(signature)?.download_status).toBe('failed');
    for (let pass = 0; pass < 2; pass += 1) await videos.runPendingDownloads();
    expect(asked).toEqual([...Array(5).fill(`${path}?signature=0`), ...more]);
  });

  test('goes on however long the storage cannot be reached, and takes other videos in between', async () => {
    // Neither address gives an answer, and a save without one uses up no attempt, so both stay in
    // line beyond five passes.
    for (const id of ['x', 'y']) store(id, 'http://127.0.0.1:1/v');
    store('older', '/v', { completed_at: hoursAgo(2) });
    const reports = [];
    for (let pass = 0; pass < 7; pass += 1) reports.push(await videos.runPendingDownloads());
    // The first pass takes x and y, the newest. In the second, the older video comes first because
    // it has not been tried yet, and it succeeds. From then on each pass has just x and y.
    expect(reports.map(({ downloaded }) => downloaded)).toEqual([0, 1, 0, 0, 0, 0, 0]);
    expect(reports.at(-1)).toEqual({ attempted: 2, downloaded: 0, failed: 2 });
  });

  test('rests while files are moved, and then takes up what it had to break off', async () => {
    await startHeldSave('a');
    expect(await videos.runPendingDownloads()).toMatchObject({ attempted: 0 }); // a running transfer is not stale
    // The timers are replaced once the first transfer is under way, and before anything that is to
    // be scheduled.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
    startVideoSaves();
    videos.syncTask({ task: finishedTask('b', `${server.url}/v`) });
    // While the files are being moved, the half-written file is gone and more than six minutes
    // pass without a new one. The broken save is not counted as a failure: its state stays
    // 'downloading' with no attempt used.
    await whileOthersWait(async () => {
      await vi.advanceTimersByTimeAsync(400_000);
      expect(filesIn('videos')).toEqual([]);
      expect(videos.get('a')).toMatchObject({ download_status: 'downloading', download_attempts: 0 });
      expect(videos.get('b')?.download_status).toBe('pending');
    });
    await vi.advanceTimersByTimeAsync(10_000);
    await expect.poll(() => held).toHaveLength(2);
    // The first held answer belongs to the transfer that was broken off; this one is the new
    // request for the same video.
    held[1]?.end('deo');
    await expect.poll(() => videos.list({ downloadStatus: 'downloaded' }).total).toBe(2);
  });
});

// The video is first written to the tmp folder and copied over the chosen file only when complete.
// Hence a broken or an empty download leaves 'older' in place, and tmp is empty again afterwards.
test('saving as a chosen file replaces an older one only by a whole video', async () => {
  const path = join(dataDir, 'chosen.mp4');
  writeFileSync(path, 'older');
  const showSaveDialog = vi.fn<Desktop['showSaveDialog']>(async () => ({ canceled: false, filePath: path }));
  provideDesktop({ showSaveDialog } as unknown as Desktop);
  const saveAs = (from: string, name?: string) => cloudVideoOperations.download(window, server.url + from, name);

  expect([(await saveAs('/cut', 'a/b')).success, (await saveAs('/empty', '片.MOV')).success]).toEqual([false, false]);
  expect(readFileSync(path, 'utf8')).toBe('older');
  expect(await saveAs('/v')).toEqual({ success: true, path });
  expect([readFileSync(path, 'utf8'), filesIn('tmp')]).toEqual(['video', []]);
  const proposed = showSaveDialog.mock.calls.map(([, options]) => options.defaultPath);
  // The slash in a given name is replaced, an extension that it already has is kept, and without a
  // name one is made from a number.
  expect(proposed).toEqual(['a_b.mp4', '片.MOV', expect.stringMatching(/^ai-video-\d+\.mp4$/)]);

  showSaveDialog.mockResolvedValue({ canceled: true, filePath: '' });
  expect(await saveAs('/v')).toEqual({ success: false, error: '已取消' });
});
