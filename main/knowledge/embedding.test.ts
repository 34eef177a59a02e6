/*
 * Sends texts through the embedding calls to a local test service that records each request, so
 * that the tests check both the vectors or errors that come back and the sizes that were sent. A
 * test replaces `service.answer` to refuse or misbehave; an answer of undefined leaves the service
 * to its normal reply. What a service has been found to take is remembered per address and model
 * beyond a single test, so tests that depend on this memory set a `vector_model` of their own.
 */
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { CloudModel } from '#common/cloud/account';
import { setCloudEmbeddingModels, setCloudModels, setCloudPermissions } from '#main/cloud/cloudAccount';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { setSetting } from '#main/core/store/settings';
import { useEmbeddingService } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { embedBatch, embedEach, embedText, getEmbeddingConfig } from './embedding';
import { TextRefusal } from './fittingTexts';

useTemporaryUserData();
const service = useEmbeddingService();
const model = { id: 7, model_id: 'bge', name: 'BGE', type: 'embedding' } as CloudModel;

// The cloud's address leads to the same service, so requests of both sources land in one list and
// differ by their `url`.
beforeAll(() => void vi.stubEnv('TRELLISK_CLOUD', service.url));
beforeEach(() => {
  setCloudToken('token');
  setCloudPermissions({ allow_custom_embedding: true });
  setCloudModels([model]);
  setCloudEmbeddingModels([model]);
  // An empty source counts as no choice, which means the own service for a login that may choose.
  for (const key of ['vector_source', 'vector_api_key'] as const) setSetting(key, '');
});

// Only a login can use the cloud: without one even the choice `cloud` gives `local`. With one, a
// missing right to choose overrules the choice `local`. The spaces around ` cloud ` show that
// settings are trimmed.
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
  // A space is trimmed to nothing, so it counts as no address.
  setSetting('vector_api_base', ' ');
  await expect(embedText('a')).rejects.toMatchObject({ code: 'NOT_CONFIGURED' });
  setSetting('vector_source', 'cloud');
  setCloudEmbeddingModels([]);
  await expect(embedText('a')).rejects.toMatchObject({ code: 'NO_CLOUD_MODEL' });
  // Logging out and in again leaves a login whose plan is unknown. That must not be reported as a
  // plan without a model, as the empty list above is.
  setCloudToken(null);
  setCloudToken('a login whose data have not come');
  await expect(embedText('a')).rejects.toThrow('无法连接云端');
  expect(service.requests).toEqual([]);
});

test('a service that wants a key says so where there is none, as after a restore on another computer', async () => {
  // Status 401 is never taken for a complaint about the texts, so the error comes through without
  // halving or a test text.
  service.answer = () => ({ status: 401, body: "You didn't provide an API key." });
  await expect(embedText('a')).rejects.toThrow('向量服务没有 API 密钥，请在设置中填写');
  setSetting('vector_api_key', 'old');
  await expect(embedText('a')).rejects.toThrow("You didn't provide an API key.");
});

test('the own service gets the key and whole characters, and its vectors are put in order', async () => {
  setSetting('vector_api_key', ' sk-1 ');
  // The service answers out of order. Each vector starts with its own index, so a wrong order
  // would show in the result.
  const data = [2, 0, 1].map((index) => ({ index, embedding: [index, 1] }));
  service.answer = () => ({ status: 200, body: { data, usage: { prompt_tokens: 10 } } });
  // The second half of an emoji is half a character and goes out as U+FFFD. The 10 tokens are
  // shared by 3 texts and rounded up, which gives 4 for each.
  expect(await embedBatch(['a', 'b', '😀'.slice(1)])).toEqual({
    embeddings: [0, 1, 2].map((index) => ({ embedding: Float32Array.of(index, 1), tokenCount: 4 })),
    meta: { model: 'text-embedding-3-small', source: 'local', dim: 2 },
  });
  expect(service.requests).toMatchObject([
    { url: '/v1/embeddings', headers: { authorization: 'Bearer sk-1' }, body: { input: ['a', 'b', '\uFFFD'] } },
  ]);
});

// The key is replaced by asterisks in the message. A vector of null must fail too, since a
// Float32Array would silently turn it into 0. The name `Error` tells these failures from an
// EmbeddingUnavailableError.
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

// The first three statuses concern the account and get a code. Status 500 keeps the cloud's words,
// with the login token hidden.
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

/**
 * The character is one UTF-16 unit, so `length` is exactly the text's length in the code under
 * test.
 */
const long = (length: number) => '字'.repeat(length);

