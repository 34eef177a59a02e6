/*
 * Runs whole chat turns through `sendMessage` against a scripted model service on this machine,
 * with real files and child processes. A test sets `model.replies`, sends a question, and then
 * compares what the model was asked, what the store holds, what the window was told and what lies
 * in the workspace. The model, window, bot and conversation are shared variables that are set up
 * anew before each test, and several tests replace the bot or the conversation themselves. Replies
 * are used up in order, one for each request that is let through, so the results of the calls in
 * reply 0 are found in request 1.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import type { ServerResponse } from 'node:http';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { ChatStreamEvent, ToolApprovalRequest } from '#common/chat';
import type { Bot, BotInput } from '#common/records/bot';
import type { Conversation } from '#common/records/conversation';
import { setCloudPermissions } from '#main/cloud/cloudAccount';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { registerWindow } from '#main/core/windows';
import { createModelProvider } from '#main/models/modelProviders';
import { createBot } from '#main/records/bots';
import {
  createConversation,
  deleteConversation,
  getConversation,
  updateConversationTitle,
  workspacePath,
} from '#main/records/conversations';
import { addMessage, getMessages } from '#main/records/messages';
import { provideTurnCancel } from '#main/records/turns';
import { sendJson } from '#main/testing/httpServer';
import { drawn, PICTURE, startImageService } from '#main/testing/imageService';
import {
  type Reply,
  type ScriptedAnswer,
  startTestModel,
  streamAnswer,
  type TestModel,
} from '#main/testing/modelService';
import { isAlive } from '#main/testing/processes';
import { holdTimers } from '#main/testing/timers';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow, type TestWindow } from '#main/testing/window';
import { getSummary, upsertSummary } from '../context/summaries';
import { createSkill } from '../function-skills/skills';
import { stopMcpServer } from '../mcp/mcpProcesses';
import { createMcpServer, updateMcpServer } from '../mcp/mcpServers';
import { needsApproval, repeatToolApprovals, requestToolApproval, respondToolApproval } from '../tools/approvals';
import { sendMessage } from './chatTurn';
import { cancelChat, cancelTurnsAndWait, getRunningTurns, isChatActive } from './runningTurns';

useTemporaryUserData();
let model: TestModel;
let window: TestWindow;
let bot: Bot;
let conversation: Conversation;

beforeAll(async () => {
  model = await startTestModel();
  vi.stubEnv('TRELLISK_CLOUD', model.url);
  vi.spyOn(console, 'log').mockImplementation(() => {});
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  setCloudToken('token');
  provideTurnCancel(cancelTurnsAndWait);
});
afterAll(() => model.stop());
beforeEach(() => {
  // Emptied for each test so that request and reply numbers count from 0 again. `writeNote`
  // answers the side requests for titles and summaries; by default it gives an empty text, so
  // those don't disturb tests that look elsewhere.
  model.requests = [];
  model.replies = [];
  model.writeNote = () => '';
  model.refused = undefined;
  // Before the first test there is no window yet, hence the optional call. Afterwards this closes
  // the window of the former test before the new one is registered.
  window?.close();
  window = createTestWindow();
  registerWindow(window);
  useBot({ tool_approval: 'off' });
});

/**
 * Replaces the conversation together with the bot, so it has to come before anything in a test
 * that reads `conversation.id`, such as a workspace path. The given input is spread last and can
 * override the name and the model.
 */
function useBot(input: Partial<BotInput>) {
  bot = createBot({ name: '助手', model_id: 'm', ...input });
  conversation = createConversation(bot.id);
}

const send = (content: string, more: { requestId?: string; deadlineMs?: number } = {}) =>
  sendMessage({ conversationId: conversation.id, botId: bot.id, content, requestId: more.requestId }, more.deadlineMs);
const stored = () => getMessages(conversation.id).map(({ role, content }) => `${role}: ${content}`);
/**
 * Filters and narrows in one step: pushes on other channels, such as approvals and titles, become
 * an empty list and vanish.
 */
const events = () =>
  window.pushed.flatMap(({ event, payload }) => (event === 'chat:stream' ? [payload as ChatStreamEvent] : []));
const eventTypes = () => events().map(({ type }) => type);
/**
 * A request carries the history again, so this answers the results of earlier rounds too, not just
 * those of the last one. That is why callers take `at(-1)` or `slice(-4)`. A request that was not
 * made gives an empty list.
 */
const toolResults = (request: number) =>
  model.requests[request]?.messages.flatMap((message) => (message.role === 'tool' ? [message.content] : [])) ?? [];
/**
 * `JSON.stringify` serves as the quoting for the shell. `command('1')` becomes `node -e "1"`, a
 * program that prints nothing and exits with 0.
 */
const command = (script: string) => ({ command: `node -e ${JSON.stringify(script)}` });

test('an agent writes a program, runs it, reads the error, mends it and answers', async () => {
  model.replies = [
    {
      content: '我先写程序。',
      calls: [['file_ops', { action: 'write', path: 'sum.js', content: 'console.log(1 +)' }]],
    },
    { calls: [['run_command', { command: 'node sum.js' }]] },
    { calls: [['file_ops', { action: 'write', path: 'sum.js', content: 'console.log(1 + 2)' }]] },
    {
      calls: [
        ['run_command', { command: 'node sum.js' }],
        ['nothing', {}],
        ['file_ops', '{"action":"write","path":"sum.js","content":"cons'],
        ['file_ops', ''],
      ],
    },
    { content: '结果是 3。' },
  ];
  await send('算一下', { requestId: 'r1' });
  expect(toolResults(2).at(-1)).toContain('SyntaxError');
  // Matches two kinds of broken arguments. The first is JSON cut off in the middle, where parsing
  // throws. The second is an empty text, which `parseArguments` accepts as `{}` for a tool without
  // required parameters but not for `file_ops`. `nothing` comes with valid arguments, so it gets
  // as far as being looked up and not found.
  const brokenOff = expect.stringMatching(/参数中途断开.*没有运行.*append/);
  expect(toolResults(4).slice(-4)).toEqual([
    expect.stringContaining('"stdout":"3\\n"'),
    '{"error":"Tool nothing not found"}',
    brokenOff,
    brokenOff,
  ]);
  expect(stored().at(-1)).toBe('assistant: 结果是 3。');
  expect(readFileSync(join(workspacePath(conversation.id), 'sum.js'), 'utf8')).toBe('console.log(1 + 2)');
  // The second write puts the former content aside under `.bak`, so the faulty first version can
  // still be read.
  expect(readFileSync(join(workspacePath(conversation.id), 'sum.js.bak'), 'utf8')).toBe('console.log(1 +)');
  // `done` closes one answer of the model and not the turn: it comes before the tools start, and
  // again after the second answer, which has calls but no text and therefore no `content` event.
  expect(eventTypes().slice(0, 6)).toEqual(['content', 'done', 'tool_start', 'tool_result', 'tool_done', 'done']);
  expect(eventTypes().slice(-2)).toEqual(['content', 'done']);
  expect(events().every(({ requestId }) => requestId === 'r1')).toBe(true);
  expect(isChatActive(conversation.id)).toBe(false);
});

