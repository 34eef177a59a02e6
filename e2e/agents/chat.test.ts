/*
 * Drives whole chat turns through the api that the page exposes, without touching its controls,
 * against a test cloud whose model replies are scripted. A test creates an agent with a
 * conversation, queues the replies, sends a message, and then checks the events that came or the
 * messages that were stored. One application, page and login are shared, so a test that spoils the
 * login has to restore it; the last test starts applications of its own. Rules of the cloud are
 * cleared before each test, but queued replies are not, so a test should queue just what its turn
 * uses.
 */
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import type { ChatStreamEvent, ToolApprovalRequest } from '#common/chat';
import { type Application, startApplication, waitFor } from '../application';
import { cutPageOff } from '../requests';

let cloud: TestCloud;
let application: Application;
let page: Page;

beforeAll(async () => {
  cloud = await startTestCloud({ seed: 'demo' });
  application = startApplication({ env: { TRELLISK_CLOUD: cloud.url } });
  page = await application.page();
  await cutPageOff(page, cloud); // it follows the back end's login, and would renew it too, or end it
  await signIn(page);
});
// The application goes first, so that it does not lose its cloud while it is still running.
afterAll(async () => {
  await application.stop();
  await cloud.stop();
});
// A rule without a limit, such as the 401 or the stalled stream below, would otherwise also hit
// the tests that follow.
beforeEach(() => cloud.control('DELETE /rules'));

/**
 * The page is a parameter because the last test signs in on pages of its own. The token is fetched
 * in the test process and handed to the page as an argument.
 */
async function signIn(page: Page) {
  await page.evaluate((token) => api.cloud.setToken(token), await cloud.signIn());
}

const startConversation = (page: Page) =>
  page.evaluate(async () => {
    // With approval off, tools run without a question; the test about consent switches it to all.
    const bot = await api.bot.invoke('create', { name: '助手', model_id: 'gpt-4o-mini', tool_approval: 'off' });
    const { id } = await api.chat.invoke('createConversation', bot.id);
    return { botId: bot.id, conversationId: id };
  });
const send = (page: Page, where: { botId: string; conversationId: string }, content: string) =>
  page.evaluate(
    async (request) => {
      // The listener is added before the call and removed as soon as the call resolves. An event
      // that came later would be missing from the result, so finding done at the end proves the
      // order.
      const events: ChatStreamEvent[] = [];
      const stop = api.chat.onStream((event) => events.push(event));
      await api.chat.invoke('sendMessage', request);
      stop();
      return events;
    },
    { ...where, content },
  );
const messagesOf = (page: Page, { conversationId }: { conversationId: string }) =>
  page.evaluate((id) => api.chat.invoke('getMessages', id), conversationId);

test('an agent writes a program, runs it and answers; all events arrive before the reply of the call', async () => {
  const where = await startConversation(page);
  // Each request of the turn takes the next reply in the queue. The first two call a tool, whose
  // result leads to a further request, and the third ends the turn.
  await cloud.control('POST /replies', [
    { tool_calls: [{ name: 'file_ops', arguments: { action: 'write', path: 'a.js', content: 'console.log(6 * 7)' } }] },
    { tool_calls: [{ name: 'run_command', arguments: { command: 'node a.js' } }] },
    { content: '结果是 **42**。' },
  ]);
  const events = await send(page, where, '算一下 6 乘 7');
  expect(events.at(-1)?.type).toBe('done');
  const text = events.map((event) => (event.type === 'content' ? event.content : '')).join('');
  expect(text).toBe('结果是 **42**。');
  const messages = await messagesOf(page, where);
  // One message of the user, an assistant and a tool message for each of the two calls, then the
  // answer: six in all. Index 4 is thus the output of a.js, as JSON text with an escaped line
  // break.
  expect(messages.map(({ role }) => role)).toEqual(['user', 'assistant', 'tool', 'assistant', 'tool', 'assistant']);
  expect(messages[4]?.content).toContain('"stdout":"42\\n"');
});

test('an agent has the tools of an MCP server from its first message on', async () => {
  const where = await startConversation(page);
  await page.evaluate(async ({ botId }) => {
    // The test never asks for the server to be started, so the turn itself must have its tools
    // ready for the scripted call of echo.
    const args = ['-y', '@modelcontextprotocol/server-everything'];
    const server = await api.mcp.invoke('create', { name: 'everything', command: 'npx', args });
    await api.bot.invoke('update', botId, { mcp_ids: [server.id] });
  }, where);
  await cloud.control('POST /replies', [
    { tool_calls: [{ name: 'echo', arguments: { message: '听得到吗' } }] },
    { content: '听得到。' },
  ]);
  await send(page, where, '试试回声');
  const messages = await messagesOf(page, where);
  expect(messages[2]?.content).toContain('Echo: 听得到吗');
  expect(messages[3]?.content).toBe('听得到。');
});

