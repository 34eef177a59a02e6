/*
 * Drives the knowledge operations against an embedding service whose answers the tests choose and
 * a database in temporary user data. A test adds documents, sets `service.answer`, starts a run
 * and then compares the texts sent, the progress pushed to the window, and the status and rows
 * left in the store. The answer function gets the number of the request; where it returns
 * undefined, the service answers with vectors. Database, service and cloud login are shared, so
 * categories and two settings are cleared before each test, and a test that depends on a certain
 * login sets it itself.
 */
import { appendFileSync, copyFileSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { VectorizeProgress } from '#common/records/knowledge';
import { setCloudEmbeddingModels } from '#main/cloud/cloudAccount';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { whileOthersWait } from '#main/core/gate';
import { getDatabase, whileDatabaseIsClosed } from '#main/core/store/database';
import { setSetting } from '#main/core/store/settings';
import { addDocument, countChunkRows, useEmbeddingService } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow, type TestWindow } from '#main/testing/window';
import { startKnowledge } from '../lifecycle';
import { knowledgeOperations as knowledge, vectorizeOperations as vectorize } from '../operations';

const userData = useTemporaryUserData();
const service = useEmbeddingService();
let window: TestWindow;
let category: string;
let folder: string;

beforeAll(() => {
  vi.stubEnv('TRELLISK_CLOUD', service.url);
  setCloudToken('token');
  setCloudEmbeddingModels([{ id: 1, model_id: 'bge', name: 'BGE' }]);
});
// Row counts and `vectorize.all` take in the whole store, so a document left by an earlier test
// would spoil the numbers of the next.
beforeEach(async () => {
  for (const { id } of knowledge.listCategories()) await knowledge.deleteCategory(id);
  for (const key of ['vector_source', 'vector_model'] as const) setSetting(key, '');
  window = createTestWindow();
  category = knowledge.createCategory({ name: '手册' }).id;
  folder = mkdtempSync(join(userData, '资料 '));
});

/**
 * Without content no file is written: the document then points to a file that the test wrote
 * itself, or to none at all.
 */
function add(name: string, content?: string | Uint8Array): string {
  const file_path = join(folder, name);
  if (content !== undefined) writeFileSync(file_path, content);
  return knowledge.create({ category_id: category, name, file_path, file_type: '' }).id;
}
/**
 * Each paragraph of 700 characters becomes one chunk, so 45 of them make batches of 20, 20 and 5.
 */
const textOf = (chunks: number) => `${'字'.repeat(700)}\n\n`.repeat(chunks);
const events = () => window.pushed.map(({ payload }) => payload as VectorizeProgress);
const steps = () =>
  events().map((each) => `${each.status} ${each.current}/${each.total} ${each.errorCode ?? ''}`.trim());
/**
 * The list has the newest document first; reversed, the states stand in the order of adding.
 */
const states = () =>
  knowledge
    .list(category)
    .reverse()
    .map(({ status, chunk_count }) => `${status} ${chunk_count}`);

// A 500 is neither waited for nor taken to concern all texts, so the third batch still goes out
// and 20 + 5 = 25 chunks get vectors. Progress counts the failed batch as tried, hence 40/45
// twice.
test('a batch that fails costs its vectors until the next run, which embeds those alone', async () => {
  setSetting('vector_source', 'cloud');
  const id = add('a.txt', textOf(45));
  service.answer = (request) => (request === 2 ? { status: 500 } : undefined);
  expect(await vectorize.document(window, id)).toEqual({ chunkCount: 45, embeddedCount: 25 });
  expect(service.inputs().map(({ length }) => length)).toEqual([20, 20, 5]);
  expect(steps().join(', ')).toBe(
    'chunking 0/0, embedding 0/45, embedding 20/45, embedding 40/45 GENERIC, embedding 40/45, embedding 45/45, done 45/45',
  );
  expect(events().at(-1)?.message).toBe('完成：45 个分块，25 个已向量化');
  expect(vectorize.chunkCount(id)).toEqual({ total: 45, embedded: 25 });
  knowledge.createCategory({ name: '空' });
  expect(vectorize.stats()).toMatchObject([
    { category_name: '空', total_docs: 0, total_chunks: 0, embedded_chunks: 0, total_tokens: 0 },
    { total_docs: 1, ready_docs: 1, total_chunks: 45, embedded_chunks: 25, total_tokens: 467 + 44 * 568 },
  ]);

  const meanwhile: string[] = [];
  // Neither failure brings a new vector, so nothing is written and the document stays ready with
  // its 25 vectors. For both the run counts it as failed.
  for (const status of [500, 402]) {
    service.answer = () => ({ status });
    expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 1 });
    meanwhile.push(...states());
  }
  // Looks at the document while its request is under way; the `void` turns the result into
  // undefined, so that vectors are sent.
  service.answer = () => void meanwhile.push(...states());
  rmSync(folder, { recursive: true }); // its text is stored already
  expect(await vectorize.category(window, category)).toEqual({ processed: 1, failed: 0 });
  // The three later runs each sent the same 20 texts, those of the second batch of the first run.
  expect(service.inputs().slice(3)).toEqual(Array(3).fill(service.inputs()[1]));
  expect([...meanwhile, ...states()]).toEqual(Array(4).fill('ready 45')); // searchable all the time
  expect(vectorize.chunkCount(id)).toEqual({ total: 45, embedded: 45 });
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 0 });
});

