/*
 * Checks how model providers are stored and how their remote models are listed. The storage tests
 * write through the provider functions and look at the raw row beside them, since a key reads
 * differently from what is stored. The listing test runs against a local server whose paths each
 * stand for one kind of answer.
 */
import { expect, test } from 'vitest';
import { type ModelProviderInput, normalizeApiBase } from '#common/modelProvider';
import { getDatabase } from '#main/core/store/database';
import { sendJson, startServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import { createModelProvider, getModelProvider, listModelProviders, updateModelProvider } from './modelProviders';
import { fetchRemoteModels } from './remoteModels';

useTemporaryUserData();

const input: ModelProviderInput = {
  name: 'Mine',
  type: 'openai_compatible',
  api_base: 'https://host/',
  api_key: 'sk-secret',
  models: ['a'],
};
/**
 * Reads the column itself, past the decryption in the provider functions; pluck gives the bare
 * value in place of a row object.
 */
const storedKey = (id: string) =>
  getDatabase().prepare('SELECT api_key FROM model_providers WHERE id = ?').pluck().get(id) as string;

// A version anywhere in the path is kept, as in /api/v3/plan, and v1 is added only where there is
// none. A segment that merely begins with v, such as vision, doesn't count as one. Endpoint names
// at the end are dropped first.
test.each([
  ['https://host/', 'https://host/v1'],
  [' https://host/v1/ ', 'https://host/v1'],
  ['https://host/v1beta', 'https://host/v1beta'],
  ['https://host/api/v3/plan', 'https://host/api/v3/plan'],
  ['https://host/vision', 'https://host/vision/v1'],
  ['https://host/api/v4/chat/completions/', 'https://host/api/v4'],
  ['https://host/embeddings', 'https://host/v1'],
  ['  ', ''],
])('the base address %j becomes %j', (typed, normalized) => {
  expect(normalizeApiBase(typed)).toBe(normalized);
  // An address already normalized must stay as it is, or saving it again would change it.
  expect(normalizeApiBase(normalized)).toBe(normalized);
});

test('a service comes back as it was entered, with its key encrypted in the store', () => {
  // The first keeps the spaces in its value but not in its name; the second has a blank name and
  // is dropped.
  const params = [
    { name: ' steps ', value: ' 20 ' },
    { name: ' ', value: 'x' },
  ];
  const created = createModelProvider({ ...input, custom_params: params, request_override_patch: { seed: 1 } });
  expect(created).toMatchObject({
    ...input,
    api_base: 'https://host/v1',
    custom_params: [{ name: 'steps', value: ' 20 ' }],
    request_override_patch: { seed: 1 },
  });
  expect(storedKey(created.id)).toMatch(/^v1:/);
  expect(updateModelProvider(created.id, { name: 'Renamed' })).toMatchObject({
    ...created,
    name: 'Renamed',
    updated_at: expect.any(String),
  });
  // A missing key reaches the database as null and is refused by the column, not stored as an
  // empty one.
  expect(() => createModelProvider({ ...input, api_key: undefined as never })).toThrow('NOT NULL');
});

test('a key of another installation reads as empty and survives an update; one in clear is encrypted', () => {
  const id = createModelProvider(input).id;
  const write = (key: string, models = '[]') =>
    getDatabase().prepare('UPDATE model_providers SET api_key = ?, models = ? WHERE id = ?').run(key, models, id);
  // Has the form of an encrypted key but can't be decrypted here.
  const foreign = `v1:${'0'.repeat(24)}:${'0'.repeat(32)}:abcd`;
  write(foreign, 'broken');
  expect(listModelProviders()[0]).toMatchObject({ id, api_key: '', models: [] });
  updateModelProvider(id, { name: 'x' });
  // The key was read as empty, yet an update of the name alone must not write that emptiness over
  // the stored one.
  expect(storedKey(id)).toBe(foreign);
  write('in clear');
  expect(getModelProvider(id)?.api_key).toBe('in clear');
  // The update doesn't mention the key, but still turns the clear text into the encrypted form.
  updateModelProvider(id, { name: 'x' });
  expect(storedKey(id)).toMatch(/^v1:/);
  expect(getModelProvider(id)?.api_key).toBe('in clear');
});

test('models are listed from the versioned address, else from the plain one; the last answer tells what is wrong', async () => {
  // The order of the branches matters: the paths with fixed answers come before the check of the
  // key, so they answer alike for any key.
  const server = await startServer((request, response) => {
    if (request.url === '/v1/models') sendJson(response, 404, { message: 'nothing here' });
    else if (request.url === '/real/models') sendJson(response, 404, {});
    else if (request.url?.startsWith('/page')) response.end('<html>');
    else if (request.url?.startsWith('/silent')) return;
    else if (request.headers.authorization !== 'Bearer key')
      sendJson(response, 401, { error: { message: `no key ${request.headers.authorization}` } });
    else sendJson(response, 200, { data: [{ id: 'b' }, { id: '' }, { id: 'B' }, { id: 'a' }] });
  });
  try {
    // /v1/models gives 404, so the list comes from /models. The empty id is gone, and capitals
    // sort before small letters.
    expect(await fetchRemoteModels(server.url, 'key')).toEqual(['B', 'a', 'b']);
    // The server quotes the whole header in its message; the key must not show up in the error.
    await expect(fetchRemoteModels(server.url, 'long-and-wrong')).rejects.toThrow(
      '认证失败: no key Bearer ***，请检查',
    );
    // /real/v1/models falls through to the 401, while /real/models gives a 404 without a message.
    // The error with something to say has to win.
    await expect(fetchRemoteModels(`${server.url}/real`, 'wrong')).rejects.toThrow('认证失败: no key');
    await expect(fetchRemoteModels(`${server.url}/page`, 'key')).rejects.toThrow('/page/models 返回了非 JSON 响应');
    // This path never answers, so only the limit of 50 ms ends the call.
    await expect(fetchRemoteModels(`${server.url}/silent`, 'key', 50)).rejects.toThrow('请求超时');
  } finally {
    server.stop();
  }
  // Runs after the server has stopped, so its address now refuses connections. Text that is no URL
  // at all must give the same message.
  for (const address of [server.url, 'no address']) {
    await expect(fetchRemoteModels(address, 'key')).rejects.toThrow('无法连接服务，请检查网络连接和 API 地址');
  }
});
