/*
 * Drives the matting operations from end to end against a local HTTP server that plays both the
 * cloud relay and the address of the result, with the files and database of a temporary data
 * directory. A test changes `answers` to decide how each kind of request is met, then looks at the
 * returned result, the stored row, the events pushed to the window and the requests collected in
 * `asked`. Login, clock, tables and both variables are set anew before each test, but files stay,
 * so a check that a file is absent needs a path no other test has written.
 */
import { existsSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { text } from 'node:stream/consumers';
import sharp from 'sharp';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { MattingProgressEvent, MattingSegmentInput } from '#common/records/matting';
import { deleteProject } from '#main/canvas/deletion';
import { getNode, updateNode } from '#main/canvas/nodes';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { whileOthersWait } from '#main/core/gate';
import { closeDatabase, getDatabase } from '#main/core/store/database';
import { registerWindow } from '#main/core/windows';
import { getCategoryItemCount } from '#main/gallery/items';
import { sendJson, startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { mattingOperations as matting } from './operations';
import { resumeCutOuts } from './segment';
import { endInterruptedTasks } from './tasks';

// Vitest hoists this above the imports, so the pauses of the relay client and of the download are
// replaced before those modules load. Expectations such as an elapsed time of 2000 rest on a pause
// moving the mocked clock.
vi.mock('node:timers/promises', () => import('./testing'));

type Answer = (response: ServerResponse) => void;
type Place = 'segment' | 'status' | 'result' | 'quota' | 'refresh';

const json =
  (status: number, body: unknown): Answer =>
  (response) =>
    sendJson(response, status, body);
const plain =
  (status: number, body: string): Answer =>
  (response) =>
    response.writeHead(status).end(body);

/**
 * Read when a request comes in, so an answer may replace itself or another one in the middle of a
 * run.
 */
let answers: Partial<Record<Place, Answer>>;
let asked: { place: Place; url: string; body: string; login?: string }[];
const server = await startServer(async (request, response) => {
  const url = request.url ?? '';
  // Takes the first of the words found in the address: `/api/gateway/matting/status/cut%2F1` is
  // `status`, and `/result.png` is `result`.
  const place = /segment|status|result|quota|refresh/.exec(url)?.[0] as Place;
  // The body is read to its end and the request noted before the answer is chosen, so an answer
  // function already finds its own request in `asked`.
  asked.push({ place, url, body: await text(request), login: request.headers.authorization });
  (answers[place] ?? plain(500, 'No test expected this request'))(response);
});
afterAll(server.stop);
// Runs after the imports have been evaluated, so the address has to be read when a request is made
// and not while a module loads.
process.env.TRELLISK_CLOUD = server.url;

const dataDir = useTemporaryUserData();
const window = createTestWindow();
registerWindow(window);

/**
 * The GIF signature at the start gets it past the check that a result is a picture; the rest is
 * plain text, which makes a broken or mixed-up download easy to see.
 */
const SUBJECT = 'GIF89a, the subject';
const resultUrl = `${server.url}/result.png`;
/**
 * Without `more` the answer has neither a request ID nor a duration, and the client falls back to
 * the task ID and to its own clock.
 */
const completed = (more = {}) => json(200, { status: 'completed', result: { image_url: resultUrl, ...more } });

/**
 * `truncateSync` also lengthens: a size above the nine bytes written fills the file up with zeros,
 * so a file beyond the limit needs no buffer of that size.
 */
function picture(name: string, size?: number) {
  const path = join(dataDir, name);
  writeFileSync(path, 'the photo');
  if (size !== undefined) truncateSync(path, size);
  return path;
}
/**
 * Characters outside ASCII, a space and an extension in capitals, all of which the upload has to
 * cope with.
 */
const localPath = picture('茶 壶.PNG');
const run = (input: Partial<MattingSegmentInput> = {}) => matting.segment({ localPath, source: 'cloud', ...input });
const events = () => window.pushed.map(({ payload }) => payload as MattingProgressEvent);
const filed = () => getCategoryItemCount('__sys_matting__');

beforeEach(() => {
  // Mocks the date, which then stands still unless something sets it, so durations can be expected
  // exactly.
  vi.setSystemTime('2026-03-01');
  setCloudToken('token');
  getDatabase().exec('DELETE FROM matting_tasks; DELETE FROM gallery_items; DELETE FROM canvas_projects');
  getDatabase().exec(`INSERT INTO canvas_projects (id) VALUES ('p'), ('moved');
    INSERT INTO canvas_nodes (id, project_id, type) VALUES ('n', 'p', 'matting'), ('m', 'moved', 'matting')`);
  window.pushed.length = 0;
  asked = [];
  answers = {
    segment: json(200, { task_id: 'cut/1' }),
    status: completed({ request_id: 'req', elapsed_ms: 0 }),
    result: plain(200, SUBJECT),
  };
});

test('a run uploads the picture, keeps the result, files it and tells every step', async () => {
  const { taskId, ...result } = await run({ clientId: 'mine' });
  const resultPath = join(dataDir, 'matting', `${taskId}.png`);
  // The duration of 0 is the relay's own. It counts as given, and the client measures only where
  // the field is missing.
  expect(result).toEqual({ status: 'completed', resultPath, resultUrl, requestId: 'req', elapsedMs: 0 });
  expect(readFileSync(resultPath, 'utf8')).toBe(SUBJECT);
  expect(matting.getTask(taskId)).toMatchObject({ status: 'completed', result_path: resultPath, error: '' });
  expect(filed()).toBe(1);
  expect(events()).toEqual(['uploading', 'downloading', 'done'].map((phase) => ({ taskId, phase, clientId: 'mine' })));

  // Exactly this order: upload, status, download.
  const [upload, status, download] = asked;
  expect(upload?.body).toContain('name="image"; filename="茶 壶.PNG"\r\nContent-Type: image/png\r\n\r\nthe photo');
  // The slash in `cut/1` has to be encoded, or the ID would be split into two parts of the path.
  expect(status?.url).toBe('/api/gateway/matting/status/cut%2F1');
  // The address of the result comes from an answer, so the login must not travel along to it.
  expect(download?.login).toBeUndefined();

  // The second call finds no row any more. The picture outlives its row.
  expect([matting.deleteTask(taskId), matting.deleteTask(taskId)]).toEqual([true, false]);
  expect(existsSync(resultPath)).toBe(true);
});

test('a renewed login sends the whole picture again, and a kind that we do not know goes up as a JPEG', async () => {
  // The first upload is refused, the renewal is the second request, and the repeated upload is the
  // third, which is why `asked[2]` is looked at below.
  answers.segment = (response) => json(asked.length === 1 ? 401 : 200, { task_id: 'cut' })(response);
  answers.refresh = json(200, { token: 'renewed' });
  answers.status = completed();
  const result = await run({ localPath: picture('a.webp') });
  // The status names no request ID, so the task ID takes its place. 2000 ms is the one pause
  // before the first query.
  expect(result).toMatchObject({ status: 'completed', requestId: 'cut', elapsedMs: 2000 });
  expect(asked[2]).toMatchObject({ login: 'Bearer renewed', body: expect.stringMatching(/image\/jpeg\s+the photo/) });
});

test('what the camera noted in a photo stays here', async () => {
  const path = join(dataDir, 'taken.jpg');
  const taken = sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } });
  await taken
    .withExif({ IFD0: { ImageDescription: 'at home' } })
    .jpeg()
    .toFile(path);
  // Makes sure the note really is in the file; otherwise the check of the upload would pass
  // without proving anything.
  expect(readFileSync(path, 'latin1')).toContain('at home');
  expect(await run({ localPath: path })).toMatchObject({ status: 'completed' });
  // With the `s` flag the dot also matches line breaks, so the text may not occur anywhere after
  // the content type.
  expect(asked[0]?.body).toMatch(/image\/jpeg(?!.*at home)/s);
});

