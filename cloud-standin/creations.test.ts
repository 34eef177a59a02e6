/*
 * Runs video tasks, reference uploads, cut-outs, template submissions and inspirations over HTTP
 * against a test cloud. Each test gets a new cloud and a new token from the hook before it, so
 * balances, counters and submissions do not carry over. Time is steered instead of waited for:
 * jobs start out lasting an hour, and a test sets their duration to 0 when they should be
 * finished. Other conditions, such as missing rights, low balances or an approval, are also set
 * through the control interface, and the results are then read as a client would read them.
 */
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from './testing';

let cloud: TestCloud;
let token: string;
beforeEach(async () => {
  cloud = await startTestCloud();
  // An hour is far longer than a test runs, so no job finishes until a test sets its time to 0.
  await cloud.control('PATCH /timing', { video_ms: 3_600_000, matting_ms: 3_600_000 });
  token = await cloud.signIn();
});
afterEach(() => cloud.stop());

const credit = async (): Promise<number> =>
  (await cloud.ask('/api/client/quotas', { token })).body.balances.credit.total;

/**
 * Twice as tall as wide, so that swapped sides would show: size 16 gives 16 by 32.
 */
function picture(background: string, size = 16): Promise<Buffer> {
  return sharp({ create: { width: size, height: size * 2, channels: 3, background } })
    .png()
    .toBuffer();
}

/**
 * Strings become plain fields, pairs become files and undefined is left out. An empty string is
 * still sent, which the empty description of the template below relies on.
 */
function formOf(fields: Record<string, string | [bytes: Uint8Array, name: string] | undefined>): FormData {
  const form = new FormData();
  for (const [name, value] of Object.entries(fields)) {
    if (typeof value === 'string') form.append(name, value);
    else if (value) form.append(name, new File([value[0] as Uint8Array<ArrayBuffer>], value[1]));
  }
  return form;
}

const VIDEO = {
  sku_key: 'seedance-lite-text_to_video-5-720p',
  prompt: '海浪',
  mode: 'text_to_video',
  duration_seconds: 5,
  resolution: '720p',
  aspect_ratio: '16:9',
};
const TASKS = '/api/client/videos/tasks';

test('a video is made, charged and served in ranges', async () => {
  const before = await credit();
  const { task } = (await cloud.ask(TASKS, { token, body: VIDEO })).body;
  expect(task).toMatchObject({ status: 'pending', estimated_credits: 10, credits_used: 0, result: null });
  const { task: other } = (await cloud.ask(TASKS, { token, body: VIDEO })).body;
  // The second task is cancelled while it is still pending, so only the first can be charged once
  // the time is set to 0.
  const cancel = () => cloud.ask(`${TASKS}/${other.id}/cancel`, { token, method: 'POST' });
  expect((await cancel()).body.task.status).toBe('canceled');

  await cloud.control('PATCH /timing', { video_ms: 0 });
  // Read before anyone asks for the task again: the charge must follow from the elapsed time
  // alone. One video costs 10, so a charge for the cancelled one would show as 20.
  expect(await credit()).toBe(before - 10);
  const done = (await cloud.ask(`${TASKS}/${task.id}/refresh`, { token, method: 'POST' })).body.task;
  expect(done).toMatchObject({ status: 'completed', progress: 100, credits_used: 10 });
  // In an MP4 the first four bytes are the length of the first box and the next four its type,
  // "ftyp". Both ends of a range are included, so 4-7 is four bytes.
  const part = await fetch(done.result.storage_url, { headers: { Range: 'bytes=4-7' } });
  expect([part.status, part.headers.get('content-type'), await part.text()]).toEqual([206, 'video/mp4', 'ftyp']);
  expect(part.headers.get('content-range')).toBe(`bytes 4-7/${done.result.file_size}`);
  // The cancelled task is not counted. The month stands at 8 after one video, so 7 were used
  // before the test.
  expect((await cloud.ask('/api/client/quotas', { token })).body.usage_counters).toMatchObject({
    video_quota_per_day: { used: 1, limit: 10 },
    video_quota_per_month: { used: 8, limit: 100 },
  });
});

