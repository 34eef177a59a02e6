import { createHash } from 'node:crypto';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fromBuffer } from 'yauzl';
import { startTestCloud, type TestCloud } from './testing';

let cloud: TestCloud;
let token: string;
beforeEach(async () => {
  cloud = await startTestCloud();
  token = await cloud.signIn();
});
afterEach(() => cloud.stop());

// biome-ignore lint/suspicious/noExplicitAny: rows of many kinds
const ask = async (path: string): Promise<any> => (await cloud.ask(path, { token })).body;

test.each([
  ['/api/client/models', 'models', 10, 'id model_id name type provider_name provider_type'],
  [
    '/api/client/billing-rules',
    'billing_rules',
    9,
    'cloud_model_id model_id model_name model_type billing_type input_price output_price credit_per_call',
  ],
  [
    '/api/client/my-plans',
    'plans',
    2,
    'id plan_id plan_name description status source activated_at expires_at token_granted credit_granted quota_refill_cycle next_quota_refill_at quota_summary policies models',
  ],
  [
    '/api/client/plans',
    'plans',
    5,
    'id name description price currency duration_days token_quota credit_quota quota_refill_cycle models category category_id',
  ],
  [
    '/api/client/videos/tasks?per_page=20',
    'data',
    4,
    'id task_id provider_protocol model_id model_name sku_key sku_title status progress prompt negative_prompt estimated_credits credits_used error_message created_at request_params input_assets result',
  ],
  [
    '/api/client/videos/catalog',
    'models',
    3,
    'model_id display_name provider_protocol max_reference_images skus supported_modes supported_durations supported_resolutions supported_aspect_ratios',
  ],
  ['/api/public/creative-templates/categories', 'data', 3, 'id name description sort_order'],
  [
    '/api/public/creative-templates/list',
    'items',
    24,
    'id category_id category_name title description cover_image example_ref_images requires_ref_image default_size prompt_template variables sort_order updated_at',
  ],
  ['/api/public/inspiration/categories', 'data', 5, 'id name sort_order'],
  [
    '/api/public/inspiration/list',
    'items',
    40,
    'id title prompt_cn prompt_en category ref_images cover_image generation_size uploader_nickname',
  ],
  ['/api/client/balance-logs', 'data', 20, 'id balance_type change_type change_amount balance_after remark created_at'],
  ['/api/client/oem-channel/profile', 'projects', 2, 'project_key name commission_enabled commission_rate role'],
  [
    '/api/client/oem-channel/orders?per_page=45&order_status=paid',
    'data',
    37,
    'id order_no oem_project_name oem_project_key user plan amount commission_amount status paid_at',
  ],
  [
    '/api/client/oem-channel/commissions?per_page=45',
    'data',
    25,
    'id order_no oem_project_name oem_project_key buyer plan order_amount commission_amount status',
  ],
])('%s lists %s', async (path, key, count, fields) => {
  const rows = (await ask(path))[key];
  expect(rows).toHaveLength(count);
  expect(Object.keys(rows[0]).sort()).toEqual(fields.split(' ').sort());
  await cloud.control('POST /reset', { seed: 'empty' });
  expect((await ask(path))[key]).toEqual([]);
});

test.each([
  ['/api/public/creative-templates/list?category_id=3', 'items', 6],
  ['/api/public/creative-templates/list?search=海报', 'items', 7],
  ['/api/public/inspiration/list?category_id=2&search=LAKE', 'items', 9],
  ['/api/client/oem-channel/orders?keyword=团队年卡&oem_project_key=xinghe', 'data', 7],
  ['/api/client/oem-channel/commissions?keyword=buyer_1', 'data', 4],
])('pages of %s add up to its total', async (path, key, total) => {
  const first = await ask(`${path}&per_page=4`);
  const rows = [];
  for (let page = 1; page <= Math.ceil(total / 4); page++) {
    rows.push(...(await ask(`${path}&per_page=4&page=${page}`))[key]);
  }
  expect([first.total, rows.length, new Set(rows.map(({ id }) => id)).size]).toEqual([total, total, total]);
});

test('the balance log leads to the balances, with every kind of change', async () => {
  const entries = (await ask('/api/client/balance-logs?per_page=100')).data;
  const { balances } = await ask('/api/client/quotas');
  for (const type of ['token', 'credit']) {
    const own = entries.filter((entry: { balance_type: string }) => entry.balance_type === type);
    expect(own[0].balance_after).toBe(balances[type].total);
    for (const [index, entry] of own.slice(1).entries()) {
      expect(entry.balance_after).toBeCloseTo(own[index].balance_after - own[index].change_amount, 5);
      expect(entry.balance_after).toBeGreaterThanOrEqual(0);
    }
  }
  const kinds = entries.map(({ change_type, remark }: { change_type: string; remark: string }) =>
    change_type === 'usage' ? remark.split(' ')[0] : change_type,
  );
  expect([...new Set(kinds)].sort()).toEqual(
    [
      'chat',
      'image',
      'embedding',
      'matting',
      'video',
      'plan_grant',
      'redeem',
      'admin_adjust',
      'register_bonus',
      '充值',
    ].sort(),
  );
});

test('the channel summary adds up its paid orders', async () => {
  const { data } = await ask('/api/client/oem-channel/orders?per_page=100&order_status=paid');
  const now = new Date();
  const { summary } = await ask(
    `/api/client/oem-channel/summary?year=${now.getFullYear()}&month=${now.getMonth() + 1}`,
  );
  const total = data.reduce((sum: number, { amount }: { amount: number }) => sum + amount, 0);
  expect(summary.total_order_amount).toBeCloseTo(total, 4);
  expect(summary.month_order_amount).toBeLessThan(summary.total_order_amount);
});

test('the update feed names the size and digest of its file', async () => {
  const yaml = await (await cloud.fetch('/updates/latest.yml')).text();
  const [, name, sha512, size] = /url: (\S+)\n\s+sha512: (\S+)\n\s+size: (\d+)/.exec(yaml) ?? [];
  const file = Buffer.from(await (await cloud.fetch(`/updates/${name}`)).arrayBuffer());
  expect([file.length, createHash('sha512').update(file).digest('base64')]).toEqual([Number(size), sha512]);
});

test('both skill markets find a skill, and its archive holds it', async () => {
  const { data } = await ask(`/market-1/api/skills?keyword=${encodeURIComponent('周报')}`);
  expect(data).toMatchObject({ total: 1, skills: [{ slug: 'weekly-report' }] });
  const html = await (await cloud.fetch('/market-2/search?keyword=report')).text();
  expect(html).toMatch(/class="SkillCard_titleEn[^>]*>Weekly report<.*class="SkillCard_desc[^>]*>根据要点撰写周报</s);
  const link = new RegExp(`${new URL(cloud.url).host}(/bss/skills/[^"]+)`).exec(html)?.[1] ?? '';
  const archive = Buffer.from(await (await cloud.fetch(link)).arrayBuffer());
  const text = await new Promise((resolve, reject) => {
    fromBuffer(archive, { lazyEntries: false }, (error, zip) => {
      if (error) return reject(error);
      zip.on('entry', (entry) => {
        zip.openReadStream(entry, async (failure, stream) => {
          if (failure) return reject(failure);
          resolve(`${entry.fileName}\n${Buffer.concat(await stream.toArray())}`);
        });
      });
    });
  });
  expect(text).toMatch(/^weekly-report\/SKILL\.md\n---\nname: weekly-report\ndescription: 根据要点撰写周报\n/);
});
