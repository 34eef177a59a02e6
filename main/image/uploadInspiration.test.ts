/*
 * Runs `uploadInspiration` against a local HTTP server that plays both the cloud and the addresses
 * of reference pictures. The server keeps each form it receives in `forms` and replies with what
 * the test has put into `answer`. Both are reset before each test, together with the login. Of the
 * logins used here, `good` is accepted, `old` can be exchanged for it, and `revoked` is refused
 * everywhere.
 */
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeEach, expect, test } from 'vitest';
import type { InspirationUploadRequest } from '#common/cloud/templates';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { sendJson, startServer } from '#main/testing/httpServer';
import { plainPicture } from '#main/testing/pictures';
import { useTemporaryUserData } from '#main/testing/userData';
import { uploadInspiration } from './uploadInspiration';

const folder = useTemporaryUserData();

const square = (side: number) => plainPicture(side, side, 'teal');
const png = await square(8).png().toBuffer();
const jpeg = await square(8).jpeg().toBuffer();
writeFileSync(join(folder, 'a.PNG'), png);
// PNG bytes under another extension: the refusal expected below can only come from the name.
writeFileSync(join(folder, 'a.gif'), png);
writeFileSync(join(folder, '参 考.jpeg'), jpeg);
// Without compression the pixels alone take at least 1400 × 1400 × 3 = 5,880,000 bytes, above the
// limit of 5,242,880.
writeFileSync(join(folder, 'large.png'), await square(1400).png({ compressionLevel: 0 }).toBuffer());
// One byte above the limit and nothing but zeros, which are no picture in any format.
writeFileSync(join(folder, 'broken.png'), new Uint8Array(5 * 1024 * 1024 + 1));
mkdirSync(join(folder, 'folder.png'));

/** The forms that reached the cloud, and what it answers them with; status 0 cuts the connection. */
let forms: FormData[];
let answer: { status: number; body?: unknown };

const web = await startServer(async (request, response) => {
  const { url, headers } = request;
  if (url === '/cut') return request.destroy();
  // Only `old` can be renewed; the 401 for any other login makes the renewal itself fail.
  if (url === '/api/auth/refresh')
    return sendJson(response, headers.authorization === 'Bearer old' ? 200 : 401, { token: 'good' });
  if (url !== '/api/client/inspirations') {
    // The type is in mixed case, uses the unofficial `jpg` and has a parameter, yet the upload
    // must still name the part `image/jpeg`.
    return response.writeHead(url === '/photo' ? 200 : 404, { 'Content-Type': 'IMAGE/jpg; q=1' }).end(jpeg);
  }
  // `Response` serves as the multipart parser; it needs the original content type, which holds the
  // boundary between the parts.
  const body = new Response(await buffer(request), { headers: { 'Content-Type': headers['content-type'] ?? '' } });
  // Kept before the login is looked at, so an attempt that ends in 401 leaves a form too. That is
  // why `lastParts` reads the last one.
  forms.push(await body.formData());
  if (answer.status === 0) return request.socket.destroy();
  sendJson(response, headers.authorization === 'Bearer good' ? answer.status : 401, answer.body);
});
process.env.TRELLISK_CLOUD = web.url;

beforeEach(() => {
  setCloudToken('good');
  forms = [];
  answer = { status: 200, body: {} };
});
afterAll(() => web.stop());

const upload = (more: Partial<InspirationUploadRequest> = {}) =>
  uploadInspiration({
    resultPath: 'a.PNG',
    title: ' 猫 ',
    categoryId: 2,
    promptLang: 'en',
    promptText: ' cat',
    ...more,
  });
const lastParts = () =>
  [...(forms.at(-1) ?? [])].map(
    ([name, value]) => `${name}=${typeof value === 'string' ? value : `${value.name} ${value.type}`}`,
  );