// A 402 concerns every text, so the third batch is not sent. The 20 vectors are stored, and the
// other 25 chunks as mere text, which is why the document has all 45 chunks in spite of its error.
// The last step falls from 40 tried to 20 embedded.
test('empty credit ends the document at that batch, and the next run pays for the rest alone', async () => {
  setSetting('vector_source', 'cloud');
  const id = add('a.txt', textOf(45));
  service.answer = (request) => (request === 2 ? { status: 402 } : undefined);
  await expect(vectorize.document(window, id)).rejects.toThrow('云端余额不足');
  expect(steps().slice(-2)).toEqual(['embedding 40/45 INSUFFICIENT_BALANCE', 'error 20/45 INSUFFICIENT_BALANCE']);
  expect([states(), vectorize.chunkCount(id)]).toEqual([['error 45'], { total: 45, embedded: 20 }]);

  expect(await vectorize.category(window, category)).toEqual({ processed: 1, failed: 0 });
  expect([states(), countChunkRows()]).toEqual([['ready 45'], [45, 45]]);
  // The second run takes the stored text of the 25 chunks without a vector, in batches of 20 and
  // 5.
  expect(service.inputs().map(({ length }) => length)).toEqual([20, 20, 20, 5]);
});

// A failed document goes on from its stored text only if its file is unchanged, its vectors fit
// the configuration and all its chunks are there. Each row breaks one of these, so the file is
// read again. The 402 is bound to request 2, which the first run uses up.
test.each([
  { why: 'its file', change: () => writeFileSync(join(folder, 'a.txt'), textOf(1)), chunks: 1 },
  { why: 'the model', change: () => setSetting('vector_source', ''), chunks: 45 },
  {
    why: 'the store',
    // Leaves 44 rows against a recorded count of 45, so the stored text no longer passes for
    // whole.
    change: () => getDatabase().exec('DELETE FROM vector_chunks WHERE chunk_index = 44'),
    chunks: 45,
  },
])('what was embedded before $why changed is not mixed with the rest', async ({ change, chunks }) => {
  setSetting('vector_source', 'cloud');
  add('a.txt', textOf(45));
  service.answer = (request) => (request === 2 ? { status: 402 } : undefined);
  await vectorize.all(window);
  change();
  await vectorize.all(window);
  expect([states(), vectorize.checkModelMismatch()]).toMatchObject([[`ready ${chunks}`], { totalChunks: chunks }]);
  expect(vectorize.checkModelMismatch().reason).toBe('consistent');
});

// The first file gives 25 chunks, one of them refused, and keeps 24 vectors. The second has only
// the refused text, yet that is stored and the document becomes ready, as it can still be found by
// its words. Both count as failed, because the refusal is thrown after storing.
test('a text that the service refuses costs no more than its own vector', async () => {
  const isRefused = () =>
    service
      .inputs()
      .at(-1)
      ?.some((text) => text.includes('坏'));
  service.answer = () => (isRefused() ? { status: 400, body: 'bad content' } : undefined);
  add('a.txt', `坏\n\n${textOf(25)}`);
  add('b.txt', '坏');
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 2 });
  expect(events().at(-1)?.message).toBe(
    '已向量化 0/1 个分块，有文本被向量服务拒绝: Embedding API 请求失败 (400): "bad content"',
  );
  expect([states(), vectorize.stats()]).toMatchObject([['ready 25', 'ready 1'], [{ embedded_chunks: 24 }]]);
  service.requests = [];
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 2 });
  // The refused chunks still have no vector, so the next run tries them again, and them alone.
  // After each comes a request with a harmless text, which the service does answer.
  expect(service.inputs()).toEqual([[expect.stringMatching(/^坏/)], ['test'], ['坏'], ['test']]);
  expect(states()).toEqual(['ready 25', 'ready 1']);
});

