import { randomBytes } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { localFileUrl } from '#common/localFile';
import { getProviderUsageStats } from '#main/records/usage';
import { startServer } from '#main/testing/httpServer';
import { drawn, json, PICTURE, type Reply, raw, SERVICE_KEY } from '#main/testing/imageService';
import { plainPicture } from '#main/testing/pictures';
import { holdTimers } from '#main/testing/timers';
import { useImageStudio } from '../testing';
import { LOST_ANSWER } from '../transport/requests';

const studio = useImageStudio();
const base64 = PICTURE.toString('base64');
const params = (given: Record<string, string>) => Object.entries(given).map(([name, value]) => ({ name, value }));
const sentFields = (index = 0) => JSON.stringify(studio.service.requests[index]?.fields);

test('asks for the resolved pixels, and records the tokens that the service reports', async () => {
  studio.service.replies = [
    json({ data: [{ b64_json: base64 }], usage: { prompt_tokens: 3, output_tokens: 6, total_tokens: 9 } }),
  ];
  await studio.draw({ modelId: 'flux#@某家', size: '16:9' });
  expect(studio.service.requests).toMatchObject([
    { path: '/v1/images/generations', headers: { authorization: `Bearer ${SERVICE_KEY}`, connection: 'close' } },
  ]);
  expect(sentFields()).toBe(
    '{"model":"flux","prompt":"一只猫","n":1,"size":"2048x1152","quality":"auto","response_format":"b64_json"}',
  );
  const usage = { model: 'flux', prompt_tokens: 3, completion_tokens: 6, total_tokens: 9 };
  expect(getProviderUsageStats(studio.providerId)?.models).toMatchObject([usage]);
});

test("the user's parameters and patch act on JSON and on forms", async () => {
  studio.useProvider({
    custom_params: params({ n: '002', 'a.b': '[1]', on: ' true', skipped: '', blank: ' ', odd: '1e3', seed: '1' }),
    request_override_patch: { size: null, seed: 7, mask: 'x', response_format: 'url' },
  });
  studio.service.otherwise = drawn;
  await studio.draw({ modelId: 'GPT-Image-2' });
  await studio.draw({ modelId: 'gpt-image-2', refImages: [base64] });
  expect([sentFields(0), sentFields(1)]).toEqual([
    '{"model":"GPT-Image-2","prompt":"一只猫","n":2,"size":null,"quality":"auto","a.b":[1],"on":true,"blank":"","odd":"1e3","seed":7,"mask":"x"}',
    '{"model":"gpt-image-2","prompt":"一只猫","n":"2","size":"2048x2048","quality":"auto","a.b":"[1]","on":"true","blank":"","odd":"1e3","seed":"7"}',
  ]);
});

test('references of every form arrive in their order, with the mask behind them', async () => {
  writeFileSync(join(studio.dataDir, '参考 图.dat'), PICTURE);
  const rubbish = randomBytes(200_000);
  studio.service.replies = [raw('from the web', 'image/JPG; q=1'), drawn];
  const refImages = [
    `data:image/webp;base64,${btoa('small')}`,
    `${studio.service.url}/reference`,
    localFileUrl({ rel: '参考 图.dat' }),
    rubbish.toString('base64'),
  ];
  const record = await studio.draw({ refImages, mask: `data:image/png;base64,${btoa('mask')}` });
  expect(record).toMatchObject({ status: 'done', ref_images: refImages });
  const { path, files = [] } = studio.service.requests[1] ?? {};
  expect(path).toBe('/v1/images/edits');
  expect(files.map(({ name, filename, type, bytes }) => [name, filename, type, bytes.toString('base64')])).toEqual([
    ['image', 'ref.jpg', 'image/webp', btoa('small')],
    ['image', 'ref.jpg', 'image/jpeg', btoa('from the web')],
    ['image', 'ref.png', 'image/png', base64],
    ['image', 'ref.png', 'image/png', refImages[3]],
    ['mask', 'mask.png', 'image/png', btoa('mask')],
  ]);
});

test('only references that are refused as repeats go once more, as a list', async () => {
  const message = "Duplicate parameter: 'image'. You provided multiple values for this parameter.";
  studio.service.replies = [json({ error: { message, type: 'invalid_request_error' } }, 400), drawn];
  expect(await studio.draw({ refImages: [base64, base64], mask: btoa('mask') })).toMatchObject({ status: 'done' });
  const names = studio.service.requests.map(({ files }) => files.map(({ name }) => name).join());
  expect(names).toEqual(['image,image,mask', 'image[],image[],mask']);
  expect(sentFields(1)).toBe(sentFields(0));
  studio.service.replies = [json({ error: { message: "Invalid parameter: 'image'" } }, 400), drawn];
  expect(await studio.draw({ refImages: [base64, base64] })).toMatchObject({ status: 'error' });
});

