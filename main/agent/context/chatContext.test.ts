/*
 * Checks what a model is sent for a stored conversation. `add` stores messages in a fresh
 * conversation for each test, and `contextOf` reads them back, builds the context for a new bot
 * and returns the finished messages. Embeddings come from `service`, whose `answer` some tests
 * replace to make look-ups fail and whose recorded requests show what was asked. The choice of
 * reference pictures and the summary request are tested directly, without a context.
 */
import { beforeEach, expect, test, vi } from 'vitest';
import type { ChatAttachment, ModelMessage } from '#common/chat';
import type { BotInput } from '#common/records/bot';
import type { Conversation, Message, MessageInput } from '#common/records/conversation';
import { getDatabase } from '#main/core/store/database';
import { createCategory } from '#main/knowledge/library/categories';
import { createBot } from '#main/records/bots';
import { createConversation, getConversation, updateConversationImageModel } from '#main/records/conversations';
import { addMessage } from '#main/records/messages';
import { createPersona } from '#main/records/personas';
import { addDocument, useEmbeddingService } from '#main/testing/knowledge';
import { useTemporaryUserData } from '#main/testing/userData';
import { createMcpServer } from '../mcp/mcpServers';
import { readRecentImages, resolveImageGenRefImages } from '../tools/referenceImages';
import { buildContext } from './chatContext';
import { readRecentMessages } from './history';
import { summaryRequest, upsertSummary } from './summaries';

useTemporaryUserData();
/**
 * Texts that mention '答案' or '关机' point one way and all others at a right angle to it, so these
 * words alone decide what a search finds.
 */
const service = useEmbeddingService((text) => (/答案|关机/.test(text) ? [1, 0] : [0, 1]));
vi.spyOn(console, 'log').mockImplementation(() => {});
vi.spyOn(console, 'warn').mockImplementation(() => {});

let conversation: Conversation;
beforeEach(() => {
  conversation = createConversation(createBot({ name: '助手' }).id);
});

const add = (role: MessageInput['role'], content: string, more: Partial<MessageInput> = {}) =>
  addMessage({ conversation_id: conversation.id, role, content, ...more });
/**
 * Ids are taken as given, so a test can also store calls with empty or repeated ids.
 */
const calls = (...ids: string[]) => ({
  tool_calls: ids.map((id) => ({ id, type: 'function' as const, function: { name: 'f', arguments: '{}' } })),
});
const image = (name: string): ChatAttachment => ({
  id: `id-${name}`,
  name,
  type: 'image',
  data: `data:image/png;${name}`,
});

/**
 * By default the history is read at the moment of the call. A test can pass an earlier reading
 * instead, so that messages stored since then are in the database but not in the history.
 */
async function contextOf(
  input: Partial<BotInput> = {},
  signal = new AbortController().signal,
  history = readRecentMessages(conversation.id),
): Promise<ModelMessage[]> {
  const bot = createBot({ name: '助手', ...input });
  const context = await buildContext({
    bot,
    conversation: getConversation(conversation.id) as Conversation,
    modelId: 'm',
    selection: {
      skillIds: bot.skill_ids,
      mcpIds: bot.mcp_ids,
      promptSkillDirs: [],
      kbCategoryIds: bot.kb_category_ids,
      enableImageGen: Boolean(bot.enable_image_gen),
    },
    promptSkills: [],
    workspace: '/workspace',
    recentImages: () => readRecentImages(conversation.id),
    history,
    signal,
  });
  // No further shortening here, but `buildContext` has already fitted the messages to the budget
  // it assumes for the model. That is why the tests with long texts still see messages left out.
  return context.within(Number.POSITIVE_INFINITY);
}

