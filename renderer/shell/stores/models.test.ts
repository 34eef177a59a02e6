/*
 * Checks how the list of pickable models is put together from the cloud account and the user's own
 * services, and how cloud models are keyed and labelled. The account store is real but filled by
 * hand through signIn, while the back end is a mock that hands out queued answers in the order of
 * the calls. A fresh Pinia for each test keeps accounts and lists from carrying over.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import type { CloudModel } from '#common/cloud/account';
import { useCloudAuthStore } from './cloudAuth';
import { useModelStore } from './models';

const model = (model_id: string, provider_name = '', name = '', type = 'chat') =>
  ({ id: 1, model_id, provider_name, name, type }) as CloudModel;

/**
 * Shared by the tests and not reset here, so each test has to use up the answers that it queues.
 */
const invoke = vi.fn();
let account: ReturnType<typeof useCloudAuthStore>;
let store: ReturnType<typeof useModelStore>;
beforeEach(() => {
  vi.stubGlobal('api', { model: { invoke } });
  setActivePinia(createPinia());
  account = useCloudAuthStore();
  store = useModelStore();
});

function signIn(models: CloudModel[], allow_custom_provider = false) {
  account.isLoggedIn = true;
  account.models = models;
  account.permissions = { ...account.permissions, allow_custom_provider };
}

test('the list follows the sign-in, the rights and the catalogue', async () => {
  invoke.mockResolvedValueOnce([{ id: 'own', name: 'Own', models: ['x'] }]);
  await store.fetchProviders();
  const ids = () => store.providers.map(({ id }) => id);
  expect(ids()).toEqual([]);
  signIn([model('m')]);
  expect(ids()).toEqual(['cloud:default']);
  // The service is loaded but not listed without the right to it, so the label falls back to the
  // bare model id.
  expect(store.formatModelLabel('own', 'x')).toBe('x');
  signIn([model('m')], true);
  expect(ids()).toEqual(['cloud:default', 'own']);
  expect(store.formatModelLabel('own', 'x')).toBe('Own / x');
  signIn([], true);
  expect(ids()).toEqual(['own']);
});

test('a service that is added, changed or deleted changes the list, unless the back end refuses', async () => {
  signIn([], true);
  const names = () => store.providers.map(({ name }) => name);
  const service = { name: '', type: 'openai', api_base: '', api_key: '' } as const;
  invoke.mockResolvedValueOnce({ id: '1', name: 'one' }).mockResolvedValueOnce({ id: '2', name: 'two' });
  await store.createProvider(service);
  await store.createProvider(service);
  invoke.mockResolvedValueOnce({ id: '1', name: 'changed' });
  await store.updateProvider('1', {});
  // An update keeps a record's place: new services come first, so the list was two, one before
  // "one" became "changed".
  expect(names()).toEqual(['two', 'changed']);
  invoke.mockRejectedValueOnce(new Error('no'));
  await expect(store.deleteProvider('2')).rejects.toThrow('no');
  invoke.mockResolvedValueOnce(true);
  await store.deleteProvider('1');
  expect(names()).toEqual(['two']);
});

test('cloud models are told apart by their provider, and each has a readable label', () => {
  signIn([
    model('m', 'A', 'First'),
    model('m', 'B'),
    model('m'),
    model('m', 'A', 'Again', 'image'),
    model(''),
    model('plain'),
    model('plain', 'C'),
  ]);
  // "Again" has the same key as "First" and adds none, and the model with an empty id is skipped.
  expect(store.providers[0]?.models).toEqual(['m#@A', 'm#@B', 'm', 'plain', 'plain#@C']);
  const label = (key: string) => store.optionLabel('cloud:default', key);
  expect(['m#@A', 'm#@B', 'm#@gone', 'gone', ''].map(label)).toEqual(['First · A', 'm · B', 'm · gone', 'gone', '']);
  expect(label('m')).toBe('Again · A, First · A, m, m · B');
  // A bare id takes the provider of the first model listed with it: A for m, and none for plain,
  // though C offers it too.
  expect(['m', 'plain', 'gone', 'm#@B', ''].map(store.upgradeToCompositeKey)).toEqual([
    'm#@A',
    'plain',
    'gone',
    'm#@B',
    '',
  ]);
  // The type comes from the last model listed with the id m, here the image one, whichever
  // provider the key names.
  expect(store.cloudTypeOf('cloud:default', 'm#@B')).toBe('image');
  expect([store.cloudTypeOf('cloud:default', 'gone'), store.cloudTypeOf('own', 'm')]).toEqual([undefined, undefined]);
});