// The requests are functions because the table is built while the tests are being collected, when
// no hook has run yet and no user data or bot can be relied on. What they return is spread last
// and so replaces the valid ids.
test.each([
  { why: 'no such agent', request: () => ({ botId: 'x' }), message: 'Bot not found' },
  { why: 'no such conversation', request: () => ({ conversationId: 'x' }), message: 'Conversation not found' },
  { why: 'no model', request: () => ({ botId: createBot({ name: 'x' }).id }), message: '未选择对话模型' },
])('$why: the message is refused and nothing is stored', async ({ request, message }) => {
  const given = { conversationId: conversation.id, botId: bot.id, content: '你好', ...request() };
  await expect(sendMessage(given)).rejects.toThrow(message);
  expect(stored()).toEqual([]);
  expect(window.pushed).toEqual([]);
});

test('no call under consent runs before the user has answered; a refusal is told to the model', async () => {
  useBot({ tool_approval: 'destructive' });
  const target = join(workspacePath(conversation.id), 'a.txt');
  const asked: ToolApprovalRequest[] = [];
  window.onPush('chat:toolApproval', (request) => {
    asked.push(request);
    // Holds for both questions, even though the write has been approved by the time the command is
    // asked about. An approved call is merely planned in the queue until `catchUp` or `finish`
    // begins it.
    expect(existsSync(target)).toBe(false);
    // The answer comes after the push has returned, as it would from a user, and not from within
    // it. Only the `file_ops` call is approved; the command is refused.
    setImmediate(respondToolApproval, request.request_id, request.tool === 'file_ops');
  });
  model.replies = [
    {
      calls: [
        ['file_ops', { action: 'write', path: 'a.txt', content: 'new' }],
        ['run_command', command('1')],
        ['file_ops', { action: 'exists', path: 'a.txt' }],
      ],
    },
    { content: '好' },
  ];
  await send('写文件');
  expect(asked.map(({ tool, preview }) => [tool, preview?.newContent])).toEqual([
    ['file_ops', 'new'],
    ['run_command', undefined],
  ]);
  expect(readFileSync(target, 'utf8')).toBe('new');
  expect(toolResults(1)[1]).toBe('{"error":"用户拒绝了该工具调用","tool":"run_command"}');
  // The first result event belongs to the second call: a refused call has its result without
  // running, while the approved write is still waiting. In the request to the model the results
  // keep the order of the calls, hence index 1 above.
  expect(events().find(({ type }) => type === 'tool_result')).toMatchObject({ summary: '[已拒绝]' });
  // A question that has been answered is closed, so a second answer finds nothing and says so.
  expect(respondToolApproval(asked[0]?.request_id ?? '', true)).toBe(false);
});