test('tool answers stand directly behind their calls and in their order, also where the turn was cut off', () => {
  add('user', '1');
  // Of these two calls only "a" gets an answer before the turn is cut off. An answer for "b" is
  // put in behind 'only a', saying that the call may not have run.
  add('assistant', 'half', calls('a', 'b'));
  add('tool', 'only a', { tool_call_id: 'a' });
  add('assistant', '[已中断]');
  add('user', '2');
  add('assistant', '', calls('a', 'b'));
  // Stored between the calls and their answers, and the answers in reverse. Read back, A and B
  // follow their calls in the order of the calls, and this message comes after them.
  add('user', 'in between');
  add('tool', 'B', { tool_call_id: 'b' });
  add('tool', 'A', { tool_call_id: 'a' });
  // A call with an empty id is dropped together with its text. Two calls that share an id are kept
  // and take their answers in the order stored.
  add('assistant', 'no service takes this', calls(''));
  add('assistant', 'one id', calls('a', 'a'));
  for (const content of ['first', 'second']) add('tool', content, { tool_call_id: 'a' });
  add('assistant', '\n\u3000\n'); // services refuse blank texts
  add('user', '3');
  // A message with blank content shows the number of its calls instead, hence the 2 in the
  // expected list.
  const seen = readRecentMessages(conversation.id).map(({ content, tool_calls }) => content || tool_calls.length);
  const cutOff = expect.stringContaining('可能没有运行');
  expect(seen).toEqual([
    '1',
    'half',
    'only a',
    cutOff,
    '[已中断]',
    '2',
    2,
    'A',
    'B',
    'in between',
    'one id',
    'first',
    'second',
    '3',
  ]);
});

test('the newest twelve messages go with the question; failed replies and work with tools take no place among them', async () => {
  // One round stores six messages: one with five calls, then their five results. Counted like the
  // rest, two rounds would fill the twelve places.
  const work = (round: number) => {
    const ids = Array.from({ length: 5 }, (_, index) => `${round}-${index}`);
    add('assistant', '', calls(...ids));
    for (const id of ids) add('tool', id, { tool_call_id: id });
  };
  for (let index = 0; index < 8; index++) {
    add('user', `问${index}`);
    work(index);
    add('assistant', index === 4 ? '[Error] <html>502</html>' : `答${index}`);
  }
  add('user', '再问');
  const history = readRecentMessages(conversation.id);
  const isWork = ({ role, tool_calls }: Message) => role === 'tool' || tool_calls.length > 0;
  // Twelve messages and the question. The failed reply to '问4' is missing and its place goes to an
  // older message, so the list reaches back to '答1'.
  expect(history.flatMap((message) => (isWork(message) ? [] : [message.content])).join()).toBe(
    '答1,问2,答2,问3,答3,问4,问5,答5,问6,答6,问7,答7,再问',
  );
  // Of the work only the newest, since it is long
  const context = await contextOf();
  expect(context.flatMap(({ role, content }) => (role === 'tool' ? [content.slice(0, 2)] : []))).toEqual(
    [6, 7].flatMap((round) => Array(5).fill(`${round}-`)),
  );
});

// Eight rounds are stored and the newest six, 2 to 7, go along whole. Rounds 0 and 1 shrink to one
// note each, placed directly before the question. Once '好' has answered that question, the notes
// are gone while the six rounds stay.
test('of long work that was broken off, the next question hears every call, and later ones no more', async () => {
  add('user', '写');
  for (let round = 0; round < 8; round++) {
    add('assistant', '', calls('a'));
    add('tool', `${round}`, { tool_call_id: 'a' });
  }
  add('assistant', '[已中断]');
  add('user', '继续');
  // The first message is the system prompt, which the comparison leaves out.
  const said = async () => (await contextOf()).slice(1).map(({ content }) => content);
  const note = '（此前调用过：f {}，结果从略）';
  const newest = [2, 3, 4, 5, 6, 7].flatMap((round) => ['', `${round}`]);
  expect(await said()).toEqual(['写', ...newest, '[已中断]', note, note, '继续']);
  add('assistant', '好');
  add('user', '谢谢');
  expect(await said()).toEqual(['写', ...newest, '[已中断]', '继续', '好', '谢谢']);
});

test('what was said last goes with the question, although the model seems to have no room for it', async () => {
  const lengths = async () => (await contextOf()).slice(1).map(({ content }) => content.length);
  for (const question of ['你好', '写一篇长文']) {
    add('user', question);
    add('assistant', '长'.repeat(20_000));
  }
  add('user', '改短一点');
  // The first exchange has been dropped to make room. What remains is '写一篇长文' with 5 characters,
  // its answer of 20,000, and the question with 4.
  expect(await lengths()).toEqual([5, 20_000, 4]);
  add('user', '长'.repeat(30_000));
  add('assistant', '[Error] 502');
  add('user', '再试');
  // The long message got only an error for an answer, so it still counts as unanswered and stays
  // whole however long it is. The error itself is not sent, and the older exchange gives way.
  expect(await lengths()).toEqual([30_000, 2]);
});