test('what is paid for is fetched after a slow upload, failed queries and a download that breaks off', async () => {
  answers.segment = (response) => {
    // 200 s are more than the 90 s allowed for waiting. The run succeeds because that time counts
    // from the moment the relay has taken the picture.
    vi.setSystemTime(Date.now() + 200_000);
    json(200, { task_id: 'cut' })(response);
  };
  // A dropped connection, an error status and a success that is not JSON. None of them ends the
  // waiting, and the fourth query gets the result.
  const failures = [(response: ServerResponse) => response.destroy(), plain(502, ''), plain(200, '<html>')];
  answers.status = (response) => (failures.shift() ?? completed())(response);
  // The first download promises 19 bytes and breaks off after 9; it has already put the whole
  // answer in place for the repeat.
  answers.result = (response) => {
    answers.result = plain(200, SUBJECT);
    response.writeHead(200, { 'Content-Length': SUBJECT.length });
    response.write(SUBJECT.slice(0, 9), () => response.destroy());
  };
  const { status, resultPath = '' } = await run();
  expect([status, readFileSync(resultPath, 'utf8')]).toEqual(['completed', SUBJECT]);
});

test('what one account has paid for is not asked for in the name of the next', async () => {
  answers.segment = (response) => {
    // The login changes while the upload is being answered. The query still has to carry the token
    // that the run took before it sent the picture.
    setCloudToken(null);
    setCloudToken('next');
    json(200, { task_id: 'cut' })(response);
  };
  expect((await run()).status).toBe('completed');
  expect(asked[1]).toMatchObject({ place: 'status', login: 'Bearer token' });
});

