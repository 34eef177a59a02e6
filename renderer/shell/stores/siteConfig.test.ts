/*
 * Runs the site configuration store against a page whose storage is a plain map and whose cloud
 * answers with the shared variable `answer`. One test starts from damaged stored values. The other
 * sends an answer that changes some parts, builds a second store from what the first one wrote,
 * and then lets a part disappear again.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, expect, test, vi } from 'vitest';
import { json, openTestPage, type TestPage } from '../testing';
import { useSiteConfigStore } from './siteConfig';

let page: TestPage;
/**
 * Read anew at each request, so a test may set it after the store exists and change it between two
 * fetches.
 */
let answer: unknown;

function open(stored: Record<string, string> = {}) {
  page = openTestPage(() => json(200, answer));
  // Storage must be filled before the store is created, because the store reads each key once
  // while it is set up.
  for (const [key, value] of Object.entries(stored)) page.stored.set(`site_config_${key}`, value);
  setActivePinia(createPinia());
  return useSiteConfigStore();
}
afterEach(() => vi.unstubAllGlobals());

test('without a word from the cloud the defaults hold, also over broken stored values', () => {
  const broken = { currency: '{"token":3,"credit":""}', payment: '{"wechat":"no"}', register: 'x', agreements: 'null' };
  expect(open(broken)).toMatchObject({
    labels: { token: '金币', credit: '积分' },
    payment: { wechat: true, tianque: true },
    register: { enabled: true },
    agreements: { register: { title: '注册协议', content: '' }, privacy: { title: '隐私协议', content: '' } },
    customerService: null,
  });
});

test('an answer replaces the parts it names, and they outlive a restart', async () => {
  const store = open({ currency: '{"token":"点数","credit":"积点"}', register: '{"enabled":false}' });
  expect(store.labelOf('credit')).toBe('积点');
  answer = {
    payment: { tianque: 1 },
    agreements: { register: { title: '条款', content: '<p>x</p>' } },
    customer_service: { title: ' 客服 ', image_url: ' http://x/y.png ' },
  };
  // `payment` names only `tianque`, so `wechat` turns false and 1 turns true; `register` is not
  // named and keeps its stored false.
  await store.fetch();
  const expected = {
    labels: { token: '金币', credit: '积分' }, // an answer without names resets them
    payment: { wechat: false, tianque: true },
    register: { enabled: false },
    agreements: { register: { title: '条款', content: '<p>x</p>' }, privacy: { title: '隐私协议', content: '' } },
    customerService: { title: '客服', image_url: 'http://x/y.png', project_key: null },
  };
  expect(store).toMatchObject(expected);
  setActivePinia(createPinia());
  expect(useSiteConfigStore()).toMatchObject(expected);

  // The title is blank once trimmed, which makes the whole card null and takes its key out of the
  // storage.
  answer = { customer_service: { title: ' ', image_url: 'x' } };
  await store.fetch();
  expect(store.customerService).toBeNull();
  expect(page.stored.has('site_config_customer_service')).toBe(false);
});