test('a long conversation is read back only as far as its newest messages and pictures need', () => {
  const insert = vi.spyOn(getDatabase(), 'prepare');
  add('user', 'old', { attachments: Array.from({ length: 14 }, (_, index) => image(String(index))) });
  for (let index = 0; index < 300; index++) add('assistant', `answer ${index}`);
  add('user', 'new', { attachments: [image('new'), { name: 'x', type: 'document', data: 'text' }] });
  // Forgets the statements prepared while storing, so that the count below covers the reading
  // alone: one statement, although more than 300 messages are stored.
  insert.mockClear();
  expect(readRecentMessages(conversation.id).map(({ content }) => content)).toEqual([
    ...Array.from({ length: 12 }, (_, index) => `answer ${288 + index}`),
    'new',
  ]);
  expect(insert).toHaveBeenCalledTimes(1);
  // Twelve pictures, the newest first: 'new', then 13 down to 3 from a message far older than
  // those read above. Within a message the last attachment counts as the newest, and the document
  // is passed over.
  expect(readRecentImages(conversation.id).map(({ name }) => name)).toEqual([
    'new',
    ...Array.from({ length: 11 }, (_, index) => String(13 - index)),
  ]);
});

test('pictures and documents of a message follow its text; a long document is cut when it cannot be searched', async () => {
  // Without embeddings the long document cannot be searched for fitting parts, so its beginning is
  // sent instead. A document of exactly 8000 characters goes whole, one of 20,000 is cut to 8000
  // with a remark on its full length.
  service.answer = () => ({ status: 503 });
  const document = (length: number): ChatAttachment => ({ name: 'd.txt', type: 'document', data: 'x'.repeat(length) });
  add('user', '看', { attachments: [document(8000), image('p'), document(20_000)] });
  expect((await contextOf()).at(-1)).toEqual({
    role: 'user',
    content: [
      { type: 'text', text: '看' },
      { type: 'text', text: `[d.txt]\n${'x'.repeat(8000)}` },
      { type: 'image_url', image_url: { url: 'data:image/png;p' } },
      { type: 'text', text: `[d.txt]\n${'x'.repeat(8000)}\n...(truncated, 20000 chars total)` },
    ],
  });
});

test('the system messages tell of persona, servers, pictures and summary', async () => {
  updateConversationImageModel(conversation.id, 'provider', 'painter');
  upsertSummary(conversation.id, '用户喜欢猫', 5);
  add('user', '画', { attachments: [image('cat')] });
  const persona_id = createPersona({ name: 'p', system_prompt: '你是画家' }).id;
  const mcp_ids = [createMcpServer({ name: '浏览器', command: 'x' }).id];
  // No knowledge base is chosen here, so the summary comes directly behind the base prompt.
  const [base, summary] = (await contextOf({ persona_id, mcp_ids, enable_image_gen: 1 })).map(({ content }) => content);
  const servers = `MCP服务: 浏览器 (它们按相对路径读写的文件位于 ${process.cwd()})`;
  for (const part of ['模型: m', servers, '/workspace', '- model_id: painter', '1. id=id-cat, name=cat'])
    expect(base).toContain(part);
  // The persona's text must close the base prompt, behind all the facts checked above.
  expect(base).toMatch(/你是画家$/);
  expect(summary).toBe('以下是之前对话的摘要，请在回答时参考：\n用户喜欢猫');
});

/**
 * The draft's vector [1, 0] would match a question about '关机' perfectly. If it is missing from the
 * result, that is due to its 'pending' state and not to a poor score.
 */
function addManuals(): string {
  const { id } = createCategory({ name: '手册' });
  addDocument(id, '说明书', [{ content: '按红键', vector: [4, 3] }]);
  addDocument(id, '草稿', [{ content: '拔电源', vector: [1, 0] }], 'pending');
  return id;
}

test('the question is looked up in the knowledge base together with the end of what was said before', async () => {
  for (const answer of ['很早', '长'.repeat(3000), '答']) {
    add('user', '再说');
    add('assistant', answer);
  }
  add('user', '怎么关机');
  // Read before the next message is stored, as when a new question replaces a running turn. What
  // the old turn stores behind the question must not get into the search text.
  const history = readRecentMessages(conversation.id);
  add('assistant', '[上一轮已被新消息中断]');
  const context = await contextOf({ kb_category_ids: [addManuals()], kb_only: 1 }, undefined, history);
  const [base, chunks, only] = context.map(({ content }) => content);
  // These 19 characters are the newest part of the search text, which is 2000 long in all. The
  // remaining 1981 are the end of the long answer, so '很早' no longer fits.
  const sought = '\nQ: 再说\nA: 答\nQ: 怎么关机';
  expect(service.inputs()).toEqual([['长'.repeat(2000 - sought.length) + sought]]);
  expect(base).toContain('- 分类「手册」(1 个就绪文档, 另 1 个待向量化): 说明书');
  // The question gets the vector [1, 0] and the chunk has [4, 3], of length 5, so the cosine is 4
  // / 5 = 0.8.
  expect(chunks).toContain('[1] (相关度 0.800, 来源: 说明书)\n按红键');
  expect(chunks).not.toContain('拔电源');
  expect(only).toContain('知识库中未找到相关信息');
});