test('a question for consent waits for the next load of its page', async () => {
  const where = await startConversation(page);
  await page.evaluate(({ botId }) => api.bot.invoke('update', botId, { tool_approval: 'all' }), where);
  await cloud.control('POST /replies', [
    { tool_calls: [{ name: 'run_command', arguments: { command: 'echo hi' } }] },
    { content: '好了。' },
  ]);
  await page.evaluate(
    (request) => {
      // The call is not awaited, since it cannot end before consent is given. The page returns as
      // soon as the question arrives, and the reload then discards both the question and the
      // listener.
      const asked = new Promise((resolve) => api.chat.onToolApproval(resolve));
      api.chat.invoke('sendMessage', request).catch(() => {});
      return asked;
    },
    { ...where, content: '运行' },
  );
  await page.reload();
  await page.evaluate(async () => {
    // The listener has to be in place before the questions are repeated, or the repeated one could
    // pass unheard. Its request_id is needed for the answer.
    const asked = new Promise<ToolApprovalRequest>((resolve) => api.chat.onToolApproval(resolve));
    await api.chat.invoke('repeatToolApprovals');
    await api.chat.invoke('respondToolApproval', (await asked).request_id, true);
  });
  // The promise of sendMessage was lost with the old page, so the end is read from the store:
  // user, call, result and answer make four messages.
  const messages = await waitFor(async () => {
    const found = await messagesOf(page, where);
    return found.length === 4 ? found : undefined;
  }, 'the answer');
  expect(messages.map(({ content }) => content).slice(2)).toEqual([
    expect.stringContaining('"stdout":"hi\\n"'),
    '好了。',
  ]);
});

test('an expired login renews itself unnoticed; a refused renewal ends it', async () => {
  const where = await startConversation(page);
  await page.evaluate(() => {
    const seen: string[] = [];
    // The list hangs on window so that later evaluate calls can read what the listeners have
    // collected in the meantime.
    Object.assign(window, { seen });
    api.cloud.onTokenUpdated(() => seen.push('renewed'));
    api.cloud.onAuthExpired(({ reason }) => seen.push(reason));
  });
  const seen = () => page.evaluate(() => (window as unknown as { seen: string[] }).seen);
  await cloud.control('POST /tokens', { expire: true });
  expect((await send(page, where, '你好')).at(-1)?.type).toBe('done');
  expect(await seen()).toEqual(['renewed']);

  // Only this question is refused: the title of the conversation may be asked for too, and would end the login before it.
  const match = { path: '/api/gateway/chat/completions', contains: '还在吗' };
  await cloud.control('POST /rules', { match, then: { status: 401 } });
  // The 401 makes the application try to renew the login, and this refuses the renewal. The error
  // must reach the turn and the token must be gone.
  await cloud.control('POST /tokens', { refresh: 'refuse' });
  expect((await send(page, where, '还在吗')).at(-1)).toMatchObject({ type: 'error' });
  expect(await seen()).toEqual(['renewed', expect.stringContaining('LLM API error 401')]);
  expect(await page.evaluate(() => api.cloud.getToken())).toBeNull();
  // The test after this one uses the same application and needs a login that works.
  await cloud.control('POST /tokens', { refresh: 'ok' });
  await signIn(page);
});

test('a page asks a model once, and can stop the call', async () => {
  // A failed call resolves with its message instead of rejecting, so the stopped call can be
  // compared like a reply. The requestId is what cancel names later.
  const ask = (content: string) =>
    page.evaluate(
      (question) =>
        api.llm
          .invoke('call', 'cloud:default', 'gpt-4o-mini', [{ role: 'user', content: question }], { requestId: 'ask' })
          .catch((error: Error) => error.message),
      content,
    );
  await cloud.control('POST /replies', [{ content: '好的' }]);
  expect(await ask('一句话')).toBe('好的');
  // The request gets through, but its stream is held before the first event, so the call stays
  // open until it is cancelled.
  await cloud.control('POST /rules', {
    match: { path: '/api/gateway/*' },
    then: { pass: true, stall_after: { events: 0 } },
  });
  const stopped = ask('停');
  const isAsked = ({ body }: { body?: { messages: { content: string }[] } }) => body?.messages.at(-1)?.content === '停';
  const requests = async () => (await cloud.control('GET /requests?path=/api/gateway/*')).requests;
  // Cancelling before the cloud has seen the request would not show that a running call can be
  // stopped.
  await waitFor(async () => (await requests()).some(isAsked), 'the request');
  await page.evaluate(() => api.llm.invoke('cancel', 'ask'));
  expect(await stopped).toContain('Aborted');
});

test.each(['SIGTERM', 'SIGKILL'] as const)('what was stored survives %s in the middle of a turn', async (signal) => {
  const first = startApplication({ env: { TRELLISK_CLOUD: cloud.url } });
  const firstPage = await first.page();
  await signIn(firstPage);
  const where = await startConversation(firstPage);
  const command = 'while [ -d "$PWD" ]; do sleep 1; done'; // until the test removes its folder
  await cloud.control('POST /replies', [{ tool_calls: [{ name: 'run_command', arguments: { command } }] }]);
  void send(firstPage, where, '慢慢来').catch(() => {});
  // Two stored messages are the question and the call of the tool. The result is still missing, as
  // the command is running, and this is the moment to kill.
  await waitFor(async () => (await messagesOf(firstPage, where)).length === 2, 'the call');
  first.process.kill(signal);
  // The first process must be gone before a second one opens the same data.
  await first.ended;

  const second = startApplication({ userData: first.userData, env: { TRELLISK_CLOUD: cloud.url } });
  const secondPage = await second.page();
  await signIn(secondPage);
  const contents = (await messagesOf(secondPage, where)).map(({ content }) => content);
  // SIGTERM leaves time to store [已中断] as the result of the call; SIGKILL leaves the call without
  // one. The second entry is empty because that reply held a call and no text.
  expect(contents).toEqual(signal === 'SIGTERM' ? ['慢慢来', '', '[已中断]'] : ['慢慢来', '']);
  // The history now ends in a broken turn, and a further message must still be answered.
  await cloud.control('POST /replies', [{ content: '继续' }]);
  expect((await send(secondPage, where, '继续')).at(-1)?.type).toBe('done');
  // The second application is stopped first, as it works in the folder of the first.
  await second.stop();
  await first.stop();
});