test('references of every form arrive under their positions, also when the login has to be renewed', async () => {
  setCloudToken('old');
  // Empty entries are skipped but keep their number, so the first picture becomes `ref-2`. The
  // ninth entry is no picture at all and would fail the upload if it were loaded.
  const refImages = [
    '',
    `data:image/PNG;base64,${png.toString('base64')}`,
    jpeg.toString('base64'),
    `${web.url}/photo`,
    join(folder, '参 考.jpeg'),
    `local-file://img?rel=${encodeURIComponent('参 考.jpeg')}`,
    '',
    '',
    'the ninth is not looked at',
  ];
  expect(await upload({ refImages, generationSize: ' 3:4 ' })).toMatchObject({ ok: true, compressed: false });
  // Title and size arrive trimmed, while the prompt keeps its leading blank.
  expect(lastParts()).toEqual([
    'category_id=2',
    'title=猫',
    'prompt_lang=en',
    'prompt_text= cat',
    'generation_size=3:4',
    'cover_image=creation.png image/png',
    'ref_images[]=ref-2.png image/png',
    'ref_images[]=ref-3.jpg image/jpeg',
    'ref_images[]=ref-4.jpg image/jpeg',
    'ref_images[]=ref-5.jpeg image/jpeg',
    'ref_images[]=ref-6.jpeg image/jpeg',
  ]);
});

test('a picture above the limit goes as a JPEG, and the result says so', async () => {
  // The cover is tiny here, so `compressed` can only stem from the reference.
  expect(await upload({ refImages: ['large.png'] })).toMatchObject({ ok: true, compressed: true });
  expect(lastParts().slice(4)).toEqual(['cover_image=creation.png image/png', 'ref_images[]=ref-1.jpg image/jpeg']);
});

// Each row spoils an otherwise valid request. The first has two faults and shows that the title is
// checked before the category.
test.each([
  { request: { title: ' ', categoryId: 0 }, error: '标题不能为空' },
  { request: { categoryId: 0 }, error: '请选择分类' },
  { request: { resultPath: 'gone.png' }, error: '本地图片文件不存在或已被删除' },
  { request: { resultPath: 'folder.png' }, error: '路径不是一个文件' },
  { request: { resultPath: 'a.gif' }, error: '仅支持 PNG / JPEG / WEBP 格式' },
  { request: { resultPath: 'broken.png' }, error: '图片格式无法解析，请检查文件是否损坏' },
  { request: { refImages: ['data:image/gif;base64,R0lG'] }, error: '参考图格式无法解析' },
  { request: { refImages: ['local-file://img?rel=gone.png'] }, error: '参考图文件不存在或已被删除' },
  { request: { refImages: [`${web.url}/gone`] }, error: '下载参考图失败或格式不支持' },
  { request: { refImages: [`${web.url}/cut`] }, error: expect.stringMatching(/^下载参考图失败：./) },
])('nothing is sent: $error', async ({ request, error }) => {
  expect(await upload(request)).toEqual({ ok: false, error });
  // Also holds for the rows with a bad reference: all pictures are loaded before the cloud is
  // asked.
  expect(forms).toEqual([]);
});

// For a 422 the first message of a field in `details` wins. Without any text in the body, the bare
// status is told.
test.each([
  { status: 403, body: { message: '已停用' }, error: '已停用' },
  { status: 422, body: { details: { title: ['太长', '重复'] } }, error: '太长' },
  { status: 422, body: { details: {} }, error: '参数校验失败' },
  { status: 500, body: { error: '存储已满' }, error: '存储已满' },
  { status: 502, body: undefined, error: 'HTTP 502' },
  { status: 0, body: undefined, error: expect.stringMatching(/^网络请求失败：./) },
])('status $status is told as $error', async ({ error, ...refusal }) => {
  answer = refusal;
  expect(await upload()).toEqual({ ok: false, error });
});

test('a login that cannot be renewed has ended', async () => {
  setCloudToken('revoked');
  expect(await upload()).toEqual({ ok: false, error: '登录已过期，请重新登录' });
  // The failed renewal has removed the login, so this second call already stops at the check in
  // `checkRequest`.
  expect(await upload()).toEqual({ ok: false, error: '未登录云端账号，无法上传' });
});
