/*
 * Exercises the way from a stored service to its form and back, the defaults that a type brings
 * along, and the check of the patch text. Every test starts from a freshly imported form module,
 * because the relay address is read once, while the modules load.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ModelProvider } from '#common/modelProvider';

let form: typeof import('./providerForm');
async function load(duomiApiBase?: string) {
  // Without the reset the import would return the cached module with its former address; the stub
  // has to be in place before the import for the same reason.
  vi.resetModules();
  vi.stubGlobal('runtimeConfig', { duomiApiBase });
  form = await import('./providerForm');
}
beforeEach(() => load('http://relay.example/v1'));

const stored: ModelProvider = {
  id: '1',
  name: 'n',
  type: 'openai',
  api_base: 'http://a/v1',
  api_key: 'k',
  models: ['b', 'a'],
  custom_params: [{ name: 'seed', value: '' }],
  request_override_patch: { hd: true },
  created_at: '',
  updated_at: '',
};

test('a stored service comes back from the form as it was', () => {
  // The id and the dates are taken off because toInput does not return them.
  const { id, created_at, updated_at, ...input } = stored;
  expect(form.toInput(form.createForm(stored))).toEqual(input);
  expect(form.createForm({ ...stored, type: 'other' as never }).type).toBe('openai_compatible');
});

test('typed models count when none is ticked, and parameters without a name do not', () => {
  // Splits into ' a', ' ', 'b' and 'c' at both kinds of comma; trimming empties the second, which
  // is dropped.
  const filled = { ...form.createForm(), typed: ' a, ,b，c', params: [{ name: ' ', value: '1' }] };
  expect(form.toInput(filled)).toMatchObject({
    models: ['a', 'b', 'c'],
    custom_params: [],
    request_override_patch: {},
  });
  expect(form.toInput({ ...filled, ticked: ['c'] }).models).toEqual(['c']);
  expect(form.toInput({ ...form.createForm(stored), ticked: [] }).models).toEqual([]);
});

test('the relay brings its address and its one model, and no build makes up an address', async () => {
  const choose = (api_base: string) => {
    const chosen = { ...form.createForm(), api_base, type: 'duomi' as const };
    form.adoptType(chosen);
    return [chosen.api_base, chosen.ticked];
  };
  expect([choose(' '), choose('http://mine')]).toEqual([
    ['http://relay.example/v1', ['gpt-image-2']],
    ['http://mine', ['gpt-image-2']],
  ]);
  // Loads again without an address, so the default is an empty string and the blank field stays
  // blank.
  await load();
  expect(choose('')).toEqual(['', ['gpt-image-2']]);
  const { PROVIDER_TYPES } = await import('./providerTypes');
  expect(PROVIDER_TYPES.at(-1)?.text).toMatch(/^中转服务/);
});

test.each([
  ['', ''],
  [' {} ', ''],
  ['[]', '必须是 JSON 对象（{} 形式）'],
  ['null', '必须是 JSON 对象（{} 形式）'],
  ['7', '必须是 JSON 对象（{} 形式）'],
  ['{', expect.stringMatching(/^JSON 解析失败: ./)],
])('the patch %j is refused with %j', (text, error) => {
  expect(form.findPatchError(text)).toEqual(error);
});