test.each([
  {
    service: '10 texts at a time',
    refusal: { status: 400, body: 'batch size is invalid, it should not be larger than 10.' },
    // 25 is refused, then its half of 13, then 7 and 6 pass and 7 is remembered. The other 12
    // texts therefore go as 7 and 5, and the next call starts with 7 at once.
    takes: (texts: string[]) => texts.length <= 10,
    texts: Array(25).fill('字'),
    first: [25, 13, 7, 6, 7, 5],
    next: [7, 7, 7, 4],
  },
  {
    service: '512 characters a text',
    refusal: { status: 500, body: 'input is too large to process. increase the physical batch size' },
    // The pair with 768 characters is refused, and so is that text alone, until its halves of 384
    // pass. The last text is cut to 3000 and goes as 8 pieces of 375 in one request. The next call
    // sends 1 + 2 + 8 = 11 pieces. No number of texts is remembered, because the length was what
    // mattered.
    takes: (texts: string[]) => texts.every(({ length }) => length <= 512),
    texts: ['短', long(768), long(5000)],
    first: [3, 2, 1, 1, 1, 1, 8],
    next: [11],
  },
])('a service that takes $service gets no more, from the second call on at once', async (given) => {
  setSetting('vector_model', given.service);
  // The request is already in the list when its answer is chosen, so the last one is the one to
  // judge.
  service.answer = () => (given.takes(service.requests.at(-1)?.body.input ?? []) ? undefined : given.refusal);
  for (const sizes of [given.first, given.next]) {
    service.requests = [];
    const { embeddings } = await embedBatch(given.texts);
    expect(service.inputs().map(({ length }) => length)).toEqual(sizes);
    const sent = given.texts.map(({ length }) => Math.min(length, 3000));
    // The second number of a vector is the length of the text that was sent. For a text in pieces
    // the average is thus the length of a piece: 768 / 2 = 384 and 3000 / 8 = 375.
    expect(embeddings.map(({ embedding: [, average = 0] }) => average)).toEqual(
      sent.map((length) => (given.takes([long(length)]) ? length : length / 2 ** Math.ceil(Math.log2(length / 512)))),
    );
  }
});

// Status 400 may be about a text, so one harmless text is tried, and its refusal ends the call.
// The 500 doesn't speak of size, and a 402 is no complaint about texts whatever its words are, so
// nothing follows them.
test.each([
  { status: 400, body: 'no such model', sent: [2, 1] },
  { status: 500, body: 'out of memory', sent: [2] },
  { status: 402, body: 'too many tokens', sent: [2] },
])('a refusal with $status for another reason than size soon ends', async ({ sent, ...answer }) => {
  setSetting('vector_model', `refused with ${answer.status}`);
  service.answer = () => answer;
  await expect(embedBatch([long(1200), 'a'])).rejects.toThrow(answer.body);
  expect(service.inputs().map(({ length }) => length)).toEqual(sent);
  service.answer = () => undefined;
  await embedBatch([long(1200), 'a']);
  expect(service.inputs().at(-1)).toEqual([long(1200), 'a']); // nothing was learned from it
});

test.each([
  { status: 400, body: 'inappropriate content' },
  { status: 500, body: 'unsupported value: NaN' },
])('of texts that are sent together, only the one that is refused with "$body" gets no vector', async (answer) => {
  setSetting('vector_model', answer.body);
  // Only requests with the text of 700 characters are refused, so halving has to isolate it while
  // its neighbours still get vectors.
  service.answer = () => (service.inputs().at(-1)?.includes(long(700)) ? answer : undefined);
  const { outcomes } = await embedEach(['a', 'b', long(700), 'c']);
  expect(outcomes.map((outcome) => outcome instanceof TextRefusal)).toEqual([false, false, true, false]);

  service.requests = [];
  // Only the first request is refused: 4 texts, the harmless one, then 2 and 2. The second call
  // sends all 4 again, since the words were not about size.
  service.answer = (request) => (request === 1 ? answer : undefined);
  for (let call = 0; call < 2; call++) await embedBatch(['a', 'b', long(700), 'c']);
  expect(service.inputs().map(({ length }) => length)).toEqual([4, 1, 2, 2, 4]); // it says nothing about a number
});

test('a text whose pieces are refused too is given up with the first of them', async () => {
  setSetting('vector_model', 'takes only its own words');
  // The harmless text passes each time, which proves that the service works and lets the halving
  // go on.
  service.answer = () =>
    service.inputs().at(-1)?.[0] === 'test' ? undefined : { status: 400, body: 'too many tokens' };
  await expect(embedBatch([long(2999)])).rejects.toThrow(TextRefusal);
  const tried = service.inputs().flat();
  // Each length is half of the one before, rounded up. At 47 characters, below the shortest piece
  // of 50, size is no longer believed, and the second halves are never sent.
  expect(tried.filter((text) => text !== 'test').map(({ length }) => length)).toEqual([
    2999, 1500, 750, 375, 188, 94, 47,
  ]);
  service.answer = () => undefined;
  await embedBatch([long(2999)]);
  expect(service.inputs().at(-1)).toEqual([long(2999)]); // it has shown no length that it takes
});

test('what was paid for before the service fails is kept', async () => {
  setSetting('vector_model', 'two texts at a time');
  const refusal = { status: 413, body: 'more than 2 texts' };
  service.answer = () => ((service.inputs().at(-1)?.length ?? 0) > 2 ? refusal : undefined);
  // This call takes three requests, of 3, 2 and 1 texts, and teaches the limit of 2.
  await embedBatch(['a', 'b', 'c']);
  // Request 4 is therefore the first pair of the next call, the only one that is served.
  service.answer = (request) => (request === 4 ? undefined : { status: 400, body: 'account in arrears' });
  const { outcomes } = await embedEach(['a', 'b', 'c', 'd', 'e', 'f']);
  expect(outcomes.map((outcome) => outcome instanceof Error)).toEqual([false, false, true, true, true, true]);
  expect(service.requests).toHaveLength(7); // the next two, one of them, and a text that is certainly harmless
});