// Each case lacks one thing. The monthly limit of 7 equals what is already used, and 5 in the
// wallet with 4 in the plan makes 9, one less than the price of 10.
test.each([
  { why: 'no right', account: { rights: { allow_ai_video: false } }, answer: [403, '当前账号未开通 AI 视频'] },
  { why: 'no quota', account: { rights: { video_quota_per_month: 7 } }, answer: [403, '本月的视频额度已用完'] },
  {
    why: 'little balance',
    account: { wallet: { credit: 5 }, plan: { credit: 4 } },
    answer: [402, '积分余额不足，请充值后再试'],
  },
  { why: 'an unknown price', account: {}, body: { sku_key: 'none' }, answer: [422, '所选视频规格不存在'] },
])('refuses a video with $why', async ({ account, body, answer }) => {
  await cloud.control('PATCH /account', account);
  const refused = await cloud.ask(TASKS, { token, body: { ...VIDEO, ...body } });
  expect([refused.status, refused.body.error]).toEqual(answer);
});

test('an uploaded reference comes back byte for byte, with the type of its bytes', async () => {
  // PNG bytes under a .jpg name: the served type below can only be right if it comes from the
  // bytes.
  const bytes = await picture('#336699');
  const body = formOf({ file: [bytes, '照片.jpg'], asset_type: 'image' });
  const { asset } = (await cloud.ask('/api/client/videos/reference-assets', { token, body })).body;
  expect(asset).toMatchObject({ asset_type: 'image', original_name: '照片.jpg' });
  const served = await fetch(asset.url);
  expect(served.headers.get('content-type')).toBe('image/png');
  expect(Buffer.from(await served.arrayBuffer()).equals(bytes)).toBe(true);
});

/** A BMP of one colour, 24 bits a pixel. */
function bmpOf(width: number, height: number): Buffer {
  // The header takes 54 bytes, 14 for the file and 40 for the picture. Rows of a BMP are padded to
  // a multiple of four bytes, which is not done here, so width * 3 must be divisible by 4; a width
  // of 20 gives 60.
  const bytes = Buffer.alloc(54 + width * 3 * height, 0x80);
  // Header fields that are not written below, such as the compression, have to be 0.
  bytes.fill(0, 0, 54);
  bytes.write('BM');
  // In order: file size, where the pixels begin, length of the picture header, width and height.
  for (const [offset, value] of [
    [2, bytes.length],
    [10, 54],
    [14, 40],
    [18, width],
    [22, height],
  ] as const) {
    bytes.writeUInt32LE(value, offset);
  }
  // One colour plane, then 24 bits a pixel.
  bytes.writeUInt16LE(1, 26);
  bytes.writeUInt16LE(24, 28);
  return bytes;
}

test.each([
  { kind: 'PNG', make: () => picture('#884422', 20), size: [20, 40] },
  { kind: 'BMP', make: async () => bmpOf(20, 12), size: [20, 12] },
])('a cut-out of a $kind keeps its size and has a transparent ground', async ({ make, size }) => {
  const before = await credit();
  const body = formOf({ image: [await make(), 'photo.jpg'] });
  const { task_id } = (await cloud.ask('/api/gateway/matting/segment', { token, body })).body;
  const status = async () => (await cloud.ask(`/api/gateway/matting/status/${task_id}`, { token })).body;
  // An exact comparison, so an unfinished job may not carry a result yet.
  expect(await status()).toEqual({ status: 'processing' });
  await cloud.control('PATCH /timing', { matting_ms: 0 });
  const { result } = await status();
  const { data, info } = await sharp(Buffer.from(await (await fetch(result.image_url)).arrayBuffer()))
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Four bytes a pixel with alpha last. In a picture 20 wide, the pixel at (10, 20) has its alpha
  // at (20 * 20 + 10) * 4 + 3 = 1643.
  const alphaAt = (x: number, y: number) => data[(y * info.width + x) * 4 + 3];
  expect([info.width, info.height]).toEqual(size);
  // The corner lies outside the ellipse that is kept, the middle inside it.
  expect([alphaAt(0, 0), alphaAt(info.width / 2, info.height / 2)]).toEqual([0, 255]);
  const quota = (await cloud.ask('/api/gateway/matting/quota', { token })).body;
  expect(quota).toMatchObject({ used_this_month: 13, credit_per_call: 0.5, current_credit_balance: before - 0.5 });
});

