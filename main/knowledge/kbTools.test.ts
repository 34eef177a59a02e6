/*
 * Runs the knowledge tools on a small library with three categories, of which `call` enables
 * manuals and drafts unless told otherwise. The secrets and the failed drafts match the query
 * better than the manual does, so they would come first if they leaked into a search. Failures are
 * expected as an `error` in the result, never as a rejection.
 */
import { beforeAll, expect, test } from 'vitest';
import { setSetting } from '#main/core/store/settings';
import { addDocument, useEmbeddingService } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { executeKbTool } from './kbTools';
import { createCategory } from './library/categories';

useTemporaryUserData();
/**
 * Each text gets this vector. The manual's [2, 1] then scores 2 / √5 = 0.894, the others 1.
 */
const service = useEmbeddingService(() => [1, 0]);
const ids = { manuals: '', drafts: '', secrets: '' };

beforeAll(() => {
  for (const name of ['manuals', 'drafts', 'secrets'] as const) ids[name] = createCategory({ name }).id;
  addDocument(ids.manuals, '说明书', [{ content: '长'.repeat(1000), vector: [2, 1] }]);
  addDocument(ids.secrets, '机密', [{ content: '问', vector: [1, 0] }]);
  // With the scan below, drafts hold 52 documents, 2 more than the 50 that a list shows.
  for (let count = 0; count < 51; count++)
    addDocument(ids.drafts, '草稿', [{ content: '问', vector: [1, 0] }], 'error');
  addDocument(ids.drafts, '扫描件', [], 'unvectorizable');
});

const call = (name: string, args: Record<string, unknown> = {}, kbCategoryIds = [ids.manuals, ids.drafts]) =>
  executeKbTool(name, args, { kbCategoryIds });

test('a search finds ready documents of the turn only, whatever the model asks for', async () => {
  expect(await call('kb_search', { query: ' 问 ', category_ids: Object.values(ids) })).toEqual({
    results: [{ rank: 1, score: 0.894, source: '说明书', content: `${'长'.repeat(800)}...`, truncated: true }],
    total: 1,
    query: '问',
    top_k: 5,
    scanned_documents: 1,
  });
  expect(await call('kb_search', { query: '问', category_ids: [ids.secrets] })).toEqual({
    error: `指定的 category_ids 均未启用。已启用分类: ${ids.manuals}, ${ids.drafts}`,
  });
  expect(await call('kb_search', { query: '问' }, [ids.drafts])).toMatchObject({ results: [], total: 0 });
  // Only the first search needed a vector; the one without an enabled category and the one without
  // ready documents ended earlier.
  expect(service.requests).toHaveLength(1);
});

// Zero and words give the default of 5, other values are rounded and kept between 1 and 20.
test.each([
  [0, 5],
  ['many', 5],
  [50, 20],
  [-3, 1],
  ['8', 8],
  [2.6, 3],
])('top_k %s means %i', async (top_k, used) => {
  expect(await call('kb_search', { query: '问', top_k })).toMatchObject({ top_k: used });
});

test('lists and statistics stay within the turn too', async () => {
  // The scan was added last but is listed first, followed by 49 of the 51 failed drafts.
  const documents = [{ status: 'unvectorizable' }, ...Array(49).fill({ name: '草稿', status: '失败', chunks: 1 })];
  expect(await call('kb_list')).toMatchObject({
    scope: 'all_enabled',
    categories: [
      { category_name: 'drafts', total_docs: 52, ready_docs: 0, documents, truncated: true, truncated_remaining: 2 },
      { category_name: 'manuals', ready_docs: 1, truncated: false },
    ],
  });
  // The error names enabled categories only, so it doesn't reveal what the refused one is called.
  expect(await call('kb_list', { category_id: ids.secrets }, [ids.manuals])).toEqual({
    error: `分类 ${ids.secrets} 未启用或不存在。已启用分类：manuals(${ids.manuals})`,
  });
  expect(await call('kb_stats')).toMatchObject({ total_categories: 2 });
  expect(await call('kb_list', {}, [])).toEqual({ error: expect.stringContaining('未启用任何知识库分类') });
});

test('failures are answers for the model', async () => {
  expect(await call('kb_search')).toEqual({ error: '缺少 query 参数' });
  service.answer = () => ({ status: 500 });
  expect(await call('kb_search', { query: '问' })).toEqual({
    error: '向量化 query 失败: Embedding API 请求失败 (500): {}',
  });
  // Without an address the search fails before any request, and the answer carries the error's
  // code.
  setSetting('vector_api_base', '');
  expect(await call('kb_search', { query: '问' })).toEqual({
    error: '向量服务不可用 (NOT_CONFIGURED): 向量服务未配置：请在设置中配置向量服务的 API 地址',
  });
});