test('a failed look-up is told to the model; a cancelled one ends the turn', async () => {
  const handle = new AbortController();
  const agent = { kb_category_ids: [addManuals()] };
  service.answer = () => ({ status: 503, body: 'no service' });
  add('user', '问');
  expect((await contextOf(agent))[1]?.content).toMatch(/^知识库初次检索失败：.*no service/);
  // The service still fails as before, but with an aborted signal the error is thrown and not
  // written into the prompt.
  handle.abort();
  await expect(contextOf(agent, handle.signal)).rejects.toThrow('Aborted');
});

test('the fitting parts of a long document are found once and remembered, also when the service refuses one', async () => {
  // Refuses a request whose last text ends in '坏', which is how the document ends. The parts
  // embedded by other requests must still be found.
  service.answer = () => (service.inputs().at(-1)?.at(-1)?.endsWith('坏') ? { status: 400 } : undefined);
  // The answer stands behind 9000 characters, so merely cutting the document at 8000 would lose
  // it.
  const data = `${'无关'.repeat(4500)}答案是42${'无关'.repeat(500)}坏`;
  add('user', '答案？', { attachments: [{ name: 'd', type: 'document', data }] });
  const first = await contextOf();
  const paidFor = service.requests.length;
  const second = await contextOf();
  // Searched in JSON, where line breaks are escaped, so that "." also passes over them. The answer
  // must come within 600 characters of the heading, hence among the first of the eight parts
  // shown.
  expect(JSON.stringify(first.at(-1))).toMatch(/\(d: 23 chunks, showing top 8 relevant\).{0,600}答案是42/);
  expect(second).toEqual(first);
  // The second context is equal to the first and has cost no further request, not even for the
  // part that was refused.
  expect(service.requests).toHaveLength(paidFor);
});

test.each([
  { why: 'ids in one text', args: { ref_image_ids: 'id-b, id-c, gone' }, text: '', expected: ['b', 'c'] },
  {
    why: 'a name that two pictures share means the older',
    args: { ref_image_ids: ['same'] },
    text: '',
    expected: ['a'],
  },
  { why: 'words about a picture', args: {}, text: '把这张改亮', expected: ['d', 'c', 'b', 'a'] },
  { why: 'no word about a picture', args: { prompt: 'a cat', ref_images: ['AAAA'] }, text: '画猫', expected: [] },
  { why: 'pictures of this message', args: {}, text: '画猫', current: ['d'], expected: ['d'] },
])('references of an order: $why', ({ args, text, expected, current = [] }) => {
  // "a" and "b" share the name 'same'. The pictures are passed newest first, as d, c, b, a, so the
  // older of the two is "a".
  const ref = (name: string) => ({
    id: `id-${name}`,
    name: 'ab'.includes(name) ? 'same' : name,
    data: name,
    messageId: '',
  });
  expect(resolveImageGenRefImages(args, ['d', 'c', 'b', 'a'].map(ref), current.map(ref), text)).toEqual(expected);
});

test('a summary stays within the model by leaving out the oldest lines', () => {
  const older = Array.from({ length: 100 }, (_, index) => ({
    role: 'user' as const,
    content: `第${index}句${'话'.repeat(50)}`,
  }));
  const text = summaryRequest(older, '旧摘要', 2000)[1]?.content as string;
  expect(text).toMatch(/^之前的摘要：旧摘要\n\n需要摘要的对话：\n用户: 第\d+句/);
  expect(text).toContain('第99句');
  expect(text).not.toContain('第50句');
  // A single line longer than the whole limit must not leave the request empty; at least its
  // beginning is sent.
  expect(summaryRequest([{ role: 'user', content: '长'.repeat(9000) }], '', 2000)[1]?.content).toContain('用户: 长长');
});