// A canvas folder needs both IDs. The gallery looks at the node alone: with a node nothing is
// filed even on request, while a project without a node counts as an ordinary run.
test.each([
  { input: { addToGallery: false }, place: 'matting/', items: 0 },
  { input: { canvasProjectId: 'p', canvasNodeId: 'n', addToGallery: true }, place: 'canvas/p/n_', items: 0 },
  { input: { canvasNodeId: 'n' }, place: 'matting/', items: 0 },
  { input: { canvasProjectId: 'p' }, place: 'matting/', items: 1 },
])('with $input the result lies in $place, and the gallery gains $items', async ({ input, place, items }) => {
  const { taskId, resultPath = '' } = await run(input);
  expect(resultPath).toBe(join(dataDir, `${place}${taskId}.png`));
  expect([existsSync(resultPath), filed()]).toEqual([true, items]);
});

test('a canvas that is deleted meanwhile takes its cut-outs along', async () => {
  answers.result = async (response) => {
    // The node is gone by the time the download ends. The run must notice that before it works out
    // the path, since doing so would create the deleted folder again.
    await deleteProject('p');
    response.end(SUBJECT);
  };
  const { status, resultPath } = await run({ canvasProjectId: 'p', canvasNodeId: 'n' });
  expect([status, resultPath, existsSync(join(dataDir, 'canvas/p'))]).toEqual(['failed', undefined, false]);
});

// These fail in `checkInput`, before the row is written and the first event is sent, so the
// promise rejects. Failures after that point resolve with the status `failed`.
test.each<[Partial<MattingSegmentInput>, string]>([
  [{ localPath: join(dataDir, 'gone.png') }, 'localPath 不存在'],
  [{ localPath: dataDir }, 'localPath 不存在'],
  [{ source: 'custom' }, 'custom 模式必须传 providerId'],
  [{ canvasProjectId: '..', canvasNodeId: 'n' }, 'Invalid file name'],
  [{ canvasProjectId: 'p', canvasNodeId: '../../n' }, 'Invalid file name'],
])('%o is rejected, and nothing is recorded or sent', async (input, message) => {
  await expect(run(input)).rejects.toThrow(message);
  expect([matting.listTasks(), events(), asked]).toEqual([[], [], []]);
});

// An empty or oversized file is found only once the run is recorded, so it leaves a failed row as
// well. A 404 for the status ends the run at once, whereas a 503 or a task still processing is
// asked about until the 90 s are over. The oversized file is one byte above the limit.
test.each<{ error: string; path?: string; answer?: typeof answers }>([
  { error: '文件为空', path: picture('empty.png', 0) },
  { error: '文件超过 40MB 限制', path: picture('huge.png', 40 * 1024 * 1024 + 1) },
  { error: '积分不足', answer: { segment: json(402, { error: '积分不足' }) } },
  { error: '云端提交失败 (HTTP 502)', answer: { segment: plain(502, '<html>') } },
  { error: '云端未返回 task_id', answer: { segment: json(200, {}) } },
  { error: '网络请求失败：', answer: { segment: (response) => response.destroy() } },
  { error: '查询状态失败 (HTTP 404)', answer: { status: plain(404, '') } },
  { error: '等待结果超时（>90s），任务 ID：cut/1', answer: { status: plain(503, '') } },
  { error: '云端抠图失败', answer: { status: json(200, { status: 'failed' }) } },
  { error: '云端返回 result.image_url 为空', answer: { status: json(200, { status: 'completed' }) } },
  { error: '等待结果超时（>90s），任务 ID：cut/1', answer: { status: json(200, { status: 'processing' }) } },
  { error: '下载结果图失败：下载结果图失败 HTTP 404', answer: { result: plain(404, '') } },
  { error: '下载结果图失败：下载结果图为空', answer: { result: plain(200, '') } },
  { error: '下载结果图失败：下载的结果不是图片', answer: { result: plain(200, '<html>请登录') } },
])('a run ends as failed with "$error"', async ({ error, path = localPath, answer }) => {
  // Replaces single answers; the other places go on working as `beforeEach` has set them.
  Object.assign(answers, answer);
  const { taskId, ...result } = await run({ localPath: path });
  expect(result).toMatchObject({ status: 'failed', error: expect.stringContaining(error) });
  expect(matting.getTask(taskId)).toMatchObject({
    status: 'failed',
    error: result.error,
    result_path: '',
    result_url: answer?.result ? resultUrl : '',
  });
  expect(events().at(-1)).toEqual({ taskId, phase: 'done', message: result.error });
  expect(filed()).toBe(0);
});

