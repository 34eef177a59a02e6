// The knowledge tools of an agent. No answer reaches beyond the categories of the turn, and a failure is an answer.

import { messageOf } from '#common/errors';
import { clamp } from '#common/numbers';
import type { KbCategory, KnowledgeBase } from '#common/records/knowledge';
import { EmbeddingUnavailableError, embedText } from './embedding';
import { listCategories } from './library/categories';
import { listKnowledgeBases, listReadyDocuments } from './library/documents';
import { DEFAULT_TOP_K, searchHybrid } from './search/search';
import { getVectorStatsForUI } from './statistics';

const KB_LIST_MAX_DOCS_PER_CATEGORY = 50;
const KB_SEARCH_MAX_TOP_K = 20;
const KB_SNIPPET_MAX_CHARS = 800;

const NO_CATEGORIES =
  '当前对话未启用任何知识库分类，无法使用知识库工具。请用户在 bot 设置中绑定分类，或在对话工具栏临时勾选。';
const NO_READY_DOCUMENTS = '当前启用的分类下没有已就绪（ready）的文档，请先完成向量化';

/**
 * A status without an entry here still reaches the agent: describeKnowledgeBase then passes on the
 * stored word unchanged.
 */
const STATUS_WORDS = new Map([
  ['ready', '就绪'],
  ['pending', '待向量化'],
  ['processing', '向量化中'],
  ['error', '失败'],
  ['', '未知'],
]);

type Args = Record<string, unknown>;

/**
 * The enabled categories come from the turn and not from the arguments, which can only narrow
 * them. An empty list is turned away before any tool runs, so the functions below can count on at
 * least one id.
 */
export async function executeKbTool(
  name: string,
  args: Args,
  { kbCategoryIds: enabled }: { kbCategoryIds: string[] },
  signal?: AbortSignal,
): Promise<object> {
  if (!enabled.length) return { error: NO_CATEGORIES };
  if (name === 'kb_list') return orFailure('读取知识库失败', () => list(args, enabled));
  if (name === 'kb_search') return search(args, enabled, signal);
  if (name === 'kb_stats') return orFailure('读取统计失败', () => stats(enabled));
  return { error: `未知的知识库工具: ${name}` };
}

async function orFailure(what: string, answer: () => object | Promise<object>): Promise<object> {
  try {
    // The await keeps a rejected promise inside this try. Returned bare, the promise would reject
    // at the caller and no answer would be made of it.
    return await answer();
  } catch (error) {
    if (error instanceof EmbeddingUnavailableError)
      return { error: `向量服务不可用 (${error.code}): ${error.message}` };
    return { error: `${what}: ${messageOf(error)}` };
  }
}

function list({ category_id }: Args, enabled: string[]) {
  // Filtered before the lookup, so an existing category that is not enabled gets the same answer
  // as an unknown id, and the error names enabled ones only.
  const categories = listCategories().filter(({ id }) => enabled.includes(id));
  if (typeof category_id !== 'string' || !category_id) {
    return { categories: categories.map(describeCategory), scope: 'all_enabled' };
  }
  const category = categories.find(({ id }) => id === category_id);
  if (category) return { categories: [describeCategory(category)], scope: 'single_category' };
  const names = categories.map(({ id, name }) => `${name}(${id})`).join(', ') || '无';
  return { error: `分类 ${category_id} 未启用或不存在。已启用分类：${names}` };
}

function describeCategory({ id, name, description }: KbCategory) {
  const documents = listKnowledgeBases(id);
  // With 63 documents, 50 are listed and 13 remain, so the list counts as truncated; with 50 or
  // fewer, 0 remain. Both totals are taken from the whole list, not from the part that is shown.
  const remaining = Math.max(0, documents.length - KB_LIST_MAX_DOCS_PER_CATEGORY);
  return {
    category_id: id,
    category_name: name,
    description,
    total_docs: documents.length,
    ready_docs: documents.filter(({ status }) => status === 'ready').length,
    documents: documents.slice(0, KB_LIST_MAX_DOCS_PER_CATEGORY).map(describeKnowledgeBase),
    truncated: remaining > 0,
    truncated_remaining: remaining,
  };
}

function describeKnowledgeBase({ name, status, chunk_count }: KnowledgeBase) {
  return { name, status: STATUS_WORDS.get(status) ?? status, chunks: chunk_count };
}

async function search(args: Args, enabled: string[], signal?: AbortSignal) {
  const query = String(args.query ?? '').trim();
  if (!query) return { error: '缺少 query 参数' };
  // Zero and what is no number fall back to the default; then 2.6 becomes 3, 50 becomes 20 and -3
  // becomes 1.
  const topK = clamp(Math.round(Number(args.top_k) || DEFAULT_TOP_K), 1, KB_SEARCH_MAX_TOP_K);
  const asked = Array.isArray(args.category_ids) && args.category_ids.length ? args.category_ids.map(String) : enabled;
  // Ids that are not enabled are dropped silently as long as one enabled id is left. If none is,
  // the answer is an error and not a search through all categories.
  const categoryIds = asked.filter((id) => enabled.includes(id));
  if (!categoryIds.length) return { error: `指定的 category_ids 均未启用。已启用分类: ${enabled.join(', ')}` };
  // Serves twice: its keys are the documents to be searched, its values the source names in the
  // results.
  const names = new Map(listReadyDocuments(categoryIds).map(({ id, name }) => [id, name]));
  if (!names.size) return { results: [], total: 0, message: NO_READY_DOCUMENTS };

  return orFailure('向量化 query 失败', async () => {
    const { embedding } = await embedText(query, { signal });
    // The inner wrapper catches failures of the retrieval first, so the outer message about the
    // query is left for those of embedText.
    return orFailure('检索失败', async () => {
      const hits = await searchHybrid({ embedding, text: query }, [...names.keys()], topK);
      const results = hits.map(({ chunk, score }, index) => ({
        rank: index + 1,
        score: Math.round(score * 1000) / 1000,
        source: names.get(chunk.knowledge_base_id) || '未知文档',
        ...snippetOf(chunk.content),
      }));
      return { results, total: results.length, query, top_k: topK, scanned_documents: names.size };
    });
  });
}

/** Chunks that were stored long ago may hold whole pictures as text. */
export function snippetOf(text: string, limit = KB_SNIPPET_MAX_CHARS) {
  // A text of exactly 800 is left whole, one of 810 becomes 800 and three dots. The cut may split
  // a surrogate pair, whose lone half toWellFormed replaces.
  const truncated = text.length > limit;
  return { content: truncated ? `${text.slice(0, limit).toWellFormed()}...` : text, truncated };
}

function stats(enabled: string[]) {
  const categories = getVectorStatsForUI().filter(({ category_id }) => enabled.includes(category_id));
  return { categories, total_categories: categories.length };
}