test('vectors that would do stay until the first new ones are there', async () => {
  for (const name of ['a.txt', 'b.txt']) add(name, textOf(25));
  await vectorize.all(window);
  writeFileSync(join(folder, 'a.txt'), textOf(45));
  // The first run has used up some request numbers, so those of the second are counted from here.
  const [firstRequest, during]: [number, string[]] = [service.requests.length + 1, []];
  service.answer = (request) => {
    during.push(...states());
    return request - firstRequest < 4 ? undefined : { status: 500 }; // a probe, and the three batches of one document
  };
  expect(await vectorize.resetCategory(window, category)).toEqual({ processed: 1, failed: 1 });
  // Two states are noted per request. During the probe and the first batch both documents are as
  // before; only when the first vectors are stored does the changed one turn to processing, and
  // its old count of 25 stays until the end.
  expect(during.slice(0, 6)).toEqual(['ready 25', 'ready 25', 'ready 25', 'ready 25', 'processing 25', 'ready 25']);
  // The second document got nothing but failures and keeps its 25 chunks: 45 + 25 = 70.
  expect([states(), countChunkRows()]).toEqual([
    ['ready 45', 'ready 25'],
    [70, 70],
  ]);
});

// One chunk has a vector and 42 lack one. The run adds a single vector before request 11 meets the
// 402. A document read afresh would now be marked as failed; this one works from stored text and
// gets back the status it had.
test('a document that is searchable stays so when the credit ends among its missing vectors', async () => {
  writeFileSync(join(folder, 'a.txt'), '');
  const missing = ['字', '坏', ...Array(40).fill('字')].map((content) => ({ content }));
  const id = addDocument(category, join(folder, 'a.txt'), [{ content: '旧', vector: [1, 0] }, ...missing]);
  setSetting('vector_source', 'cloud');
  service.answer = (request) => {
    if (service.inputs().at(-1)?.includes('坏')) return { status: 400 };
    return request > 10 ? { status: 402 } : undefined;
  };
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 1 });
  expect(service.requests).toHaveLength(11);
  expect([states(), vectorize.chunkCount(id)]).toEqual([['ready 43'], { total: 43, embedded: 2 }]);
});

// Both readings fail, but only an unsupported format ends what the document was kept with. The PDF
// might be readable later and keeps its chunk, the slides lose theirs, so one row is left.
test('making anew leaves alone what was read from a file that cannot be read now, but not from one without text', async () => {
  for (const [name, content] of Object.entries({ 'broken.pdf': 'no PDF', 'slides.pptx': 'PK\x03\x04\x14\0' })) {
    writeFileSync(join(folder, name), content);
    addDocument(category, join(folder, name), [{ content: '旧', vector: [1, 0] }]);
  }
  expect(await vectorize.resetCategory(window, category)).toEqual({ processed: 0, failed: 2 });
  expect([states()[0], countChunkRows()]).toEqual(['ready 1', [1, 1]]);
});

test('a document whose file cannot be found gets new vectors for its stored text', async () => {
  for (const name of ['a.md', 'b.md']) add(name, name);
  await vectorize.all(window);
  renameSync(join(folder, 'a.md'), join(folder, 'away'));
  for (const run of [vectorize.resetCategory, vectorize.reembedAll]) {
    // Each pass sets another model name, so the old vectors no longer fit and a consistent store
    // means that both documents were renewed.
    setSetting('vector_model', run.name);
    expect(await run(window, category)).toEqual({ processed: 2, failed: 0 });
    expect([...states(), ...countChunkRows()]).toEqual(['ready 1', 'ready 1', 2, 2]);
    expect(vectorize.checkModelMismatch().reason).toBe('consistent');
  }
  rmSync(folder, { recursive: true });
  service.answer = () => ({ status: 401 });
  await vectorize.reembedAll(window);
  // With both files gone and the key refused, the stored chunks are all there is, and they must
  // outlast the failure.
  expect(vectorize.checkModelMismatch().totalChunks).toBe(2);
});