test('a login that the relay quotes is neither stored nor told, also when it has ended with that', async () => {
  setCloudToken('a-login-token');
  answers.segment = json(401, { error: 'bad token a-login-token' });
  // The renewal is refused too, so the login may be over by the time the message is cleaned, and
  // its token must be recognised even then.
  answers.refresh = json(401, {});
  const { taskId, error } = await run();
  expect([error, matting.getTask(taskId)?.error]).toEqual(['bad token ***', 'bad token ***']);
});

test('the caller gets all of a long failure, and the row its beginning', async () => {
  // 1500 characters reach the caller, and the row keeps the first 1000.
  answers.status = json(200, { status: 'failed', error: '错'.repeat(1500) });
  const { taskId, error } = await run();
  expect([error?.length, matting.getTask(taskId)?.error.length]).toEqual([1500, 1000]);
});

test('runs go on side by side, and are listed newest first', async () => {
  const results = await Promise.all(['a', 'b', 'c'].map((clientId) => run({ clientId })));
  expect(results.map(({ resultPath = '' }) => existsSync(resultPath))).toEqual([true, true, true]);
  const { taskId } = await run();
  expect(matting.listTasks(1).map(({ id }) => id)).toEqual([taskId]);
  // Skips the newest task. The three runs may have started at the same moment, so both lists are
  // sorted before they are compared.
  const older = matting.listTasks(10, 1).map(({ id }) => id);
  expect(older.sort()).toEqual(results.map((result) => result.taskId).sort());
});

test('whoever has not begun a run can wait for its end; one that the application did not outlive has failed', async () => {
  const begun = run({ taskId: 'named' });
  // Works although the row may not exist yet: `segment` registers the run before it returns, so
  // the waiting starts at once and the row is read after the end.
  expect(await matting.awaitTask('named')).toMatchObject({ id: 'named', status: 'completed' });
  expect(await begun).toMatchObject({ taskId: 'named' });
  expect(await matting.awaitTask('unknown')).toBeNull();
  // The task ID becomes part of a file name, so it is checked like the IDs of the canvas.
  await expect(run({ taskId: '../named' })).rejects.toThrow('Invalid file name');
  // Puts the row into the state in which a process that stopped in the middle of a run would have
  // left it.
  getDatabase().exec("UPDATE matting_tasks SET status = 'processing'");
  endInterruptedTasks();
  expect(await matting.awaitTask('named')).toMatchObject({ status: 'failed', error: '应用上次异常关闭，任务未完成' });
});

test.each<{ why: string; answer: typeof answers }>([
  { why: 'the login has expired', answer: { status: json(401, {}), refresh: json(401, {}) } },
  { why: 'the network is away', answer: { status: (response) => void response.destroy() } },
  { why: 'the result cannot be fetched', answer: { result: plain(503, '') } },
])('where $why, the cut-out comes when its account signs in again, and its card waits', async ({ answer }) => {
  // A copy, because `Object.assign` below overwrites the working answers in place.
  const working = { ...answers };
  const signIn = () => {
    setCloudToken('token', 7);
    resumeCutOuts(7);
    return matting.awaitTask('cut');
  };
  // The card already shows an error for this order. Taking the order up again has to set it back
  // to `running`, which the last line checks.
  updateNode('n', { data: { status: 'error', order_id: 'cut' } });
  setCloudToken('token', 7);
  Object.assign(answers, answer);
  await run({ taskId: 'cut', canvasProjectId: 'p', canvasNodeId: 'n' });
  // The trouble persists, so this attempt fails as well, and the task has to stay open for the
  // next one.
  expect(await signIn()).toMatchObject({ status: 'failed' });

  Object.assign(answers, working);
  asked = [];
  resumeCutOuts(8);
  expect(await matting.awaitTask('cut')).toMatchObject({ status: 'failed' }); // another account's
  // The first round brings the picture and closes the task; the second finds nothing open and
  // leaves the row as it is.
  for (const _twice of 'ab') expect(await signIn()).toMatchObject({ status: 'completed', error: '' });
  // One query and one download for three calls of `resumeCutOuts`: account 8 and the second round
  // asked for nothing, and the picture was not uploaded, and so not charged, again.
  expect(asked.map(({ url }) => url)).toEqual(['/api/gateway/matting/status/cut%2F1', '/result.png']);
  expect(getNode('n')?.data.status).toBe('running');
});