test.each(['off', 'destructive'] as const)(
  'the calls of an answer work on files one after another, with consent "%s"',
  async (mode) => {
    useBot({ tool_approval: mode });
    const folder = workspacePath(conversation.id);
    const asked: unknown[] = [];
    window.onPush('chat:toolApproval', ({ request_id, args, preview }) => {
      // Records the content that the preview shows as current. It can be right only if the earlier
      // calls on that file have ended before the question is put.
      asked.push([args.action ?? args.command, preview?.currentContent]);
      setImmediate(respondToolApproval, request_id, true);
    });
    const add = (content: string) => ({ action: 'append', path: '章.md', content });
    const show = 'cat 章.md';
    // The first command sleeps so that a write running beside it would be overwritten by 旧. In
    // order, 章.md goes from 旧 to 一, 一二 and 一二三, is copied to `out` and deleted. The `cp` that
    // follows then fails because its source is gone, which leaves something undone for the delete
    // of `out` to trip over.
    model.replies = [
      {
        calls: [
          ['run_command', { command: 'sleep 0.2; echo 旧 > 章.md' }],
          ['file_ops', { action: 'write', path: '章.md', content: '一' }],
          ['file_ops', add('二')],
          ['file_ops', add('三')],
          ['run_command', { command: show }],
          ['file_ops', { action: 'copy', path: '章.md', dest: 'out/章.md' }],
          ['file_ops', { action: 'delete', path: '章.md' }],
          ['run_command', { command: 'cp 章.md out 2>/dev/null' }],
          ['file_ops', { action: 'delete', path: 'out' }],
          ['file_ops', { action: 'mkdir', path: 'out' }],
          ['file_ops', { ...add('四'), path: './out/章.md' }],
          ['file_ops', { ...add('五'), path: 'out/新.md' }],
          ['file_ops', { ...add('六'), path: 'out/新.md' }],
          ['file_ops', { action: 'copy', path: 'out/新.md', dest: 'out/章.md' }],
          ['file_ops', { ...add('七'), path: join(folder, 'out/章.md') }],
        ],
      },
      { content: '好' },
    ];
    await send('写一章');
    expect(toolResults(1)[4]).toContain('"stdout":"一二三"');
    // Call 8 is the delete of `out`. The `cp` before it failed, so the folder might hold the only
    // copy of something; the delete does not run and the model is told to call it again.
    expect(toolResults(1)[8]).toMatch(/"error":".*没有删除.*再次调用/);
    // Call 10 appends to a file which that delete should have removed. Appending would put 四
    // behind the old 一二三, so it is held back as well, although its path is written as
    // `./out/章.md`.
    expect(toolResults(1)[10]).toMatch(/"error":".*还是原有内容.*再次调用/);
    // A file that was not there before takes 五 and then 六. Copying it over `out/章.md` replaces the
    // old content, and from then on appending there is allowed again: 五六 becomes 五六七, this time by
    // the absolute path.
    expect(readFileSync(join(folder, 'out/章.md'), 'utf8')).toBe('五六七');
    expect(existsSync(join(folder, '章.md'))).toBe(false);
    // Thirteen questions for fifteen calls: the user is not asked about the delete and the append
    // that are held back. The second value is the file's content at the time of asking, and is
    // undefined for commands, for actions without such a preview and for a file that does not
    // exist yet.
    const questions = [
      ['sleep 0.2; echo 旧 > 章.md', undefined],
      ['write', '旧\n'],
      ['append', '一'],
      ['append', '一二'],
      [show, undefined],
      ['copy', undefined],
      ['delete', undefined],
      ['cp 章.md out 2>/dev/null', undefined],
      ['mkdir', undefined],
      ['append', undefined],
      ['append', '五'],
      ['copy', undefined],
      ['append', '五六'],
    ];
    expect(asked).toEqual(mode === 'off' ? [] : questions);
  },
);

test.each([
  { why: 'a refused call', name: 'run_command', args: { command: 'no' }, question: ['no'] },
  { why: 'a failed command', name: 'run_command', args: { command: 'exit 1' }, question: ['exit 1'] },
  {
    why: 'a call that broke off',
    name: 'file_ops',
    args: '{"action":"write","path":"d","content":"cons',
    question: [],
  },
  { why: 'text for a Word file', name: 'file_ops', args: { action: 'write', path: 'd.docx' }, question: [] },
])('after $why nothing is deleted any more, and nobody is asked about it', async ({ name, args, question }) => {
  useBot({ tool_approval: 'destructive' });
  const asked: unknown[] = [];
  window.onPush('chat:toolApproval', ({ request_id, args }) => {
    asked.push(args.path ?? args.command);
    // Refuses the one command `no` and approves everything else, so `exit 1` is allowed to run and
    // fails by itself. `args` here belongs to the question and hides the one from the table.
    setImmediate(respondToolApproval, request_id, args.command !== 'no');
  });
  const remove = (path: string): [string, unknown] => ['file_ops', { action: 'delete', path }];
  const write = (path: string): [string, unknown] => ['file_ops', { action: 'write', path, content: 'x' }];
  // The delete of `a` stands before the faulty call and goes through; the delete of `b` stands
  // after it and does not. The write of `c` shows that only deletes are held back, not whatever
  // follows.
  model.replies = [
    { calls: [write('a'), write('b'), remove('a'), [name, args], remove('b'), write('c')] },
    { content: '好' },
  ];
  await send('整理');
  expect(readdirSync(workspacePath(conversation.id)).sort()).toEqual(['b', 'c']);
  // `b` appears once, for its write. A question about its delete would ask the user to decide on
  // something that will not run anyway.
  expect(asked).toEqual(['a', 'b', 'a', ...question, 'c']);
});

test('a delete follows whatever leaves nothing undone: looks, and deletes that fail or are refused', async () => {
  useBot({ tool_approval: 'destructive' });
  window.onPush('chat:toolApproval', ({ request_id, args }) =>
    setImmediate(respondToolApproval, request_id, args.path !== 'mine' && args.command !== 'ls'),
  );
  const folder = workspacePath(conversation.id);
  mkdirSync(folder, { recursive: true });
  for (const name of ['mine', 'old']) writeFileSync(join(folder, name), '');
  const file = (action: string, path: string): [string, unknown] => ['file_ops', { action, path }];
  // Both commands only read. `grep` finds nothing in an empty file and exits with 1, and `ls` is
  // refused by the handler above, yet neither blocks the deletes. The semicolon stands in quotes,
  // so it must not be taken for the start of a second command.
  const looks = ['grep "a;b" old', 'ls'].map((command): [string, unknown] => ['run_command', { command }]);
  model.replies = [
    { calls: [...looks, file('read', 'none'), ...['none', 'mine', 'old'].map((path) => file('delete', path))] },
    { content: '好' },
  ];
  await send('整理');
  // Five of the six calls fail or are refused: the two commands, the read, and the deletes of
  // `none` and `mine`. The delete of `old` still runs after them, which it would not if one of
  // those counted as undone.
  expect(toolResults(1).map((result) => /"error"|"ok":false/.test(result))).toEqual([...Array(5).fill(true), false]);
  expect(readdirSync(folder)).toEqual(['mine']);
});

test('a tool with a Chinese name is called by another, which the user never sees', async () => {
  const skill = { name: '天气', description: '', function_def: { name: '查天气' }, implementation: 'return "晴"' };
  useBot({ tool_approval: 'destructive', skill_ids: [createSkill(skill).id] });
  const asked: string[] = [];
  window.onPush('chat:toolApproval', ({ request_id, tool }) => {
    asked.push(tool);
    setImmediate(respondToolApproval, request_id, true);
  });
  addMessage({ conversation_id: conversation.id, role: 'user', content: '昨天？' });
  // This call is stored under the user's name for the tool, as an earlier turn would have left it.
  // On its way to the model it has to get the same sent name as the tool on offer, or the history
  // would speak of a tool that the model doesn't know.
  const old = { id: 'old', type: 'function' as const, function: { name: '查天气', arguments: '{}' } };
  addMessage({ conversation_id: conversation.id, role: 'assistant', content: '', tool_calls: [old] });
  addMessage({ conversation_id: conversation.id, role: 'tool', content: '雨', tool_call_id: 'old' });
  // The name is read from the request because it is derived and not known beforehand.
  // `buildToolsList` puts tools of skills behind the core tools, so without prompt skills and
  // servers it is the last. It has to stay a function: there is no request 0 until the turn has
  // begun.
  const sentName = () => model.requests[0]?.tools?.at(-1)?.function.name ?? '';
  model.replies = [
    (response) => {
      const call = { id: 'new', function: { name: sentName(), arguments: '{}' } };
      response.end(`data: ${JSON.stringify({ choices: [{ delta: { tool_calls: [call] } }] })}\n\ndata: [DONE]\n\n`);
    },
    { content: '晴天' },
  ];
  await send('天气？');
  expect(sentName()).toMatch(/^[\w-]{1,64}$/);
  const calls = model.requests[1]?.messages.flatMap((message) => ('tool_calls' in message && message.tool_calls) || []);
  expect(calls?.map((call) => call.function.name)).toEqual([sentName(), sentName()]);
  expect(model.requests[0]?.messages[0]?.content).toContain(`小工具: ${sentName()}\n`);
  expect(toolResults(1).at(-1)).toBe('晴');
  expect(asked).toEqual(['查天气']);
  expect(events()).toContainEqual(expect.objectContaining({ type: 'tool_start', tools: ['查天气'] }));
  expect(events()).toContainEqual(expect.objectContaining({ type: 'tool_result', tool: '查天气', summary: '晴' }));
});

test('whatever changes files, and whatever nobody knows, needs consent; with "all" everything does', () => {
  const asks = (mode: string, name: string, action?: string) => needsApproval(mode, name, { action });
  const changing = ['write', 'delete', 'rename', 'copy', 'append', 'mkdir', 'write_json'];
  // The filter must give back exactly the changing actions, so the test fails both when one of
  // them needs no consent and when `read` or `list` does.
  expect([...changing, 'read', 'list'].filter((action) => asks('destructive', 'file_ops', action))).toEqual(changing);
  expect(['a_skill', 'use_skill', 'kb_search'].filter((name) => asks('destructive', name))).toEqual(['a_skill']);
  expect([asks('all', 'file_ops', 'read'), asks('off', 'run_command')]).toEqual([true, false]);
  const reads = (path: string) => needsApproval('destructive', 'file_ops', { action: 'read', path });
  // The path is absolute already on POSIX systems, so the extra slash makes it start with two,
  // like the name of another computer. As it leads into the conversation's own folder it needs no
  // consent, whereas `//host/a.txt` does even for reading.
  const own = `/${join(workspacePath(conversation.id), 'a.txt')}`;
  expect(['\\\\host\\a.txt', '//host/a.txt', '/etc/hosts', own].map(reads)).toEqual([true, true, false, false]);
});

test('a stop ends the wait for consent', async () => {
  useBot({ tool_approval: 'all' });
  window.onPush('chat:toolApproval', () => setImmediate(cancelChat, conversation.id));
  model.replies = [{ calls: [['file_ops', { action: 'list', path: '.' }]] }];
  await send('看看');
  expect(stored().at(-1)).toBe('assistant: [已中断]');
  const late = { conversation_id: conversation.id, tool: 'file_ops', args: {} };
  // With a signal that is already aborted the question must settle as refused at once. Nobody
  // answers here, so waiting would hang the test.
  expect(await requestToolApproval(late, AbortSignal.abort())).toBe(false);
});

test("a turn takes the conversation's own service, and the message's own skills and servers", async () => {
  setCloudPermissions({ allow_custom_provider: true });
  // The service has the same address as the cloud in these tests. The key in the header and the
  // model's name are therefore what shows which of the two the turn has used.
  const own = createModelProvider({ name: 'own', type: 'openai', api_base: model.url, api_key: 'sk-own' });
  conversation = createConversation(bot.id, undefined, { provider_id: own.id, model_id: 'mine' });
  const server = createMcpServer({ name: 's', command: 'none' });
  // The tools are written into the record directly. The command `none` cannot start a server, and
  // offering the tool to the model must not need one.
  updateMcpServer(server.id, { tools: [{ name: 'from_server' }] });
  let key: string | undefined;
  model.replies = [
    (response) => {
      key = response.req.headers.authorization;
      response.end('data: [DONE]\n\n');
    },
  ];
  const overrides = { overrideSkillIds: ['builtin_calculator'], overrideMcpIds: [server.id] };
  await sendMessage({ conversationId: conversation.id, botId: bot.id, content: '你好', ...overrides });
  expect([key, model.requests[0]?.model]).toEqual(['Bearer sk-own', 'mine']);
  expect(model.requests[0]?.tools?.map((tool) => tool.function.name)).toEqual(
    expect.arrayContaining(['calculator', 'from_server']),
  );
});

test.each([
  { why: 'a stop', next: () => void cancelChat(conversation.id), isLeftRunning: false },
  { why: 'the deletion of its conversation', next: { content: '好' }, isLeftRunning: true },
])('a program in the background ends with $why', async ({ next, isLeftRunning }) => {
  // The shell ends at once and prints the id of the `sleep` it leaves behind. The output of
  // `sleep` is redirected, as it would otherwise hold the command's pipe open for a minute. In the
  // first case the next reply answers nothing and stops the chat instead.
  model.replies = [{ calls: [['run_command', { command: 'sleep 60 > /dev/null 2>&1 & echo $!' }]] }, next];
  await send('启动');
  const pid = Number(JSON.parse(String(toolResults(1)[0])).stdout);
  if (isLeftRunning) {
    // The end of a turn alone leaves the program running, as the user may have asked for a server
    // or the like. It takes the deletion of the conversation to end it.
    expect(isAlive(pid)).toBe(true);
    await deleteConversation(conversation.id);
  }
  await expect.poll(() => isAlive(pid)).toBe(false);
});

test('a turn goes on without its window: the next one is asked, hears what was said, and learns of the end', async () => {
  useBot({ tool_approval: 'all' });
  // The handler merely hands over the question and doesn't answer it, so the turn stands still at
  // this point while the window is exchanged.
  const asked = new Promise<ToolApprovalRequest>((resolve) => window.onPush('chat:toolApproval', resolve));
  model.replies = [{ content: '我试试。', calls: [['run_command', command('1')]] }, { content: '好' }];
  const turn = send('运行', { requestId: 'r' });
  const request = await asked;
  window.close();

  const next = createTestWindow();
  registerWindow(next);
  repeatToolApprovals(next);
  expect(next.pushed).toEqual([{ event: 'chat:toolApproval', payload: request }]);
  const reference = { conversationId: conversation.id, requestId: 'r' };
  // `told` holds the events of the turn so far, from which a window that opened later can catch
  // up. It ends with `tool_start`, because the call is still waiting for consent.
  expect(getRunningTurns()).toEqual([
    {
      ...reference,
      told: [
        { type: 'content', content: '我试试。', ...reference },
        { type: 'done', ...reference },
        { type: 'tool_start', tools: ['run_command'], ...reference },
      ],
    },
  ]);
  // The first answer settles the question, so the second one is turned down and cannot reverse it.
  expect([true, false].map((approved) => respondToolApproval(request.request_id, approved))).toEqual([true, false]);
  const messageId = await turn;
  expect(toolResults(1)[0]).toContain('"exit_code":0');
  expect(next.pushed[1]).toEqual({ event: 'chat:toolApprovalEnded', payload: request.request_id });
  expect(next.pushed).toContainEqual({ event: 'chat:turnEnded', payload: { requestId: 'r', messageId } });
  expect([getMessages(conversation.id).at(-1)?.id, getRunningTurns()]).toEqual([messageId, []]);
});

test('a turn ends with its login, which a renewed token is not the end of', async () => {
  window.onPush('chat:stream', ({ type }) => type === 'tool_start' && setCloudToken('renewed'));
  // Passes through null, which is a logout, before the next token. The renewal above goes from one
  // token straight to another, and two requests were made in all, so that one did not end the
  // turn.
  const changeAccount = () => [null, 'next'].map(setCloudToken);
  model.replies = [{ calls: [['file_ops', { action: 'exists', path: 'x' }]] }, changeAccount];
  await send('查');
  expect(model.requests).toHaveLength(2);
  expect(stored().at(-1)).toBe('assistant: [已中断]');
});

test('the turn in which the cloud ends the login says so', async () => {
  // The refusal by the cloud ends the login, and `beforeAll` sets the token just once. Without
  // this the later tests would run logged out.
  onTestFinished(() => setCloudToken('token'));
  model.replies = [(response) => sendJson(response, 401, { error: 'Token expired' })];
  await send('查');
  expect(stored().at(-1)).toContain('Token expired');
});

/** Answers the content of the file by which a command says that it runs. */
async function untilStarted() {
  const marker = join(workspacePath(conversation.id), 'started');
  const read = () => readFileSync(marker, 'utf8');
  // Waits for the line break and not just for the file: the shell creates the file empty before
  // `echo` writes to it. Until it exists the read throws, which `poll` treats as a failed try.
  await expect.poll(read).toContain('\n');
  return read();
}

/**
 * Sets the replies, so it has to be called before `send`; the function it returns waits until the
 * command runs. Thanks to `exec` the `sleep` takes over the shell's process, and the id written by
 * `echo $$` is the one that must die with the turn. The write of `next` is queued behind it.
 */
const busyTurn = () => {
  const next = { action: 'write', path: 'next', content: '' };
  model.replies = [
    {
      calls: [
        ['run_command', { command: 'echo $$ > started; exec sleep 60' }],
        ['file_ops', next],
      ],
    },
  ];
  return async () => Number(await untilStarted());
};
test.each([
  { why: 'the user', end: () => cancelChat(conversation.id), last: '[已中断]', type: 'aborted' },
  {
    why: 'the time limit',
    end: () => void vi.advanceTimersByTime(1500),
    deadlineMs: 1500,
    last: '[Error] 本轮 Agent 执行已超过 30 分钟硬上限，已自动中断',
    type: 'error',
  },
  {
    why: 'a newer message',
    // The new message is not awaited. Its turn is brought to an end by `cancelTurnsAndWait` below,
    // so it cannot reach into the next test.
    end: () => {
      model.replies = [{ content: '新回答' }];
      void send('新问题');
    },
    last: '[上一轮已被新消息中断]',
    type: 'aborted',
  },
])(
  '$why ends a turn in the middle of a command, with everything it started',
  async ({ end, deadlineMs, last, type }) => {
    useBot({ tool_approval: 'destructive' });
    window.onPush('chat:toolApproval', ({ request_id }) => setImmediate(respondToolApproval, request_id, true));
    // Comes before `send`, so that the timer of the time limit is already a held one and can be
    // moved on by 1500 ms without waiting.
    holdTimers();
    const started = busyTurn();
    const turn = send('运行', { requestId: 'old', deadlineMs });
    const pid = await started();
    end();
    await turn;
    await cancelTurnsAndWait();
    expect(stored()).toContain(`assistant: ${last}`);
    // The command was cut off and the write never began, so there is no result to store. That the
    // folder holds nothing but `started` shows the same for the write.
    expect(getMessages(conversation.id).filter(({ role }) => role === 'tool')).toEqual([]);
    expect(events().findLast(({ requestId }) => requestId === 'old')?.type).toBe(type);
    expect(readdirSync(workspacePath(conversation.id))).toEqual(['started']);
    await expect.poll(() => isAlive(pid)).toBe(false);
  },
);

test('the next question knows what was done before a stop, and takes nothing that was busy for done', async () => {
  model.replies = [
    {
      content: '我来写。',
      calls: [
        ['file_ops', { action: 'append', path: 'a.txt', content: '一' }],
        ['run_command', { command: 'echo > started; exec sleep 60' }],
        ['file_ops', { action: 'append', path: 'a.txt', content: '二' }],
      ],
    },
  ];
  const turn = send('写');
  await untilStarted();
  cancelChat(conversation.id);
  await turn;
  model.replies = [{ content: '好' }];
  await send('继续');
  const cutOff = expect.stringContaining('可能没有运行');
  // Request 1 is the first of the next question. The append that ended before the stop keeps its
  // real result. The command that was running and the append behind it are described as perhaps
  // not run, so that the model checks instead of building on them.
  expect(toolResults(1)).toEqual([expect.stringContaining('"success":true'), cutOff, cutOff]);
});

test.each(['same', ''])('calls that share the id "%s" keep their own results', async (id) => {
  // Results matched by id would be mixed up here, and so would results taken in the order in which
  // they end. `index` is what tells the two calls apart in the stream.
  const calls = [
    { name: 'run_command', arguments: JSON.stringify(command('1')) },
    { name: 'nothing', arguments: '{}' }, // ends first
  ].map((called, index) => ({ index, id, function: called }));
  model.replies = [
    (response) =>
      response.end(`data: ${JSON.stringify({ choices: [{ delta: { tool_calls: calls } }] })}\n\ndata: [DONE]\n\n`),
    { content: '好' },
    { content: '好' },
  ];
  for (const question of ['查', '再说']) await send(question);
  const results = [expect.stringContaining('"exit_code":0'), expect.stringContaining('not found')];
  // Request 1 is the second round of the first question and request 2 belongs to the second
  // question. Comparing both covers the results as they come from the running turn and as they are
  // read back from the store.
  expect([1, 2].map(toolResults)).toEqual([results, results]);
});

test('whoever waits for the turns to end is not kept by a message that comes meanwhile', async () => {
  const started = busyTurn();
  const first = send('运行');
  await started();
  const ended = cancelTurnsAndWait();
  // This reply never answers, so the second turn can end only by being cancelled. If the wait let
  // newcomers run on, the test would hang here.
  model.replies = [() => {}];
  const second = send('再来');
  await ended;
  expect(isChatActive(conversation.id)).toBe(false);
  await Promise.all([first, second]);
});

test('a conversation deleted in the middle of a turn is gone for good', async () => {
  const started = busyTurn();
  const turn = send('运行');
  await started();
  expect(await deleteConversation(conversation.id)).toBe(true);
  await turn;
  // The cancelled turn has had its chance to close by now, and must not have brought the folder
  // back by writing into it.
  expect(existsSync(workspacePath(conversation.id))).toBe(false);
  expect(getConversation(conversation.id)).toBeNull();
});

test('a newer message ends the running turn, does not see its end and is answered', async () => {
  let firstIsAsked = () => {};
  const asked = new Promise<void>((resolve) => {
    firstIsAsked = resolve;
  });
  model.replies = [() => firstIsAsked(), { content: '第二个回答' }];
  const first = send('第一', { requestId: 'a' });
  await asked;
  await Promise.all([first, send('第二', { requestId: 'b' })]);
  // The second question is stored before the first turn has written its closing line, so that line
  // stands behind both questions.
  expect(stored()).toEqual(['user: 第一', 'user: 第二', 'assistant: [上一轮已被新消息中断]', 'assistant: 第二个回答']);
  // The model is not shown the closing line. Without it two questions follow each other, and they
  // are joined into one message.
  expect(model.requests[1]?.messages.slice(1)).toEqual([{ role: 'user', content: '第一\n\n第二' }]);
  expect(cancelChat(conversation.id, 'a')).toBe(false);
});

test('a model that fails for good ends the turn with its reason', async () => {
  model.replies = [(response) => response.writeHead(400).end('too long')];
  await send('你好');
  expect(stored()).toEqual(['user: 你好', 'assistant: [Error] LLM API error 400: too long']);
  expect(events()).toMatchObject([{ type: 'error', error: 'LLM API error 400: too long' }]);
});

test.each([
  { why: 'thoughts alone', delta: { reasoning_content: '想' } },
  { why: 'thoughts alone in the text', delta: { content: '<think>想' } },
])('a model that ends with $why fails the turn, unless its work is done', async ({ why, delta }) => {
  useBot({ model_id: why, tool_approval: 'off' });
  // Builds a reply that consists of thoughts and a chosen finish reason. Of 1000 tokens the prompt
  // takes 900 by default, which means that the history left hardly any room; with 100 the thoughts
  // themselves used it up.
  const think =
    (finish_reason: string, prompt_tokens = 900) =>
    (response: ServerResponse) => {
      const usage = { prompt_tokens, total_tokens: 1000 };
      response.end(`data: ${JSON.stringify({ choices: [{ delta, finish_reason }], usage })}\n\n`);
    };
  const work = { calls: [['file_ops', { action: 'exists', path: 'x' }]] as [string, unknown][] };
  const failed = expect.stringMatching(/^assistant: \[Error\] 模型没有写出回答/);
  // 零 fails with a small prompt, so 一 is sent along with it. 一 fails with a prompt of 900, so 二 is
  // sent alone. 二 makes a call and then runs out of room, which is still a failure. 三 makes a call
  // and then stops of its own accord, and that counts as done.
  model.replies = [think('length', 100), think('length'), work, think('length'), work, think('stop')];
  for (const question of ['零', '一']) {
    await send(question);
    expect(stored().at(-1)).toEqual(failed);
  }
  expect(model.requests[1]?.messages.slice(1)).toEqual([{ role: 'user', content: '零\n\n一' }]);
  await send('二');
  expect(stored().at(-1)).toEqual(failed);
  expect(model.requests[2]?.messages.slice(1)).toEqual([{ role: 'user', content: '二' }]); // to have more room
  await send('三');
  expect(stored().at(-1)).not.toEqual(failed);
});

test('a service with a small context gets as much as it takes; no tool runs again', async () => {
  useBot({ model_id: 'small', tool_approval: 'off' });
  const refusals: number[] = [];
  const within =
    (answer: ScriptedAnswer): Reply =>
    (response, { messages }) => {
      // Counts characters as tokens, so that the limit can be hit exactly and without a tokenizer.
      const tokens = JSON.stringify(messages).length;
      if (tokens <= 8192) return streamAnswer(response, answer);
      refusals.push(tokens);
      // Puts the refused answer back in front, where the shortened request that follows will find
      // it. Otherwise each refusal would use up an answer and shift the script.
      model.replies.unshift(within(answer));
      const message = `request (${tokens} tokens) exceeds the available context size (8192 tokens), try increasing it`;
      sendJson(response, 400, { error: { code: 400, message, type: 'exceed_context_size_error' } });
    };
  const append = { action: 'append', path: 'a.txt', content: 'x'.repeat(2000) };
  const ask = async (content: string) => {
    model.replies = [
      ...Array.from({ length: 5 }, () => within({ calls: [['file_ops', append]] })),
      within({ content: '好'.repeat(500) }),
    ];
    await send(content);
    expect(stored().at(-1)).toMatch(/^assistant: 好/);
    expect(JSON.stringify(model.requests.at(-1)?.messages)).toContain(content);
  };
  for (const question of ['一', '二', '三']) await ask(question);
  // Three questions with five appends of 2000 characters each. A longer file would mean that a
  // refused request had made its calls run again.
  expect(readFileSync(join(workspacePath(conversation.id), 'a.txt'), 'utf8')).toHaveLength(15 * 2000);
  // The limit named in the first refusal is kept to from then on, through the later rounds and
  // questions too.
  expect(refusals).toHaveLength(1);

  model.replies = [within({ content: '好' })];
  // The question alone is longer than the limit. Leaving out history cannot help, so the refusal
  // becomes the end of the turn.
  await send('长'.repeat(9000));
  expect(stored().at(-1)).toMatch(/^assistant: \[Error\] LLM API error 400: .*exceeds the available context size/);
});

test('a text that is refused ends its own turn, and none after it', async () => {
  model.refused = '违禁';
  const look = (path: string): ScriptedAnswer => ({ calls: [['file_ops', { action: 'exists', path }]] });
  const ask = async (content: string, ...answers: ScriptedAnswer[]) => {
    model.requests = [];
    model.replies = answers;
    await send(content);
    // Leaves out the system message and writes `calls` for a message without content. Requests are
    // emptied at the start of each question, so the lists show just its own tries.
    return model.requests.map(({ messages }) => messages.slice(1).map(({ content }) => content ?? 'calls'));
  };
  const refused = expect.stringMatching(/^assistant: \[Error\] LLM API error 400: .*inappropriate content/);
  const result = expect.stringContaining('exists');

  expect(await ask('违禁')).toEqual([['违禁']]);
  expect(stored().at(-1)).toEqual(refused);
  expect(await ask('你好', look('x'), { content: '在' })).toEqual([
    ['违禁\n\n你好'],
    ['你好'],
    ['你好', 'calls', result], // the turn goes on with what was taken
  ]);
  const before = ['你好', 'calls', result, '在'];
  // The old refused question is tried once more and left out after that. The model then makes a
  // call that itself contains the word, so the next request is refused, and so is the one cut down
  // to the present question. Nothing is left to leave out, and the turn fails.
  expect(await ask('查', look('违禁'))).toEqual([
    ['违禁\n\n你好', ...before.slice(1), '查'],
    [...before, '查'],
    [...before, '查', 'calls', result],
    ['查', 'calls', result],
  ]);
  expect(stored().at(-1)).toEqual(refused);

  // The call of the failed turn is not sent as a call any more but as a note in front of the next
  // question. The note quotes the arguments and so contains the word, which is why the next try
  // sends the question without it.
  const note = expect.stringMatching(/^（此前调用过：file_ops {"action":"exists".*结果从略）\n\n继续$/);
  expect((await ask('继续', { content: '好' })).slice(1)).toEqual([
    [...before, note],
    [...before, '继续'],
  ]);
  // Now the summary in the system message contains the word as well. Leaving out the note is no
  // longer enough, and the third try goes back to the question alone.
  upsertSummary(conversation.id, '说过违禁的事', 5);
  const noted = [...before, note, '好', '谢谢'];
  expect((await ask('谢谢', { content: '好' })).slice(1)).toEqual([noted, [...before, '继续', '好', '谢谢'], ['谢谢']]);
  expect(JSON.stringify(model.requests)).not.toContain('answered'); // what only we know of the messages
  expect(stored().at(-1)).toBe('assistant: 好');

  model.writeNote = () => '闲聊';
  await ask('再见', { content: '好' });
  await expect.poll(() => getConversation(conversation.id)?.title).toBe('闲聊');
});

test('a summary goes without what is refused: questions that got no answer, and the summary before it', async () => {
  model.refused = '违禁';
  // Gives back the text it was asked to sum up, without its heading, so the stored summary shows
  // exactly what was sent. A former summary would be visible in front of it.
  model.writeNote = ({ messages }) => String(messages[1]?.content).replace('需要摘要的对话：\n', '');
  const add = (role: 'user' | 'assistant', content: string) =>
    addMessage({ conversation_id: conversation.id, role, content });
  add('user', '违禁的问题');
  for (let index = 0; index < 7; index++) {
    add('user', `问${index}`);
    add('assistant', `答${index}`);
  }
  upsertSummary(conversation.id, '违禁的事', 5);
  model.replies = [{ content: '好' }];
  await send('你好');
  // With the new question and its answer there are 17 messages. The last 12 stay whole, which
  // leaves five to sum up: the refused question and the first two pairs. The refused one is
  // missing here, and so is the former summary.
  await expect.poll(() => getSummary(conversation.id)?.summary).toBe('用户: 问0\nAI: 答0\n用户: 问1\nAI: 答1');
});

test('what a reply had said when it was broken off is kept, and the model goes on from there', async () => {
  const stop = () => void cancelChat(conversation.id);
  let breakOff: () => void = stop;
  let when: ChatStreamEvent['type'] = 'content';
  window.onPush('chat:stream', ({ type }) => {
    if (type === when) breakOff();
  });
  const begin =
    (end: (response: ServerResponse) => void): Reply =>
    (response) => {
      // Set before the piece is written, so that it is in place when the `content` event calls it.
      // The stream is left open: it ends by the stop or by the broken connection, not by itself.
      breakOff = () => end(response);
      response.write(`data: ${JSON.stringify({ choices: [{ delta: { content: '从前有座山' } }] })}\n\n`);
    };
  model.replies = [begin(stop)];
  await send('讲个故事');
  model.replies = [begin((response) => response.destroy())];
  await send('继续');
  breakOff = stop;
  when = 'tool_start';
  model.replies = [{ content: '我看看。', calls: [['run_command', { command: 'sleep 60' }]] }];
  await send('再继续');
  const closings = getMessages(conversation.id).filter(({ role, tool_calls }) => role !== 'user' && !tool_calls.length);
  expect(closings.map(({ content, unfinished }) => [content, unfinished])).toEqual([
    ['[已中断]', '从前有座山'],
    [expect.stringMatching(/^\[Error\] /), '从前有座山'],
    ['[已中断]', ''], // what was said before the call is stored with it
  ]);
  // After a stop by the user the model sees its unfinished text together with the mark. After a
  // broken connection it sees just the text, as the error tells it nothing about the conversation.
  expect(model.requests.at(-1)?.messages.slice(1)).toEqual([
    { role: 'user', content: '讲个故事' },
    { role: 'assistant', content: '从前有座山\n\n[已中断]' },
    { role: 'user', content: '继续' },
    { role: 'assistant', content: '从前有座山' },
    { role: 'user', content: '再继续' },
  ]);
});

test('an answer that breaks off for want of room is not begun anew', async () => {
  // The first exchange provides history that could be left out. A refusal before any text would
  // lead to a shorter second try; here the user has already seen part of the answer, so there are
  // just two requests for two questions.
  model.replies = [
    { content: '好' },
    (response) => {
      response.write(`data: ${JSON.stringify({ choices: [{ delta: { content: '从前' } }] })}\n\n`);
      response.end(`data: ${JSON.stringify({ error: { message: 'Context size has been exceeded.' } })}\n\n`);
    },
  ];
  await send('你好');
  await send('讲个故事');
  expect(stored().at(-1)).toBe('assistant: [Error] Context size has been exceeded.');
  expect(model.requests).toHaveLength(2);
});

test('after 25 rounds of calls the model answers without tools', async () => {
  model.replies = Array.from({ length: 25 }, () => ({ calls: [['file_ops', { action: 'exists', path: 'x' }]] }));
  model.replies.push({ content: '到此为止' });
  await send('一直查');
  expect(model.requests).toHaveLength(26);
  // The request after the last round of calls offers no tools, so the model has to answer in words
  // and cannot go on for ever.
  expect(model.requests.map(({ tools }) => Boolean(tools?.length))).toEqual([...Array(25).fill(true), false]);
  expect(stored().at(-1)).toBe('assistant: 到此为止');
});

test('an agent can delete its whole folder and go on, and reads numbers that JSON does not know', async () => {
  useBot({ tool_approval: 'off', skill_ids: ['builtin_calculator'] });
  model.replies = [
    { calls: [['file_ops', { action: 'delete', path: '.' }]] },
    {
      calls: [
        ['run_command', command('1')],
        ['calculator', { expression: '1 / 0' }],
      ],
    },
    { content: '好' },
  ];
  await send('清空');
  // The command finds a folder again because `executeToolCall` asks for the workspace before each
  // call. `Infinity` comes as a string: `JSON.stringify` would turn the number into null and the
  // model would read no result.
  expect(toolResults(2).slice(1)).toEqual([
    expect.stringContaining('"exit_code":0'),
    '{"expression":"1 / 0","result":"Infinity"}',
  ]);
});

test('a long result is cut for the model and the store', async () => {
  // One plain character shifts the emojis, which take two code units each, to odd positions: 1 + 2
  // × 6001 = 12003 units. A cut at 12000 would go through the middle of one, so the text has to
  // end at 11999, with a whole emoji as its last two units.
  const implementation = 'return "字" + "😀".repeat(6001)';
  const skill = createSkill({ name: 'long', description: '', function_def: { name: 'long' }, implementation });
  useBot({ tool_approval: 'off', skill_ids: [skill.id] });
  model.replies = [{ calls: [['long', {}]] }, { content: '好' }];
  await send('读');
  expect(toolResults(1)[0]?.slice(11_997)).toMatch(/^😀\n\.\.\.\[tool result truncated, 12\d{3} chars total\]$/);
});

test('a picture of an MCP server lies in the workspace, and a long answer still names it', async () => {
  const content = [
    { type: 'text', text: 'x'.repeat(20_000) },
    { type: 'image', data: PICTURE.toString('base64'), mimeType: 'image/png' },
  ];
  // A server in one line: whatever it is asked, it answers with the same object, which serves both
  // as the list of tools and as the result of a call. Only the id is taken from the request.
  const script = `require('readline').createInterface(process.stdin).on('line', (line) => {
    const result = { content: ${JSON.stringify(content)}, tools: [{ name: 'shot' }] };
    console.log(JSON.stringify({ id: JSON.parse(line).id, result }));
  })`;
  const server = createMcpServer({ name: 's', command: 'node', args: ['-e', script] });
  onTestFinished(() => void stopMcpServer(server.id));
  useBot({ tool_approval: 'off', mcp_ids: [server.id] });
  model.replies = [{ calls: [['shot', {}]] }, { content: '好' }];
  await send('截图');
  const [name = ''] = readdirSync(workspacePath(conversation.id));
  const path = join(workspacePath(conversation.id), name);
  expect(readFileSync(path)).toEqual(PICTURE);
  const markdown = `![shot](local-file://img?p=${encodeURIComponent(path)})`;
  // After the 12000 characters that are kept come a line break and the note about the cut. The
  // line behind them names the picture. It is added after cutting, as it would otherwise be lost
  // with the end of the text.
  expect(toolResults(1)[0]?.slice(12_000).split('\n').slice(2)).toEqual([JSON.stringify({ path, markdown })]);
});

test('an ordered picture ends the turn, and appears in the conversation and its folder when it is ready', async () => {
  useBot({ enable_image_gen: 1 });
  const service = await startImageService();
  onTestFinished(service.stop);
  // Holds back the picture until `held[0]` is called, so the turn can be seen to end while the
  // image is still being made. One reply is enough: no further request to the model follows the
  // order.
  const held = service.hold();
  const copy = join(workspacePath(conversation.id), 'images', 'cat (1).png');
  const order = {
    action: 'generate',
    prompt: '一只[猫]\n(坐着)',
    model_provider_id: service.addProvider().id,
    model_id: 'i',
    output_filename: 'cat (1)',
  };
  model.replies = [
    {
      calls: [
        ['image_gen', order],
        ['file_ops', { action: 'list', path: '.' }],
      ],
    },
  ];
  const image = 'data:image/png;base64,AAAA';
  await sendMessage({
    conversationId: conversation.id,
    botId: bot.id,
    content: '照着画',
    attachments: [{ name: 'a.png', type: 'image', data: image }],
  });
  expect(stored().at(-1)).toMatch(/^assistant: 已为你提交生图任务/);
  await expect.poll(() => held.length).toBe(1);
  // The line break arrives as CRLF because that is how form data encodes it.
  expect(service.requests[0]?.fields).toMatchObject({
    prompt: '一只[猫]\r\n(坐着)',
    quality: 'auto',
    size: '2048x2048',
  });
  expect(service.requests[0]?.files).toMatchObject([{ bytes: Buffer.from('AAAA', 'base64') }]);
  held[0]?.();
  await expect.poll(() => window.pushed.at(-1)?.event).toBe('chat:appendMessage');
  expect(readFileSync(copy)).toEqual(PICTURE);
  // `encodeURIComponent` leaves parentheses as they are, and a closing one would end the Markdown
  // link early. In the alternative text below, brackets and the line break become spaces for the
  // same reason: `一只[猫]\n(坐着)` turns into `一只 猫  (坐着)`.
  const address = encodeURIComponent(copy).replace('(', '%28').replace(')', '%29');
  expect(stored().at(-1)).toBe(`assistant: ![一只 猫  (坐着)](local-file://img?p=${address})`);
});

test('pictures with the name of a file that is there take the next free ones', async () => {
  useBot({ enable_image_gen: 1 });
  const service = await startImageService();
  onTestFinished(service.stop);
  service.otherwise = drawn;
  const folder = join(workspacePath(conversation.id), 'images');
  mkdirSync(folder, { recursive: true });
  writeFileSync(join(folder, 'cat.png'), 'mine');
  const order = { action: 'generate', prompt: '猫', model_provider_id: service.addProvider().id, model_id: 'i' };
  model.replies = [{ calls: new Array(3).fill(['image_gen', { ...order, output_filename: 'cat' }]) }];
  await send('画');
  const shown = () => stored().filter((message) => message.startsWith('assistant: ![猫]'));
  await expect.poll(() => shown().length).toBe(3);
  expect(readFileSync(join(folder, 'cat.png'), 'utf8')).toBe('mine');
  // The three pictures may be ready in any order, so the test checks that each name is used and
  // shown, not which order got which. Numbers start at 2, as the file already there counts as the
  // first.
  for (const name of ['cat-2.png', 'cat-3.png', 'cat-4.png']) {
    expect(readFileSync(join(folder, name))).toEqual(PICTURE);
    expect(shown().join()).toContain(encodeURIComponent(join(folder, name)));
  }
});

test('a picture is copied to no other computer', async () => {
  useBot({ enable_image_gen: 1 });
  const service = await startImageService();
  onTestFinished(service.stop);
  service.replies = [drawn];
  const order = { action: 'generate', prompt: '猫', model_provider_id: service.addProvider().id, model_id: 'i' };
  model.replies = [{ calls: [['image_gen', { ...order, output_dir: '\\\\host\\share' }]] }];
  await send('画');
  await expect.poll(() => window.pushed.at(-1)?.event).toBe('chat:appendMessage');
  // The message with the picture has been added by now, so the copy was left out without failing
  // the order. An empty folder also rules out that the foreign path was taken for a name inside
  // the workspace.
  expect(readdirSync(workspacePath(conversation.id))).toEqual([]);
});

test('a conversation names itself, but keeps a title of the user', async () => {
  model.writeNote = ({ messages }) => {
    expect(messages[1]?.content.length).toBeLessThan(500); // of a whole article its beginning will do
    // Seventeen characters in quotation marks; the title loses the marks and is cut to its first
    // fifteen.
    return '「一二三四五六七八九十一二三四五六七」';
  };
  const title = '一二三四五六七八九十一二三四五';
  model.replies = [{ content: '你好' }];
  await send(`看看这篇文章：${'长'.repeat(5000)}`);
  await expect.poll(() => getConversation(conversation.id)?.title).toBe(title);
  const payload = { conversationId: conversation.id, title };
  expect(window.pushed).toContainEqual({ event: 'chat:titleUpdated', payload });

  conversation = createConversation(bot.id);
  model.writeNote = ({ messages }) => String(messages[1]?.content);
  model.replies = [{ calls: [['file_ops', { action: 'exists', path: 'x' }]] }, {}]; // done without a word
  await send('查一下');
  await expect.poll(() => getConversation(conversation.id)?.title).toBe('用户: 查一下');

  conversation = createConversation(bot.id);
  // The user's title is set while the model is still writing its own, the moment at which a check
  // made before the request would be out of date.
  const asked = new Promise<void>((resolve) => {
    model.writeNote = () => {
      updateConversationTitle(conversation.id, '我的标题');
      resolve();
      return '自动标题';
    };
  });
  model.replies = [{ content: '你好' }, { content: '再见' }];
  await send('你好');
  await asked;
  await send('再见'); // by the end of which that title has arrived
  expect(getConversation(conversation.id)?.title).toBe('我的标题');
});

test('what has become too long for the model is summed up, from the thirteenth message on', async () => {
  const summaryRequests: string[] = [];
  model.writeNote = ({ messages }) => {
    const text = String(messages[1]?.content);
    // Requests for titles come through the same function. They get an empty answer and are not
    // counted, so the numbers in 摘要1 to 摘要3 follow the summaries alone.
    if (!text.includes('需要摘要的对话：')) return '';
    summaryRequests.push(text);
    return `摘要${summaryRequests.length}`;
  };
  const add = (content: string) => addMessage({ conversation_id: conversation.id, role: 'user', content });
  for (let index = 0; index < 6; index++) {
    model.replies = [{ content: `答${index}` }];
    await send(`问${index}`);
  }
  addMessage({ conversation_id: conversation.id, role: 'assistant', content: '图片' });
  for (const round of [1, 2, 3]) {
    model.replies = [{ content: '好' }];
    await send('继续');
    await expect.poll(() => getSummary(conversation.id)?.summary).toBe(`摘要${round}`);
    // Twenty messages are added at once, more than one round of summing up would normally meet, so
    // that the third summary has a gap to deal with.
    if (round === 2) for (let index = 0; index < 20; index++) add(`后来${index}`);
  }
  // With a former summary, no more of the messages that it may lack than the model sees whole
  const later = ['AI: 好', ...Array.from({ length: 10 }, (_, index) => `用户: 后来${index}`)];
  // The newest 12 messages are left out. Round 1 ends with 15 messages, so three are summed up;
  // round 2 ends with 17, so five. Round 3 ends with 39, of which 27 are older; with a former
  // summary at hand just the last 12 of these are sent, numbers 16 to 27.
  expect(summaryRequests).toEqual([
    '需要摘要的对话：\n用户: 问0\nAI: 答0\n用户: 问1',
    '之前的摘要：摘要1\n\n需要摘要的对话：\n用户: 问0\nAI: 答0\n用户: 问1\nAI: 答1\n用户: 问2',
    `之前的摘要：摘要2\n\n需要摘要的对话：\n${['用户: 继续', ...later].join('\n')}`,
  ]);
  // The third question still goes out with the second summary, since a new one is written after
  // the answer.
  expect(model.requests.at(-1)?.messages[0]?.content).toMatch(/\n\n以下是之前对话的摘要，请在回答时参考：\n摘要2$/);
});