// The 300 chunks would make 15 batches, but a 401 is below 429 and so counts for all texts.
// Nothing was stored before and no vector came, so the document ends as an error without chunks.
test('a document that got no vector at all fails', async () => {
  add('a.txt', textOf(300));
  service.answer = () => ({ status: 401 });
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 1 });
  expect(service.requests).toHaveLength(1); // the key will not get better
  expect(events().at(-1)?.message).toBe('向量化失败: 向量服务没有 API 密钥，请在设置中填写');
  expect([states(), countChunkRows()]).toEqual([['error 0'], [0, 0]]);
});

test('every kind of file ends in its own way, and none holds up the others', async () => {
  for (const name of ['plan.docx', 'empty.pdf']) {
    copyFileSync(join(import.meta.dirname, '../reading/fixtures', name), join(folder, name));
    add(name);
  }
  add('broken.pdf', 'no PDF');
  add('gone.md');
  add('gbk.csv', Buffer.from('d6d0cec42c31', 'hex'));
  add('utf16.txt', Buffer.from('\uFEFF记事本', 'utf16le'));
  add('long.md', textOf(300));
  add('slides.pptx', 'PK\x03\x04\x14\0');
  add('blank.txt', ' \n');
  expect(await vectorize.all(window)).toEqual({ processed: 6, failed: 3 });
  // In the order of adding. A PDF without text and a blank file are no failures, so they belong to
  // the 6 processed; the 3 failed are the broken PDF, the absent file and the slides.
  expect(states().join(', ')).toBe(
    'ready 1, unvectorizable 0, error 0, error 0, ready 1, ready 1, ready 300, error 0, ready 0',
  );
  expect(events().map(({ message }) => message)).toContain('向量化失败: Unsupported file format: pptx');
  expect(service.inputs().slice(0, 3)).toEqual([[expect.stringContaining('工作计划')], ['中文,1'], ['记事本']]);
  expect(steps()).toContain('skipped 0/0 NO_EXTRACTABLE_TEXT');
  // The blank file comes last and ends without a step of its own after chunking, since it has
  // nothing to embed.
  expect(steps().at(-1)).toBe('chunking 0/0');
});

// Two runs start together in each round, yet only the first round and the one after the edit send
// a request: the second run finds nothing left to do.
test('a file is embedded again once after an edit, and never without one', async () => {
  add('a.md', '一');
  const modified: number[] = [];
  for (const edit of ['', '', '二', '', '']) {
    if (edit) appendFileSync(join(folder, 'a.md'), edit);
    modified.push((await knowledge.sync(category)).modified);
    await Promise.all([vectorize.all(window), vectorize.all(window)]);
  }
  expect(modified).toEqual([0, 0, 1, 0, 0]);
  expect(service.inputs()).toEqual([['一'], ['一二']]);
});

// The configuration is asked for before a document is marked or its chunks are removed, so the
// failed one keeps its chunk and the other still waits. No chunking step is sent either.
test('without a configuration no document is touched', async () => {
  addDocument(category, 'a.md', [{ content: '旧', vector: [1] }], 'error');
  add('b.md', '新');
  setSetting('vector_api_base', '');
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 2 });
  expect(steps()).toEqual(Array(2).fill('error 0/0 NOT_CONFIGURED'));
  expect([states(), countChunkRows()]).toEqual([
    ['error 1', 'pending 0'],
    [1, 1],
  ]);
});

