import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { CloudModel } from '#common/cloud/account';
import { setCloudEmbeddingModels, setCloudModels, setCloudPermissions } from '#main/cloud/cloudAccount';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { setSetting } from '#main/core/store/settings';
import { useEmbeddingService } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { embedBatch, embedText, getEmbeddingConfig } from './embedding';

useTemporaryUserData();
const service = useEmbeddingService();
const model = { id: 7, model_id: 'bge', name: 'BGE', type: 'embedding' } as CloudModel;

beforeAll(() => void vi.stubEnv('TRELLISK_CLOUD', service.url));
beforeEach(() => {
  setCloudToken('token');
  setCloudPermissions({ allow_custom_embedding: true });
  setCloudModels([model]);
  setCloudEmbeddingModels([model]);
  for (const key of ['vector_source', 'vector_api_key']) setSetting(key, '');
});

test.each([
  { token: 'token', mayChoose: true, chosen: '', source: 'local' },
  { token: 'token', mayChoose: true, chosen: ' cloud ', source: 'cloud' },
  { token: 'token', mayChoose: false, chosen: 'local', source: 'cloud' },
  { token: null, mayChoose: false, chosen: 'cloud', source: 'local' },
])('with $token, the right $mayChoose and the choice $chosen the source is $source', (given) => {
  setCloudToken(given.token);
  setCloudPermissions({ allow_custom_embedding: given.mayChoose });
  setSetting('vector_source', given.chosen);
  expect(getEmbeddingConfig().source).toBe(given.source);
});

test('without an address or a cloud model nothing is sent', async () => {
  setSetting('vector_api_base', ' ');
  await expect(embedText('a')).rejects.toMatchObject({ code: 'NOT_CONFIGURED' });
  setSetting('vector_source', 'cloud');
  setCloudEmbeddingModels([]);
  await expect(embedText('a')).rejects.toMatchObject({ code: 'NO_CLOUD_MODEL' });
  setCloudToken(null);
  setCloudToken('a login whose data have not come');
  await expect(embedText('a')).rejects.toThrow('无法连接云端');
  expect(service.requests).toEqual([]);
});

test('the own service gets the key and whole characters, and its vectors are put in order', async () => {
  setSetting('vector_api_key', ' sk-1 ');
  const data = [2, 0, 1].map((index) => ({ index, embedding: [index, 1] }));
  service.answer = () => ({ status: 200, body: { data, usage: { prompt_tokens: 10 } } });
  expect(await embedBatch(['a', 'b', '😀'.slice(1)])).toEqual({
    embeddings: [0, 1, 2].map((index) => ({ embedding: Float32Array.of(index, 1), tokenCount: 4 })),
    meta: { model: 'text-embedding-3-small', source: 'local', dim: 2 },
  });
  expect(service.requests).toMatchObject([
    { url: '/v1/embeddings', headers: { authorization: 'Bearer sk-1' }, body: { input: ['a', 'b', '\uFFFD'] } },
  ]);
});

test.each([
  { status: 401, body: 'bad key sk-12345', message: 'Embedding API 请求失败 (401): "bad key ***"' },
  { status: 200, body: {}, message: 'Embedding API 返回格式异常' },
  { status: 200, body: { data: [] }, message: 'Embedding API 返回格式异常：1 段文本只得到 0 个向量' },
  { status: 200, body: { data: [{ embedding: [null] }] }, message: 'Embedding API 返回格式异常' },
])('the answer $body fails with a plain error', async ({ message, ...answer }) => {
  setSetting('vector_api_key', 'sk-12345');
  service.answer = () => answer;
  await expect(embedText('a')).rejects.toMatchObject({ name: 'Error', message });
});

test.each([
  { status: 401, failure: { code: 'UNAUTHORIZED' } },
  { status: 402, failure: { code: 'INSUFFICIENT_BALANCE' } },
  { status: 403, failure: { code: 'NO_CLOUD_MODEL' } },
  { status: 500, failure: { name: 'Error', message: '云端向量请求失败 (500): "of ***"' } },
])("the cloud's $status means $failure", async ({ status, failure }) => {
  setCloudToken('a-login-token');
  setSetting('vector_source', 'cloud');
  service.answer = () => ({ status, body: 'of a-login-token' });
  await expect(embedText('a')).rejects.toMatchObject(failure);
  expect(service.requests[0]).toMatchObject({
    url: '/api/gateway/embeddings',
    body: { model: 'bge', cloud_model_id: 7 },
  });
});