test('a mask for a GPT image model is as transparent as it is bright, and any other stays as it is', async () => {
  const shades = Buffer.from([0, 100, 255]);
  const mask = await sharp(shades, { raw: { width: 3, height: 1, channels: 1 } })
    .png()
    .toBuffer();
  studio.service.replies = [drawn];
  await studio.draw({ modelId: 'gpt-image-1', refImages: [base64], mask: mask.toString('base64') });
  const sent = await sharp(studio.service.requests[0]?.files[1]?.bytes).raw().toBuffer();
  expect([...sent]).toEqual([...shades].flatMap((shade) => [shade, shade, shade, 255 - shade]));

  studio.service.replies = [drawn];
  await studio.draw({ refImages: [base64], mask: mask.toString('base64') });
  expect(studio.service.requests[1]?.files[1]?.bytes).toEqual(mask);
});

test('large references become upright JPEGs on white, and the mask follows the first', async () => {
  const noise = (width: number, height: number, channels: 3 | 4) =>
    sharp(randomBytes(width * height * channels), { raw: { width, height, channels } });
  const transparent = { right: 1800, bottom: 1300, background: { r: 0, g: 0, b: 0, alpha: 0 } };
  const pictures = await Promise.all([
    noise(200, 200, 4).extend(transparent).withMetadata({ orientation: 6 }).png().toBuffer(),
    noise(1000, 800, 3).png().toBuffer(),
  ]);
  studio.service.replies = [drawn];
  await studio.draw({ refImages: pictures.map((bytes) => bytes.toString('base64')), mask: base64 });
  const sent = studio.service.requests[0]?.files.map(({ bytes }) => sharp(bytes)) ?? [];
  expect(await Promise.all(sent.map((image) => image.metadata()))).toMatchObject([
    { format: 'jpeg', width: 768, height: 1024 },
    { format: 'jpeg', width: 768, height: 614 },
    { format: 'png', width: 768, height: 1024 },
  ]);
  expect((await sent[0]?.raw().toBuffer())?.at(-1)).toBe(255);
});

test('a small photo keeps its format, and goes upright and without what the camera noted', async () => {
  const photo = plainPicture(200, 100, 'teal').withExif({ IFD3: { GPSLatitudeRef: 'N' } });
  const bytes = await photo.withMetadata({ orientation: 6 }).jpeg().toBuffer();
  studio.service.replies = [drawn];
  await studio.draw({ refImages: [bytes.toString('base64')] });
  const { exif, ...sent } = await sharp(studio.service.requests[0]?.files[0]?.bytes).metadata();
  expect(exif).toBeUndefined();
  expect(sent).toMatchObject({ format: 'jpeg', width: 100, height: 200 });
});

test('small references go as types that services take, whatever they are called', async () => {
  const picture = plainPicture(60, 40, 'teal');
  const files = await Promise.all([picture.gif().toBuffer(), picture.avif().toBuffer(), picture.webp().toBuffer()]);
  studio.service.replies = [drawn];
  await studio.draw({ refImages: files.map((bytes) => `data:image/png;base64,${bytes.toString('base64')}`) });
  const sent = studio.service.requests[0]?.files ?? [];
  expect(sent.map(({ type }) => type)).toEqual(['image/jpeg', 'image/jpeg', 'image/webp']);
  const formats = await Promise.all(sent.map(async ({ bytes }) => (await sharp(bytes).metadata()).format));
  expect(formats).toEqual(['jpeg', 'jpeg', 'webp']);
});

test('a reference that cannot be read fails the picture before anything is submitted', async () => {
  writeFileSync(join(studio.dataDir, 'notes.png'), 'no picture');
  const url = `${studio.service.url}/gone`;
  for (const [reference, error] of [
    [localFileUrl({ rel: 'gone.png' }), '参考图文件不存在或已被删除'],
    [localFileUrl({ p: join(studio.dataDir, 'notes.png') }), '参考图格式无法解析'],
    [url, `参考图下载失败 HTTP 418: ${url}`],
  ] as const) {
    expect(await studio.draw({ refImages: [reference] })).toMatchObject({ error, raw_request: '' });
  }
  expect(studio.service.requests).toMatchObject([{ path: '/gone' }]);
});

const cutOff: Reply = (response) => response.destroy();
const halfSent: Reply = (response) => response.write('{"data":', () => response.destroy());
const terse = { error: { message: '不行', type: 'invalid_request_error', code: 'moderation' } };