test('an account that signs in again before the cloud is next asked gets its cut-out all the same', async () => {
  setCloudToken('token', 7);
  // The same account 7 gets a new token while the query with the old one is on its way. After the
  // 401 the run must go over to the later token instead of giving up.
  answers.status = (response) => {
    setCloudToken(null);
    setCloudToken('next', 7);
    answers.status = completed();
    json(401, {})(response);
  };
  expect(await run()).toMatchObject({ status: 'completed' });
  expect(asked.flatMap(({ place, login }) => (place === 'status' ? login : []))).toEqual([
    'Bearer token',
    'Bearer next',
  ]);
});

// The first two end for good, which closes the task. The 403 concerns the login alone and leaves
// it open, so there it is the age of eight days that keeps it from being asked for.
test.each<{ what: string; answer: Answer; daysLater?: number }>([
  { what: 'the cloud has ended', answer: json(200, { status: 'failed' }) },
  { what: 'the cloud does not know', answer: json(404, {}) },
  { what: 'is older than a week', answer: json(403, {}), daysLater: 8 },
])('a task that $what is not asked for again', async ({ answer, daysLater = 0 }) => {
  setCloudToken('token', 7);
  answers.status = answer;
  await run({ taskId: 'cut' });
  vi.setSystemTime(Date.now() + daysLater * 86_400_000);
  asked = [];
  resumeCutOuts(7);
  expect([await matting.awaitTask('cut'), asked]).toEqual([expect.objectContaining({ status: 'failed' }), []]);
});

test('what an earlier version was having cut out comes too', async () => {
  // The relay's ID stands in `aliyun_request_id` alone, and the row is one day old by the mocked
  // clock, well within the week.
  getDatabase().exec(`INSERT INTO matting_tasks (id, status, aliyun_request_id, account_id, created_at)
    VALUES ('cut', 'processing', 'cut/1', 7, '2026-02-28')`);
  // The next access opens the database anew, followed by the same two calls as after a start and a
  // sign-in.
  closeDatabase();
  endInterruptedTasks();
  resumeCutOuts(7);
  expect(await matting.awaitTask('cut')).toMatchObject({ status: 'completed' });
});

test('while files are moved a run writes neither file nor row, and afterwards it goes on', async () => {
  let running: ReturnType<typeof run> | undefined;
  const download = await new Promise<ServerResponse>((resolve) => {
    // The resolver itself serves as the answer: the promise yields the open response as soon as
    // the download is asked for, and the run hangs there until the test ends it.
    answers.result = resolve;
    // No other test uses this project, so its folder cannot be left over from an earlier run, and
    // its absence below means something.
    running = run({ canvasProjectId: 'moved', canvasNodeId: 'm' });
  });
  await whileOthersWait(async () => {
    download.end(SUBJECT);
    // Five round trips give the finished download time to arrive, so that the run has reached the
    // gate before the checks. That these answers are errors does not matter, since the quota is
    // then null.
    for (let turn = 0; turn < 5; turn++) await matting.fetchCloudQuota(); // later answers of the same server
    expect(existsSync(join(dataDir, 'canvas/moved'))).toBe(false);
    expect(matting.listTasks()).toMatchObject([{ status: 'processing' }]);
  });
  expect(await running).toMatchObject({ status: 'completed' });
});

test('the quota is passed on as it comes, and is null whenever it cannot be read; signed out, nothing is asked', async () => {
  answers.quota = json(200, { credit_per_call: 0.5, more: 1 });
  expect(await matting.fetchCloudQuota()).toEqual({ credit_per_call: 0.5, more: 1 });
  // An error status, and a success whose body is not JSON.
  for (const broken of [json(500, {}), plain(200, '<html>')]) {
    answers.quota = broken;
    expect(await matting.fetchCloudQuota()).toBeNull();
  }
  asked = [];
  setCloudToken(null);
  // The elements are evaluated in order, so `asked` is read after both calls and shows that
  // neither sent a request.
  expect([await matting.fetchCloudQuota(), (await run()).error, asked]).toEqual([null, '未登录云端', []]);
});
