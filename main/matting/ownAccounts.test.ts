/*
 * Runs the matting operations on the user's own accounts against a temporary database, with only
 * the vendor's connection and the timers replaced. Each test begins with an empty account table, a
 * fixed date and a vendor that answers at once with a finished picture; a test then changes the
 * one answer it is about. What the vendor received is often handed back as the request id, so that
 * the result shows it.
 */
import { truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer, text } from 'node:stream/consumers';
import sharp from 'sharp';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import type { MattingProviderInput } from '#common/records/matting';
import { setCloudPermissions } from '#main/cloud/cloudAccount';
import { getDatabase } from '#main/core/store/database';
import { startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { mattingOperations as matting } from './operations';
import { connectVendor, type Vendor } from './vendor';

// Pauses move the mocked clock instead of waiting: three polls count as 6000 ms, and the 90 second
// timeout is reached at once.
vi.mock('node:timers/promises', () => import('./testing'));
vi.mock('./vendor');

const dataDir = useTemporaryUserData();
const storage = await startServer((_, response) => response.end('GIF89a, the subject'));
afterAll(storage.stop);

const URL = `${storage.url}/subject.png`;
const DONE = { requestId: 'r1', data: { imageURL: URL } };
/**
 * Has no data, only the notice that the call became a job, so the client goes on to getJobResult
 * with r1.
 */
const JOB = { requestId: 'r1', message: '该调用为异步调用，请以 requestId 查询' };
const MAX_SIZE = 40 * 1024 * 1024;
const vendor = { segment: vi.fn<Vendor['segment']>(), getJobResult: vi.fn<Vendor['getJobResult']>() };

/**
 * With a size, the file is stretched or cut to exactly that many bytes, without building 40MB in
 * memory.
 */
function picture(name: string, size?: number) {
  const path = join(dataDir, name);
  writeFileSync(path, 'the photo');
  if (size !== undefined) truncateSync(path, size);
  return path;
}
/**
 * The capital extension shows that case does not matter.
 */
const photo = picture('photo.JPG');
/**
 * The spaces are deliberate: those around the key id are trimmed, those around the secret belong
 * to it.
 */
const add = (data: Partial<MattingProviderInput> = {}) =>
  matting.createProvider({ name: '主账号', access_key_id: ' LTAI56789 ', access_key_secret: ' hush ', ...data });
const run = (providerId: string, localPath = photo) => matting.segment({ localPath, source: 'custom', providerId });

beforeEach(() => {
  vi.setSystemTime('2026-03-01');
  // Drops the answers set by the test before, so the usual ones must be set after it. getJobResult
  // gets none here; tests that reach a job give their own.
  vi.resetAllMocks();
  vi.mocked(connectVendor).mockResolvedValue(vendor);
  vendor.segment.mockResolvedValue(DONE);
  setCloudPermissions({ allow_custom_matting_provider: true });
  getDatabase().exec('DELETE FROM matting_providers');
});

test('the secret goes to the vendor as it was typed, and to nobody else', async () => {
  const { id, ...created } = add();
  expect(created).toMatchObject({ access_key_id_masked: 'LTAI****6789', region_id: 'cn-shanghai' });
  // An empty secret means no change: the run below still sends the first one.
  const updated = matting.updateProvider(id, { remark: '备用', access_key_secret: '' });
  const shown = JSON.stringify([created, updated, matting.getProvider(id), matting.listProviders()]);
  // Covers the plain secret, the prefix of its encrypted form and the unmasked key id.
  expect(shown).not.toMatch(/hush|v1:|LTAI56789/);
  expect(JSON.stringify(getDatabase().prepare('SELECT * FROM matting_providers').all())).not.toContain('hush');
  // Four characters at each end would reveal the whole of an id of eight, so none are shown.
  expect(add({ access_key_id: '12345678' }).access_key_id_masked).toBe('****');

  vendor.segment.mockImplementation(async (image) => ({ ...DONE, requestId: await text(image) }));
  expect(await run(id)).toMatchObject({ status: 'completed', requestId: 'the photo' });
  expect(connectVendor).toHaveBeenCalledWith({
    access_key_id: 'LTAI56789',
    access_key_secret: ' hush ',
    endpoint: 'imageseg.cn-shanghai.aliyuncs.com',
    region_id: 'cn-shanghai',
  });
});

test('at most one account is the default, and it is listed first', () => {
  const listed = () => matting.listProviders().map(({ name, is_default }) => name + (is_default ? '*' : ''));
  const first = add({ name: 'a', is_default: true });
  const second = add({ name: 'b' });
  add({ name: 'c', is_default: true });
  expect(listed()).toEqual(['c*', 'a', 'b']);
  // Making b the default takes that from c. Renaming a afterwards must leave it with b.
  matting.updateProvider(second.id, { is_default: true });
  matting.updateProvider(first.id, { name: ' A ' });
  expect(listed()).toEqual(['b*', 'A', 'c']);
  expect([matting.deleteProvider(second.id), matting.deleteProvider(second.id)]).toEqual([true, false]);
  // The default was deleted, and no other account takes its place.
  expect(listed()).toEqual(['A', 'c']);
});

test('what is refused or changes nothing leaves all accounts as they are', () => {
  const standing = add({ is_default: true });
  // On a later date, an account written again by mistake would differ from `standing` in its
  // times.
  vi.setSystemTime('2026-04-01');
  // Asks to be the default as well: a refused account must not have taken that from the standing
  // one.
  expect(() => add({ name: ' ', access_key_id: '', is_default: true })).toThrow('名称不能为空');
  expect(() => add({ access_key_id: ' ' })).toThrow('Access Key ID 不能为空');
  expect(() => add({ access_key_secret: ' ' })).toThrow('Access Key Secret 不能为空');
  expect(() => matting.updateProvider(standing.id, { name: 'x', access_key_id: ' ' })).toThrow('Key ID 不能为空');
  expect(() => matting.updateProvider('gone', { is_default: true })).toThrow('Provider not found');
  matting.updateProvider(standing.id, {});
  expect(matting.listProviders()).toEqual([standing]);
});

test("another installation's account is listed, and works again with a new secret", async () => {
  const { id } = add();
  // Shaped like a stored secret, but it cannot be decrypted here. Both calls therefore fail before
  // the vendor is connected, while listing still works.
  const foreign = `v1:${'0'.repeat(24)}:${'0'.repeat(32)}:00`;
  getDatabase().prepare('UPDATE matting_providers SET access_key_secret_enc = ?').run(foreign);
  expect([(await matting.testProvider(id, photo)).ok, (await run(id)).status]).toEqual([false, 'failed']);
  expect(matting.listProviders()).toMatchObject([{ last_test_status: 'failed' }]);
  expect(connectVendor).not.toHaveBeenCalled();

  matting.updateProvider(id, { access_key_secret: 'anew' });
  // Exactly the largest size allowed, the counterpart to the file one byte larger that is refused
  // below. The mocked clock stands still, hence 0ms.
  await matting.testProvider(id, picture('largest.bmp', MAX_SIZE));
  expect(matting.getProvider(id)).toMatchObject({ last_test_status: 'success', last_test_message: 'req=r1 耗时 0ms' });
});

test('without the right, or without the account, no picture goes to the vendor', async () => {
  expect(await run('gone')).toMatchObject({ status: 'failed', error: 'Provider 不存在：gone' });
  expect(await matting.testProvider('gone', photo)).toEqual({ ok: false, error: 'Provider 不存在' });

  const { id } = add();
  const error = '管理员已禁用自定义服务商';
  setCloudPermissions({ allow_custom_matting_provider: false });
  // The missing file gives the same error as the present one, so the permission is checked before
  // the file.
  for (const path of [photo, join(dataDir, 'gone.png')]) {
    expect(await run(id, path)).toMatchObject({ status: 'failed', error });
    expect(await matting.testProvider(id, path)).toEqual({ ok: false, error });
  }
  expect(connectVendor).not.toHaveBeenCalled();
});

// The last name has no dot, so its extension is empty and the message shows a bare point.
test.each([
  [join(dataDir, 'gone.png'), `文件不存在：${join(dataDir, 'gone.png')}`],
  [picture('huge.png', MAX_SIZE + 1), '文件超过 40MB 限制（当前 40.00MB）'],
  [picture('a.webp'), '不支持的格式 .webp（仅支持 png/jpg/jpeg/bmp）'],
  [picture('png'), '不支持的格式 .（仅支持 png/jpg/jpeg/bmp）'],
])('%s is not sent', async (path, error) => {
  expect(await matting.testProvider(add().id, path)).toEqual({ ok: false, error });
  expect(connectVendor).not.toHaveBeenCalled();
});

// The JSON holds another address first, which must not be taken for the picture. In plain text the
// address is found even under a failed status.
test.each([
  { why: 'JSON', data: { status: 'PROCESS_SUCCESS', result: JSON.stringify({ a: 'http://no', ImageUrl: URL }) } },
  { why: 'plain text, whatever the status', data: { status: 'FAILED', result: `see ${URL} now` } },
])('a job is waited for until it names the picture in $why', async ({ data }) => {
  vendor.segment.mockResolvedValue(JOB);
  // A lost connection and a queued job are both asked about again. The third poll brings the
  // picture, and three pauses of 2000 ms make the 6000 expected.
  vendor.getJobResult.mockRejectedValueOnce(new Error('ConnectTimeout'));
  vendor.getJobResult.mockResolvedValueOnce({ data: { status: 'QUEUING' } });
  vendor.getJobResult.mockResolvedValueOnce({ data });
  const result = { image_url: URL, request_id: 'r1', elapsed_ms: 6000 };
  expect(await matting.testProvider(add().id, photo)).toEqual({ ok: true, result });
  expect(vendor.getJobResult).toHaveBeenLastCalledWith('r1');
});

// Rows with only `job` get JOB as the first answer and fail while polling; `raised` makes the
// first call itself fail. The null answer stays null, because a default replaces only undefined.
test.each<{ error: string; answer?: unknown; job?: unknown; raised?: unknown }>([
  { error: '阿里抠图失败 [] 上游返回空 data (req=)', answer: null },
  { error: '阿里抠图失败 [Busy] 稍后 (req=r1)', answer: { requestId: 'r1', code: 'Busy', message: '稍后' } },
  { error: '阿里抠图返回 data.imageURL 为空 (req=r1)', answer: { requestId: 'r1', data: {} } },
  { error: '阿里抠图异步任务成功但结果为空 (job=r1)', job: { status: 'Success' } },
  { error: '阿里抠图异步任务失败 [E] 坏图 (job=r1)', job: { status: 'failed', errorCode: 'E', errorMessage: '坏图' } },
  { error: '阿里抠图异步任务查询超时 (job=r1)', job: { status: 'PROCESSING' } },
  { error: 'no such key [NotFound]', raised: { message: '404', data: { Message: 'no such key', Code: 'NotFound' } } },
  { error: 'ConnectTimeout', raised: new Error('ConnectTimeout') },
  { error: 'Unknown SDK error', raised: {} },
])('the test says "$error", and the account keeps it', async ({ error, answer = JOB, job, raised }) => {
  vendor.segment.mockImplementation(() => (raised ? Promise.reject(raised) : Promise.resolve(answer)));
  vendor.getJobResult.mockResolvedValue({ data: job });
  const { id } = add();
  expect(await matting.testProvider(id, photo)).toEqual({ ok: false, error });
  expect(matting.getProvider(id)).toMatchObject({ last_test_status: 'failed', last_test_message: error });
});

test('a photo goes to the vendor upright, and without what the camera noted', async () => {
  // Orientation 6 means a quarter turn is needed to show the picture upright, so 30 x 20 must
  // arrive as 20 x 30, with the turn made in the pixels and the EXIF data gone.
  const taken = sharp({ create: { width: 30, height: 20, channels: 3, background: 'red' } });
  const path = join(dataDir, 'taken.jpg');
  await taken.withMetadata({ orientation: 6 }).jpeg().toFile(path);
  vendor.segment.mockImplementation(async (image) => {
    const { width, height, exif } = await sharp(await buffer(image)).metadata();
    return { ...DONE, requestId: `${width} x ${height}, ${exif}` };
  });
  expect(await run(add().id, path)).toMatchObject({ requestId: '20 x 30, undefined' });
});