test.each<[why: string, reply: Reply, attempts: number, error: string | RegExp]>([
  ['an overloaded service', raw('', 'text/plain', 503), 3, 'Image API error 503: HTTP 503'],
  ['a rate limit', json({ message: '慢点' }, 429), 3, 'Image API error 429: 慢点'],
  ['a broken connection', cutOff, 1, LOST_ANSWER],
  ['a proxy that gave up waiting', json({ error: '超时' }, 504), 1, LOST_ANSWER],
  ['a gateway that gave up waiting', raw('', 'text/plain', 524), 1, LOST_ANSWER],
  ['a proxy that lost the service', raw('<html>', 'text/html', 502), 1, LOST_ANSWER],
  ['a relay that names its trouble', json({ error: '上游拒绝' }, 502), 1, 'Image API error 502: 上游拒绝'],
  ['a fault of the service', json({ error: '内部错误' }, 500), 1, 'Image API error 500: 内部错误'],
  ['a terse refusal', json(terse, 400), 1, `Image API error 400: 不行 | raw: ${JSON.stringify(terse)}`],
  [
    'a refusal that names the network',
    raw('fetch failed'.repeat(50), 'text/plain', 403),
    1,
    /\(truncated, total 600 chars\)$/,
  ],
  ['rubbish', raw('<html>'), 1, /^Image API 响应解析失败：/],
  ['megabytes of rubbish', raw(`{"a":"${'x'.repeat(2_000_000)}`), 1, /^Image API 响应解析失败：.*JSON/],
  ['half an answer', halfSent, 1, LOST_ANSWER],
  ['no pictures', json({ data: [] }), 1, 'No image data in response'],
])('%s leaves its reason and the request', async (_why, reply, attempts, error) => {
  studio.service.otherwise = reply;
  const record = await studio.draw();
  expect(record.error).toMatch(error);
  expect(JSON.parse(record.raw_request)).toMatchObject({ channel: 'custom', body: { prompt: '一只猫' } });
  expect(studio.service.requests).toHaveLength(attempts);
  expect(studio.pauses.map((ms) => ms - (ms % 500))).toEqual([1500, 3000].slice(0, attempts - 1));
});

test('an order whose answer does not come in time is not sent again', async () => {
  holdTimers();
  studio.service.otherwise = () => void vi.advanceTimersByTime(500);
  expect((await studio.draw({}, { answerMs: 500 })).error).toBe(LOST_ANSWER);
  expect([studio.service.requests.length, studio.pauses]).toEqual([1, []]);
});

test('an order that has reached nobody is sent again, and a form is whole in every attempt', async () => {
  studio.service.otherwise = (response, { files }) => response.writeHead(503).end(`${files[0]?.bytes.length}`);
  expect((await studio.draw({ refImages: [base64] })).error).toBe(`Image API error 503: ${PICTURE.length}`);
  const closed = await startServer(() => {});
  closed.stop();
  studio.useProvider({ api_base: closed.url });
  studio.pauses = [];
  expect((await studio.draw()).error).toMatch(/^fetch failed \[ECONNREFUSED\]/);
  expect(studio.pauses).toHaveLength(2);
});

test('no key and no picture stands in a record, an event or the log', async () => {
  const second = 'second-key-0123456789';
  const data = 'QUJD'.repeat(342);
  studio.useProvider({
    custom_params: params({ API_KEY: second, token: SERVICE_KEY }),
    request_override_patch: { extra: [{ Image: `data:image/png;base64,${data}` }], init_image: data },
  });
  const echo = `${second} ${SERVICE_KEY.replace('/', '\\/')} `.padEnd(480, '.') + SERVICE_KEY;
  studio.service.otherwise = raw(echo, 'text/plain', 500);
  const records = [await studio.draw(), await studio.draw({ refImages: [base64] })];
  expect(JSON.stringify([records, studio.window.pushed, studio.logged])).not.toMatch(/0123456789/);
  const [plain, form] = records.map(({ raw_request }) => JSON.parse(raw_request));
  expect(plain.headers.Authorization).toBe('Bearer sk-01234***mnop');
  expect(plain.body).toMatchObject({
    API_KEY: 'second-k***6789',
    extra: [{ Image: expect.stringMatching(/^<dataURI image\/png, 1026 bytes, sha256:[0-9a-f]{12}>$/) }],
    init_image: expect.stringMatching(/^<base64, 1026 bytes, /),
  });
  const file = { name: 'image', kind: 'file', filename: 'ref.png', mime: 'image/png', bytes: PICTURE.length };
  expect(form.body.parts[6]).toMatchObject(file);
  expect(JSON.stringify(form)).not.toContain(data);
});