const SUBMIT = '/api/client/creative-templates/submit';

test('a submitted template waits for its review and then stands in the public list', async () => {
  const submit = async () =>
    cloud.ask(SUBMIT, {
      token,
      body: formOf({
        ...{ local_template_id: 'local-1', category_id: '2', title: '雨天海报', description: '' },
        ...{ requires_ref_image: '0', default_size: '3:4', prompt_template: '{{city}}的雨', variables: '[]' },
        ...{ source_type: 'manual', cover_image: [await picture('#112233'), 'cover.png'] as [Buffer, string] },
      }),
    });
  const found = async () =>
    (await cloud.ask(`/api/public/creative-templates/list?search=${encodeURIComponent('雨天')}`)).body;
  const { body: submitted } = await submit();
  expect(submitted.submission_status).toBe('pending');
  // A repeat under the same local id conflicts while the first is pending, and it answers with the
  // body of the first.
  expect(await submit()).toMatchObject({ status: 409, body: submitted });
  expect((await found()).total).toBe(0);

  // Plays the reviewer; only after this may the public search find the template.
  await cloud.control('POST /submissions/local-1', { submission_status: 'approved' });
  expect((await found()).items).toMatchObject([{ id: submitted.cloud_template_id, title: '雨天海报' }]);
  const body = { ids: ['local-1', 'unknown'] };
  const { items } = (await cloud.ask('/api/client/creative-templates/status-batch', { token, body })).body;
  // The lengths must agree as well, so the unknown id has to be missing from the answer.
  expect(items).toMatchObject([{ local_template_id: 'local-1', submission_status: 'approved' }]);

  // Withdrawing takes the template off the public list and frees its local id, so the next
  // submission gets 200 and not 409.
  await cloud.ask('/api/client/creative-templates/local-1/submit', { token, method: 'DELETE' });
  expect((await found()).total).toBe(0);
  expect((await submit()).status).toBe(200);
});

test('an inspiration appears when it is submitted, with the right to do so', async () => {
  const submit = async () =>
    cloud.ask('/api/client/inspirations', {
      token,
      body: formOf({
        ...{ category_id: '5', title: '纸上鲸鱼', prompt_lang: 'cn', prompt_text: '折纸鲸鱼' },
        cover_image: [await picture('#abcdef'), 'cover.png'],
        'ref_images[]': [await picture('#fedcba'), 'ref-3.png'],
      }),
    });
  const { id } = (await submit()).body;
  // Only the first item is looked at, so the new inspiration has to head the list.
  const [item] = (await cloud.ask('/api/public/inspiration/list')).body.items;
  expect(item).toMatchObject({
    id,
    prompt_cn: '折纸鲸鱼',
    uploader_nickname: '小演',
    category: { id: 5, name: '创意' },
  });
  expect(item.ref_images).toHaveLength(1);

  await cloud.control('PATCH /account', { rights: { inspiration_uploader: false } });
  const text = '当前账号未开启灵感投稿权限';
  expect(await submit()).toEqual({ status: 403, body: { error: text, message: text } });
  // One byte more than 5 MiB. The other fields are missing, so the size has to be refused before
  // they are.
  const large = formOf({ cover_image: [new Uint8Array(5 * 1024 * 1024 + 1), 'large.png'] });
  // Without the right given back, the 403 from above could hide the 413.
  await cloud.control('PATCH /account', { rights: { inspiration_uploader: true } });
  expect((await cloud.ask('/api/client/inspirations', { token, body: large })).status).toBe(413);
});
