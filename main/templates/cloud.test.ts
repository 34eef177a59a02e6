import { randomBytes } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import sharp from 'sharp';
import { afterAll, beforeEach, expect, test, vi } from 'vitest';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { sendJson, startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { inspirationOperations as inspirations, creativeTemplateOperations as templates } from './operations';

vi.mock('#main/core/installation/runtimeConfig', () => ({ getRuntimeConfig: () => ({ apiDomain: cloud.url }) }));
vi.mock('#main/core/installation/application', async (original) => {
  const real = await original<typeof import('#main/core/installation/application')>();
  return { ...real, applicationRoot: () => shippedRoot ?? real.applicationRoot() };
});

const dataDir = useTemporaryUserData();
let shippedRoot: string | undefined;
/** One for each request to come */
let answers: [status: number, body: unknown][];
let asked: { address: string; body: Response }[];

const cloud = await startServer(async (request, response) => {
  const headers = { 'Content-Type': request.headers['content-type'] ?? '' };
  asked.push({ address: `${request.method} ${request.url}`, body: new Response(await buffer(request), { headers }) });
  sendJson(response, ...(answers.shift() ?? [599, 'No test expected this request']));
});
afterAll(() => cloud.stop());
beforeEach(() => {
  answers = [];
  asked = [];
  setCloudToken('token');
});

const picture = (bytes: Buffer, type = 'png') => `data:image/${type};base64,${bytes.toString('base64')}`;
const create = (data: object = {}) =>
  templates.create({ category_id: templates.createCategory({}).id, title: ' 猫 ', prompt_template: '{{a}}', ...data });
const submit = (templateId: string) => templates.submitToCloud({ templateId, cloudCategoryId: 2 });

test('published templates come with whole web addresses, and with no paths', async () => {
  const example_ref_images = ['/a.png', 'b.png', 'C:\\c.png', 'file:///d.png', 7, 'data:image/png;base64,AA'];
  const item = { id: '3', category: { id: 2, name: '海报' }, cover_image: '../e.png', example_ref_images };
  answers = [
    [200, { items: [item] }],
    [200, item],
  ];
  const found = await templates.cloudList({ categoryId: 2, search: '猫 &' });
  expect(found).toMatchObject({ total: 1, page: 1, pageSize: 24 });
  expect(found.items[0]).toMatchObject({
    id: 3,
    category_name: '海报',
    cover_image: '',
    example_ref_images: [`${cloud.url}/a.png`, 'data:image/png;base64,AA'],
  });
  expect(await templates.cloudGet('../3')).toEqual(found.items[0]);
  expect(asked.map(({ address }) => address)).toEqual([
    'GET /api/public/creative-templates/list?page=1&per_page=24&category_id=2&search=%E7%8C%AB+%26',
    'GET /api/public/creative-templates/..%2F3',
  ]);
});

test('a list that the cloud does not know is empty; other errors are failures', async () => {
  answers = [404, 404, 500, 404, 500, 503].map((status) => [status, { error: '坏了' }]);
  answers.push([200, undefined]);
  expect(await templates.cloudCategories()).toEqual([]);
  expect(await templates.cloudList({ page: 2 })).toEqual({ items: [], total: 0, page: 2, pageSize: 24 });
  await expect(templates.cloudList()).rejects.toThrow('HTTP 500: {"error":"坏了"}');
  await expect(templates.cloudGet(1)).rejects.toThrow('HTTP 404');
  await expect(inspirations.fetchOnlineInspirations()).rejects.toThrow('HTTP 503');
  await expect(templates.cloudList()).rejects.toThrow('服务器返回了无效的响应');
});

test('the square is asked by the id of a category, where the cloud knows its name', async () => {
  const categories = {
    data: [
      { id: 0, name: '无' },
      { id: 4, name: '设计' },
    ],
  };
  const list = { items: [{ id: 9, category: { name: '设计' }, ref_images: ['', '/a.png'] }], total: 43 };
  answers = [categories, list, categories, list].map((body) => [200, body]);
  expect(await inspirations.fetchOnlineInspirations({ category: '设计' })).toMatchObject({
    items: [{ id: 'custom-9', category: '设计', ref_image: `${cloud.url}/a.png`, cover_image: undefined }],
    total: 43,
    categories: ['设计'],
  });
  await inspirations.fetchOnlineInspirations({ category: '无', page: 2 });
  expect([asked[1]?.address.split('?')[1], asked[3]?.address.split('?')[1]]).toEqual([
    'page=1&per_page=40&category_id=4',
    'page=2&per_page=40',
  ]);
});

test('the shipped list is searched and paged', async () => {
  const items = Array.from({ length: 46 }, (_, n) => ({
    id: `ernie-${n}`,
    category: n ? '风景' : '人物',
    tags: [n ? 'Cat' : ''],
  }));
  mkdirSync(join(dataDir, 'resources'));
  writeFileSync(join(dataDir, 'resources', 'inspirations.json'), JSON.stringify(items));
  shippedRoot = dataDir;
  const found = await inspirations.listInspirations({ search: 'cAT', page: 3 });
  shippedRoot = undefined;
  expect(found).toEqual({ items: items.slice(41), total: 45, categories: ['人物', '风景'] });
  expect([await inspirations.getInspiration('ernie-3'), await inspirations.getInspiration('x')]).toEqual([
    items[3],
    null,
  ]);
});

test('a submission is sent whole again after a 401, with its large picture compressed', async () => {
  const noise = await sharp(randomBytes(1700 * 1700 * 3), { raw: { width: 1700, height: 1700, channels: 3 } })
    .png()
    .toBuffer();
  const { id } = await create({
    cover_image: picture(noise),
    example_ref_images: [picture(Buffer.from('small'), 'webp')],
    source_inspiration_id: 'custom-12',
  });
  answers = [
    [401, {}],
    [200, { token: 'renewed' }],
    [200, { cloud_template_id: 7 }],
  ];
  expect(await submit(id)).toMatchObject({ ok: true, compressed: true });
  const parts = [...((await asked[2]?.body.formData()) ?? [])];
  expect(parts.map(([name, value]) => (typeof value === 'string' ? name : `${name}=${value.name}`)).join(' ')).toBe(
    'local_template_id category_id title description requires_ref_image default_size prompt_template variables ' +
      'source_type cover_image=cover.jpg example_ref_images[]=ref-1.webp',
  );
  expect(templates.get(id)).toMatchObject({ cloud_template_id: 7, submission_status: 'pending' });
});

test('a picture that cannot be sent is named, and nothing is sent', async () => {
  const example_ref_images = [picture(Buffer.from('a')), picture(Buffer.from('b'), 'gif')];
  const { id } = await create({ example_ref_images });
  expect(await submit(id)).toEqual({ ok: false, error: '示例参考图 2：图片仅支持 PNG / JPEG / WEBP 格式' });
  expect(asked).toEqual([]);
});

test.each([
  [403, {}, '当前账号未开启灵感投稿权限', ''],
  [409, { submission_status: 'approved' }, '该模板已投稿，请等待审核或刷新状态', 'approved'],
  [422, { details: { title: ['标题过长'] } }, '标题过长', ''],
  [422, { error: 'x' }, '参数校验失败', ''],
  [502, 'Bad gateway', 'HTTP 502', ''],
  [200, undefined, '服务器返回了无效的响应', ''], // of a network that answers in the cloud's place
])('a submission answered with %i %j says %s', async (status, body, error, state) => {
  const { id } = await create();
  answers = [[status, body]];
  expect(await submit(id)).toMatchObject({ ok: false, error });
  expect(templates.get(id)?.submission_status).toBe(state);
});

test('states are asked for a hundred at most, and a withdrawal keeps the cloud id', async () => {
  const { id } = await create();
  const rejected = {
    local_template_id: id,
    cloud_template_id: 7,
    submission_status: 'rejected',
    reject_reason: '太模糊',
  };
  answers = [
    [200, { items: [{ local_template_id: 'gone' }, rejected] }],
    [204, undefined],
  ];
  expect(await templates.syncSubmissionStatus([' '])).toEqual({ ok: true, items: [] });
  await templates.syncSubmissionStatus([id, id, ...Array.from({ length: 150 }, (_, index) => String(index))]);
  expect(await asked[0]?.body.json()).toHaveProperty('ids.length', 100);
  expect(templates.get(id)).toMatchObject({ submission_status: 'rejected', submission_reject_reason: '太模糊' });

  await templates.withdrawSubmission(id);
  expect(templates.get(id)).toMatchObject({
    submission_status: 'withdrawn',
    submission_reject_reason: '',
    cloud_template_id: 7,
  });
  setCloudToken(null);
  expect(await templates.withdrawSubmission(id)).toEqual({ ok: false, error: '未登录云端账号' });
});