test('old vectors go only when the service makes new ones', async () => {
  const reason = () => vectorize.checkModelMismatch().reason;
  // With nothing to embed, not even a probe is sent.
  expect([await vectorize.reembedAll(window), service.requests, reason()]).toEqual([
    { processed: 0, failed: 0 },
    [],
    'empty',
  ]);
  const ids = ['a.md', 'b.md'].map((name) => add(name, name));
  await vectorize.all(window);
  expect(reason()).toBe('consistent');
  setSetting('vector_model', 'other');
  expect(vectorize.checkModelMismatch()).toEqual({
    mismatch: true,
    reason: 'model_changed',
    current: { model: 'other', source: 'local' },
    legacy: [{ model: 'text-embedding-3-small', dim: 2, source: 'local', chunk_count: 2 }],
    totalChunks: 2,
  });

  service.answer = () => ({ status: 401 });
  // The refused key ends `reembedAll` at one failure, while `resetCategory` counts both documents.
  // Neither removes a vector.
  expect(await vectorize.reembedAll(window)).toEqual({ processed: 0, failed: 1 });
  expect(await vectorize.resetCategory(window, category)).toEqual({ processed: 0, failed: 2 });
  expect([states(), countChunkRows()]).toEqual([
    ['ready 1', 'ready 1'],
    [2, 2],
  ]);

  service.answer = () => undefined;
  // Renews only the first document, so the store now mixes vectors of the new model with those of
  // the old one.
  await vectorize.document(window, ids[0] ?? '');
  expect(reason()).toBe('multiple_models');
  expect(await vectorize.reembedAll(window)).toEqual({ processed: 2, failed: 0 });
  expect([reason(), countChunkRows()]).toEqual(['consistent', [2, 2]]);
  setSetting('vector_api_base', '');
  expect(vectorize.checkModelMismatch()).toMatchObject({ mismatch: false, reason: 'config_error' });
});

// The probe takes request 1 and the first document request 2. The second meets the 402 and keeps
// its text without a vector, and the third is not begun.
test('making all anew stops where the credit ends', async () => {
  setSetting('vector_source', 'cloud');
  for (const name of ['a.md', 'b.md', 'c.md']) add(name, name);
  service.answer = (request) => (request > 2 ? { status: 402 } : undefined);
  expect(await vectorize.reembedAll(window)).toEqual({ processed: 1, failed: 1 });
  expect(states()).toEqual(['ready 1', 'error 1', 'pending 0']);
});

function changeAccountDuringFirstRequest() {
  setSetting('vector_source', 'cloud');
  setCloudToken('first');
  service.answer = (request) => {
    // Logs out and in again as another account while the first request is still open.
    if (request === 1) for (const token of [null, 'next']) setCloudToken(token);
    return undefined;
  };
}

// The first document would need three requests, but only one is sent, under the first login. Its
// text is stored all the same, hence 45 chunks with an error. The waiting run rejects instead of
// going on under the new login.
test('a run ends with its login, and so does one that waits behind it: the next account pays for nothing', async () => {
  add('a.md', textOf(45));
  add('b.md', 'b');
  changeAccountDuringFirstRequest();
  const [running, waiting] = [vectorize.all(window), vectorize.all(window)];
  await expect(waiting).rejects.toThrow('Cloud login required');
  expect(await running).toEqual({ processed: 0, failed: 1 });
  expect(service.requests.map(({ headers }) => headers.authorization)).toEqual(['Bearer first']);
  expect(states()).toEqual(['error 45', 'pending 0']);
});

test('a run that waits for its service ends with its login at once', async () => {
  setCloudToken('first');
  add('a.md', 'a');
  service.answer = () => ({ status: 429, retryAfter: '60' });
  // The message is pushed just before the pause begins, so the logout ends that pause at its
  // start. The 60 seconds asked for are within the limit and would otherwise be waited out.
  window.onPush('vectorize:progress', ({ message }) => message.includes('稍后自动重试') && setCloudToken(null));
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 1 });
  expect(service.requests).toHaveLength(1);
});

test('where nobody answers, a long document fails with its first batch', async () => {
  setCloudToken('first');
  setSetting('vector_api_base', 'http://127.0.0.1:9');
  add('a.md', textOf(45));
  window.onPush('vectorize:progress', ({ message }) => message.includes('稍后自动重试') && setCloudToken(null)); // no pause
  expect(await vectorize.all(window)).toEqual({ processed: 0, failed: 1 });
  // Leaves out chunking and the first embedding step. What follows is the notice of waiting, the
  // failed batch with its 20 chunks tried, and the failure, which carries no count.
  expect(steps().slice(2)).toEqual(['embedding 0/45', 'embedding 20/45 GENERIC', 'error 0/0 GENERIC']);
});

