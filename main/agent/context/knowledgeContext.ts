// What a turn tells the model about the knowledge base before it searches by itself.
import { messageOf } from '#common/errors';
import type { Message } from '#common/records/conversation';
import type { KbCategory } from '#common/records/knowledge';
import { throwIfAborted } from '#main/core/abort';
import { embedText } from '#main/knowledge/embedding';
import { LONGEST_TEXT } from '#main/knowledge/fittingTexts';
import { snippetOf } from '#main/knowledge/kbTools';
import { listCategories } from '#main/knowledge/library/categories';
import { listKnowledgeBases, listReadyDocuments } from '#main/knowledge/library/documents';
import { DEFAULT_THRESHOLD, DEFAULT_TOP_K, searchHybrid } from '#main/knowledge/search/search';

const KB_SUMMARY_DOCS_PER_CATEGORY = 20;
/** Earlier messages that are put before the question, so that a follow-up finds what it refers to. */
const QUERY_WINDOW = 4;
/** The question stands at its end. */
const QUERY_CHARACTERS = 2000;

/** The inventory for the agent's description of itself. */
export function describeKnowledge(categoryIds: string[]): string {
  try {
    const categories = listCategories().filter(({ id }) => categoryIds.includes(id));
    return buildKbInventorySummary(categoryIds, categories);
  } catch {
    // A library that can't be read must not keep the agent from describing itself, so the number
    // of chosen ids has to do.
    return `知识库: 已启用 (${categoryIds.length} 个分类)`;
  }
}

function buildKbInventorySummary(categoryIds: string[], categories: KbCategory[]): string {
  // Ids that match no category also lead here, not just an empty choice.
  if (!categories.length) return `知识库: 已启用 (${categoryIds.length} 个分类，但分类不可读)`;
  const lines = categories.map(({ id, name }) => {
    const documents = listKnowledgeBases(id);
    const ready = documents.filter(({ status }) => status === 'ready');
    // Whatever is not ready counts as waiting, whichever other status it has.
    const pending = documents.length - ready.length;
    // With 23 ready documents, 20 are named and the line ends with the 3 others. Zero or less adds
    // nothing.
    const more = ready.length - KB_SUMMARY_DOCS_PER_CATEGORY;
    const names = ready.slice(0, KB_SUMMARY_DOCS_PER_CATEGORY).map((document) => document.name);
    return (
      `- 分类「${name}」(${ready.length} 个就绪文档${pending ? `, 另 ${pending} 个待向量化` : ''})` +
      (names.length ? `: ${names.join(', ')}` : '') +
      (more > 0 ? `, 等 ${more} 个` : '')
    );
  });
  return [
    `知识库: 已启用 ${categories.length} 个分类`,
    ...lines,
    '用户询问知识库里有什么时，调用 kb_list；初次检索结果不准确时，改写查询后调用 kb_search。',
  ].join('\n');
}

/** The system message with what the user's question finds by itself; nothing while no document is ready. */
export async function retrieveKnowledge(
  categoryIds: string[],
  question: string,
  earlier: Pick<Message, 'role' | 'content'>[],
  signal: AbortSignal,
): Promise<string | undefined> {
  try {
    const documents = listReadyDocuments(categoryIds);
    // Undefined means that there was nothing to search. A search without hits gives NOTHING_FOUND
    // instead, which sends the model on to kb_search.
    if (!documents.length) return undefined;
    const query = [...earlier.slice(-QUERY_WINDOW), { role: 'user', content: question }]
      .map(({ role, content }) => `${role === 'user' ? 'Q' : 'A'}: ${content}`)
      .join('\n');
    // Cut from the front, so that the question survives: one of 100 characters leaves room for the
    // last 1,896 of what was said before it. Without earlier messages the question goes without
    // its "Q: ".
    const sought = (earlier.length ? query : question).slice(-QUERY_CHARACTERS);
    const { embedding } = await embedText(sought, { signal });
    const ids = documents.map(({ id }) => id);
    // The vector carries the earlier messages too, while the text search gets the bare question,
    // so that words from older turns don't count as sought.
    const hits = await searchHybrid({ embedding, text: question }, ids);
    console.log(
      `[chat] knowledge: ${hits.length} chunks of ${ids.length} documents, top score ${hits[0]?.score ?? '-'}`,
    );
    if (!hits.length) return NOTHING_FOUND;
    const nameOf = (id: string) => documents.find((document) => document.id === id)?.name ?? '未知文档';
    // The content is cut to LONGEST_TEXT, since a single stored chunk may be long enough to fill
    // the prompt.
    const chunks = hits.map(
      ({ chunk, score }, index) =>
        `[${index + 1}] (相关度 ${score.toFixed(3)}, 来源: ${nameOf(chunk.knowledge_base_id)})\n${snippetOf(chunk.content, LONGEST_TEXT).content}`,
    );
    return [
      `以下是从知识库初次检索到的 ${hits.length} 个片段（按相关性降序）：`,
      chunks.join('\n\n'),
      USAGE_RULES,
    ].join('\n\n');
  } catch (error) {
    // Only a cancelled turn goes up as an error. Other failures become a text for the model, so
    // the turn goes on and the user can be told.
    throwIfAborted(signal);
    const reason = messageOf(error, '未知错误');
    console.warn(`[chat] knowledge retrieval failed: ${reason}`);
    return (
      `知识库初次检索失败：${reason}。可以调用 kb_search 再试一次；如果仍然失败，` +
      '必须如实告诉用户“知识库检索暂时不可用”，不要假装检索到了内容。'
    );
  }
}

/**
 * The 0.4 is written out here and does not follow DEFAULT_THRESHOLD, so a change there has to be
 * weighed here too.
 */
const USAGE_RULES = `使用规则：
1. 片段足以回答时，直接依据片段作答，并在末尾注明引用的文档，格式为“来源：xxx”。
2. 相关度普遍偏低（低于 0.4）或片段与问题不符时，改写查询后调用 kb_search 再次检索。
3. 用户询问知识库里有什么时，调用 kb_list，不要根据这几个片段猜测。`;

const NOTHING_FOUND =
  `针对本次问题的初次检索（topK=${DEFAULT_TOP_K}, threshold=${DEFAULT_THRESHOLD}）没有找到相关片段。` +
  '如果问题与知识库有关，请改写查询后调用 kb_search；用户询问知识库里有什么时，调用 kb_list。';

/**
 * Its second rule presupposes that the model has kb_search at hand.
 */
export const KNOWLEDGE_ONLY = `你只能依据知识库中的内容回答：
1. 已有片段能回答问题时，依据片段作答并注明来源。
2. 片段与问题不符时，先改写查询，至少调用一次 kb_search，再作判断。
3. 只有多次检索都没有结果，才回答“知识库中未找到相关信息”。
4. 绝不使用通用知识编造答案。`;