test('old vectors stay when the login ends before they are made anew', async () => {
  const path = join(folder, 'a.md');
  writeFileSync(path, '新');
  addDocument(category, path, [{ content: '旧', vector: [1] }]);
  changeAccountDuringFirstRequest();
  await vectorize.reembedAll(window);
  // The login changes during the probe, so the text of the document is not sent and its old chunk
  // stays.
  expect([service.inputs(), states()]).toEqual([[['test']], ['ready 1']]);
});

// The deletion starts during the second batch of the first document. That run finds its document
// gone when it next writes, and the second document is refused before its first request. Two
// batches and the one text of the other category make three requests.
test('documents deleted under a run fail and leave nothing, and the run goes on', async () => {
  const doomed = category;
  add('a.md', textOf(45));
  add('b.md', 'b');
  // Its 3000 chunks keep the deletion busy while the run goes on.
  addDocument(doomed, 'slow to remove', Array(3000).fill({ content: '字', vector: [1] }));
  // From here `add` and `states` use the new category; the old one is still reached through
  // `doomed`.
  category = knowledge.createCategory({ name: '其他' }).id;
  add('c.md', 'c');
  let deleted: Promise<boolean> | undefined;
  service.answer = (request) => {
    if (request === 2) deleted = knowledge.deleteCategory(doomed);
    return undefined;
  };
  expect(await vectorize.all(window)).toEqual({ processed: 1, failed: 2 });
  expect([await deleted, states(), countChunkRows()]).toEqual([true, ['ready 1'], [1, 1]]);
  expect(service.requests).toHaveLength(3);
});

// The deletion is not awaited, so the run meets a document that is just leaving. It is turned away
// before any progress is sent.
test('no run takes a document that is being deleted', async () => {
  const id = addDocument(category, 'a.md', [{ content: '字' }]);
  const deleted = knowledge.delete(id);
  await expect(vectorize.document(window, id)).rejects.toThrow('知识文档不存在');
  expect([await deleted, events()]).toEqual([true, []]);
});

// The database closes during request 2 and opens again only after the failed batch was reported.
// What the run wants to store meanwhile waits behind the gate instead of failing.
test('a run waits while the files are moved, and goes on afterwards', async () => {
  add('a.md', textOf(45));
  const failedBatch = new Promise((resolve) =>
    window.onPush('vectorize:progress', (each) => each.errorCode && resolve(0)),
  );
  service.answer = (request) => {
    if (request !== 2) return undefined;
    // The extra turn of the event loop lets the run reach its next write while the database is
    // still closed.
    void whileOthersWait(() => whileDatabaseIsClosed(() => failedBatch.then(() => new Promise(setImmediate))));
    return { status: 500 };
  };
  expect(await vectorize.all(window)).toEqual({ processed: 1, failed: 0 });
  // Both counts include the 20 chunks whose batch failed, so neither tells how many vectors there
  // are.
  expect(countChunkRows()).toEqual([45, 45]);
});

// Both documents were left in processing, so the start sets them waiting and removes their chunks,
// which the 3000 of the second draw out. Request 2 is answered only when that removal is over, by
// which time the first 20 new chunks are stored. All 25 must be there at the end.
test('the removal of old chunks takes none that a run makes meanwhile', async () => {
  writeFileSync(join(folder, 'a.md'), textOf(25));
  const old = { content: '旧', vector: [1] };
  const id = addDocument(category, join(folder, 'a.md'), [old], 'processing');
  addDocument(category, 'slow to remove', Array(3000).fill(old), 'processing');
  const removed = startKnowledge();
  service.answer = (request) => (request === 2 ? removed.then(() => undefined) : undefined);
  await vectorize.document(window, id);
  expect([states(), countChunkRows()]).toEqual([
    ['ready 25', 'pending 0'],
    [25, 25],
  ]);
});

test('at the start a document whose run was cut short waits again, and the others are as they were', async () => {
  for (const status of ['processing', 'pending', 'ready', 'error'] as const) {
    addDocument(category, status, [{ content: status, vector: [1] }], status);
  }
  await startKnowledge();
  // Newest first: the interrupted document is the last one and waits again.
  expect(knowledge.list(category).map(({ status }) => status)).toEqual(['error', 'ready', 'pending', 'pending']);
  // Only the ready and the failed document keep their chunk; those of the two waiting ones are
  // removed.
  expect(countChunkRows()).toEqual([2, 2]);
});
