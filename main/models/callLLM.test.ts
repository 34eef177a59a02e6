/*
 * Runs callLLM over real HTTP against one local server, which plays the cloud and the user's own
 * service alike. A test sets `answer` to write the reply; the server notes the key and body of
 * each model call in `requests`, and the test window collects what was pushed. Before each test
 * the requests, window, login, permissions and cloud models are set afresh, but `answer` stays
 * from the test before, so a test that expects a reply must set its own.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';
import { inspect } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { CloudModel } from '#common/cloud/account';
import { setCloudModels, setCloudPermissions } from '#main/cloud/cloudAccount';
import { getCloudToken, setCloudToken } from '#main/cloud/cloudLogin';
import { registerWindow } from '#main/core/windows';
import { getAllUsageStats } from '#main/records/usage';
import { readJson, sendJson, startServer, type TestServer } from '#main/testing/httpServer';
import { holdTimers } from '#main/testing/timers';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { type ChatCallOptions, callLLM } from './callLLM';
import { createModelProvider } from './modelProviders';

useTemporaryUserData();

type Answer = (response: ServerResponse, request: IncomingMessage) => void;
let server: TestServer;
let answer: Answer;
let requests: { authorization?: string; body: Record<string, unknown> }[] = [];
let ownService = '';
let window = createTestWindow();
/**
 * Pauses of 1 ms let repeated attempts follow at once. Ten seconds of silence are out of reach in
 * real time, so tests about silence either lower the limit or move held timers forward.
 */
const limits = { retryMs: 1, busyMs: 1, silenceMs: 10_000, repeatsAfterSilence: true };

beforeAll(async () => {
  server = await startServer(async (request, response) => {
    // A renewal is answered here and not noted in `requests`, so the counts below are of model
    // calls alone.
    if (request.url?.endsWith('/auth/refresh')) {
      const isRefused = request.headers.authorization === 'Bearer refused-token';
      return sendJson(response, isRefused ? 403 : 200, { token: 'renewed' });
    }
    const body = await readJson<Record<string, unknown>>(request);
    // Noted before the reply: a test whose service stays silent can still see that the request
    // came in.
    requests.push({ authorization: request.headers.authorization, body });
    answer(response, request);
  });
  // The port is known only once the server runs. Cloud and own service share its address, so tests
  // tell the routes apart by the key sent.
  vi.stubEnv('TRELLISK_CLOUD', server.url);
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  ownService = createModelProvider({ name: 'own', type: 'openai', api_base: server.url, api_key: 'sk-own' }).id;
});
afterAll(() => server.stop());
beforeEach(() => {
  requests = [];
  window = createTestWindow();
  setCloudToken('token');
  setCloudPermissions({ allow_custom_provider: true });
  setCloudModels([]);
});

const messages: ChatCallOptions['messages'] = [{ role: 'user', content: '你好' }];
/**
 * An argument given as undefined falls back to its default; the table of failures relies on this
 * for the provider and the silence.
 */
const call = (options: Partial<ChatCallOptions> = {}, provider = 'cloud:default', silenceMs = limits.silenceMs) =>
  callLLM(provider, { modelId: 'm#@线路', messages, ...options }, window, { ...limits, silenceMs });
/**
 * The empty line ends an event of the stream; without it the next event would run into this one.
 */
const event = (value: unknown) => `data: ${JSON.stringify(value)}\n\n`;
const delta = (value: unknown) => event({ choices: [{ delta: value }] });
/**
 * The form of an answer that does not stream. Its finish reason is 'length', so a test can see
 * that the reason was read and not filled in.
 */
const whole = (content: string) => ({ choices: [{ message: { content }, finish_reason: 'length' }] });

test('each route sends its own address, key and model', async () => {
  const model = (id: number, type: CloudModel['type']) =>
    ({ id, model_id: 'm', name: 'M', type, provider_name: '线路', provider_type: 'openai' }) as const;
  answer = (response) => sendJson(response, 200, whole('hi'));
  setCloudModels([model(7, 'image'), model(8, 'vision')]);
  expect(await call({ temperature: 0, tools: [], max_tokens: 30 })).toMatchObject({
    content: 'hi',
    finish_reason: 'length',
  });
  setCloudModels([]);
  await call();
  await call({ modelId: 'x' }, ownService);
  const always = { messages, stream: true, stream_options: { include_usage: true } };
  // JSON drops undefined fields, so the empty tool list and a missing cloud id leave no key
  // behind, while temperature 0 must arrive.
  expect(requests).toEqual([
    {
      authorization: 'Bearer token',
      body: { ...always, model: 'm', cloud_model_id: 8, temperature: 0, max_tokens: 30 },
    },
    { authorization: 'Bearer token', body: { ...always, model: 'm' } },
    { authorization: 'Bearer sk-own', body: { ...always, model: 'x' } },
  ]);
});

test('calls are refused without a login, without the right to own services, and for an unknown service', async () => {
  await expect(call({}, 'nobody')).rejects.toThrow('Model provider not found: nobody');
  setCloudPermissions({ allow_custom_provider: false });
  await expect(call({}, ownService)).rejects.toThrow('Custom provider is disabled by admin');
  setCloudToken(null);
  // Here the login and the right are both missing, and the login is what the error names: it is
  // checked first, for own services too.
  await expect(call({}, ownService)).rejects.toThrow('Cloud login required');
  await expect(call()).rejects.toThrow('Cloud login required');
  expect(requests).toEqual([]);
});

test('a service that wants a key says so where there is none; one that needs none answers', async () => {
  const own = createModelProvider({ name: 'own', type: 'openai', api_base: server.url, api_key: '' }).id;
  answer = (response) => sendJson(response, 200, whole('hi'));
  expect((await call({}, own)).content).toBe('hi');
  // The same 401 is read in two ways. With an empty key the user is told where to enter one; with
  // 'sk-own' the service's own words come through.
  answer = (response) => sendJson(response, 401, { error: "You didn't provide an API key." });
  await expect(call({}, own)).rejects.toThrow('该模型服务没有 API 密钥，请在「模型服务」中填写');
  await expect(call({}, ownService)).rejects.toThrow("You didn't provide an API key.");
});

test('a stream is put together exactly, wherever its bytes were cut, and shown as it arrives', async () => {
  // Holds a comment line, an event that is not JSON, and tool call 1 ahead of call 0. The pieces
  // of call 0 must join by index: 'fi' + 'rst' gives 'first', and '{"x":' + '"é"}' gives
  // '{"x":"é"}'. Usage comes after [DONE] and without the closing empty line, so reading may stop
  // neither at the mark nor at the last complete event.
  const stream =
    delta({ content: '你好，' }) +
    ': ping\n\ndata: broken\n\n' +
    delta({ content: '世界😀\n' }) +
    delta({ tool_calls: [{ index: 1, id: 'b', function: { name: 'second', arguments: '{}' } }] }) +
    delta({ tool_calls: [{ index: 0, id: 'a', function: { name: 'fi' } }] }) +
    delta({ tool_calls: [{ index: 0, function: { name: 'rst', arguments: '{"x":' } }] }) +
    delta({ tool_calls: [{ index: 0, function: { arguments: '"é"}' } }] }) +
    event({ choices: [{ delta: {}, finish_reason: 'tool_calls' }] }) +
    'data: [DONE]\n\n' +
    event({ choices: [], usage: { prompt_tokens: 3, completion_tokens: 4, total_tokens: 7 } }).trimEnd();
  answer = async (response) => {
    for (const byte of Buffer.from(stream)) {
      response.write(Buffer.from([byte]));
      // In UTF-8 a byte this high begins a character of several bytes. Waiting one turn of the
      // event loop lets it leave ahead of the rest, so the reader meets characters cut in two.
      if (byte > 0xc0) await new Promise(setImmediate);
    }
    response.end();
  };
  const streamContext = { conversationId: 'c', requestId: 'r' };
  expect(await call({ streamContext })).toEqual({
    content: '你好，世界😀\n',
    tool_calls: [
      { id: 'a', type: 'function', function: { name: 'first', arguments: '{"x":"é"}' } },
      { id: 'b', type: 'function', function: { name: 'second', arguments: '{}' } },
    ],
    finish_reason: 'tool_calls',
    usage: { prompt_tokens: 3, completion_tokens: 4, total_tokens: 7 },
  });
  // Only text is shown as it arrives: the broken event and the pieces of tool calls push nothing,
  // and 'done' comes once, at the end.
  expect(window.pushed.map(({ payload }) => payload)).toEqual([
    { type: 'content', content: '你好，', ...streamContext },
    { type: 'content', content: '世界😀\n', ...streamContext },
    { type: 'done', ...streamContext },
  ]);
  // Usage is booked under the key the caller gave, not under the bare 'm' that was sent.
  expect(getAllUsageStats()).toMatchObject([
    { provider_id: 'cloud:default', total_tokens: 7, models: [{ model: 'm#@线路' }] },
  ]);
});

test('calls that a service does not number stay apart', async () => {
  // Without an index only the id tells calls apart. 'a' comes twice and its arguments join to
  // '{"x":1}'; 'b' in the same event starts a second call.
  const part = (id: string, name: string, args: string) => ({ id, function: { name, arguments: args } });
  const [first, second] = [part('a', 'first', '{"x":'), part('b', 'second', '{}')];
  answer = (response) =>
    response.end(delta({ tool_calls: [first] }) + delta({ tool_calls: [part('a', '', '1}'), second] }));
  expect((await call()).tool_calls).toMatchObject([part('a', 'first', '{"x":1}'), second]);
});

/**
 * The default text sounds like a broken network. Status 500 is still asked only once, so the
 * wording of a reply must not cause a repeat.
 */
const status =
  (code: number, text = 'fetch failed'): Answer =>
  (response) =>
    sendJson(response, code, { error: text });
const hangUp: Answer = (response) => void response.destroy();
/**
 * The end runs from the callback of the write, so the text is handed over before the connection is
 * cut or falls silent.
 */
const after =
  (text: string, end: (response: ServerResponse) => void): Answer =>
  (response) =>
    void response.write(text, () => end(response));
const silent = () => {};

/**
 * Retry-After may hold seconds or a date. With '31' the call gives up after one request, while '0'
 * and a date in 1970 let it go on.
 */
const busy =
  (retryAfter: string): Answer =>
  (response) =>
    void response.writeHead(429, { 'Retry-After': retryAfter }).end('slow down');
/**
 * Takes answers off its list and hangs up once none are left. In the table 503, a past date and
 * '0' are followed by two hang-ups, which makes the five requests. The list is used up by one run.
 */
const inTurn = (...answers: Answer[]): Answer => {
  return (response, request) => (answers.shift() ?? hangUp)(response, request);
};

// `sent` includes the first attempt. Rows use the cloud unless `own` is set; the wrong key needs
// that, since a 401 from the cloud would start a renewal and a second request. Text or part of a
// tool call that has arrived rules out a repeat, while a mere comment line does not.
test.each<{ why: string; answer: Answer; sent: number; message: string; own?: boolean }>([
  { why: 'an overloaded service', answer: status(524), sent: 3, message: 'LLM API error 524' },
  { why: 'a busy service', answer: status(429), sent: 3, message: 'LLM API error 429' },
  { why: 'a service that is busy for long', answer: busy('31'), sent: 1, message: 'slow down' },
  {
    why: 'a service that is busy until a date long gone, and then away',
    answer: inTurn(status(503), busy(new Date(0).toUTCString()), busy('0')),
    sent: 5,
    message: '连接被中断',
  },
  { why: 'an error of the service', answer: status(500), sent: 1, message: 'LLM API error 500' },
  { why: 'a wrong own key', answer: status(401), sent: 1, message: 'LLM API error 401', own: true },
  { why: 'no answer', answer: hangUp, sent: 3, message: '连接被中断' },
  {
    why: 'a cut before any text',
    answer: after(': hi\n\n', (r) => r.destroy()),
    sent: 3,
    message: '连接被中断',
  },
  {
    why: 'a cut after text',
    answer: after(delta({ content: 'x' }), (r) => r.destroy()),
    sent: 1,
    message: '连接被中断',
  },
  {
    why: 'a cut in an answer that comes whole',
    answer: after('{"choices":[', (r) => r.destroy()),
    sent: 1,
    message: '连接被中断',
  },
  { why: 'silence before any text', answer: after(': hi\n\n', silent), sent: 3, message: '静默超过' },
  {
    why: 'silence after a tool call',
    answer: after(delta({ tool_calls: [{ id: 'a' }] }), silent),
    sent: 1,
    message: '静默超过',
  },
  {
    why: 'a failure told under status 200',
    answer: (response) => sendJson(response, 200, { error: { message: 'fetch failed upstream' } }),
    sent: 1,
    message: 'fetch failed upstream',
  },
  {
    why: 'a failure told in the stream',
    answer: after(event({ error: 'socket hang up' }), (r) => r.end()),
    sent: 1,
    message: 'socket hang up',
  },
  {
    why: 'a failure told in place of the stream',
    // Spread over several lines with no 'data:' in front, so no single line is an event or
    // complete JSON; the body has to be read as one.
    answer: (response) => response.end(JSON.stringify({ error: { message: 'no quota' } }, null, 2)),
    sent: 1,
    message: 'no quota',
  },
])('$why is asked $sent times', async ({ answer: given, sent, message, own }) => {
  answer = given;
  // Only the rows about silence wait in real time: three attempts at 300 ms take about a second.
  const silenceMs = message.includes('静默') ? 300 : undefined;
  await expect(call({}, own ? ownService : undefined, silenceMs)).rejects.toThrow(message);
  expect(requests).toHaveLength(sent);
  // Text may have been shown before the failure, but 'done' would present a broken answer as
  // complete.
  expect(window.pushed.filter(({ payload }) => (payload as { type: string }).type === 'done')).toEqual([]);
});

test('an expired login is renewed and the call sent once more', async () => {
  // Only the renewed token is let in, so success proves that the second request carried the new
  // key.
  answer = (response, request) =>
    request.headers.authorization === 'Bearer renewed'
      ? response.end(delta({ content: 'hi' }))
      : status(401)(response, request);
  expect((await call()).content).toBe('hi');
  expect(getCloudToken()).toBe('renewed');
  answer = status(401);
  await expect(call()).rejects.toThrow('LLM API error 401');
  // Two for each call. In the second call the renewed token is refused as well, and that 401 is
  // final instead of leading to another renewal.
  expect(requests).toHaveLength(4);
});

test('a key that a service quotes stands in no failure and no push', async () => {
  const key = 'sk-0123/456789';
  const own = createModelProvider({ name: 'quotes', type: 'openai', api_base: server.url, api_key: key }).id;
  // Quotes the key just as it was sent, as some services do in their errors.
  answer = (response, request) => status(401, `bad key ${request.headers.authorization}`)(response, request);
  const failure = await call({}, own).catch((error) => error);
  // inspect prints message, stack and nested fields together, so a key left in one of them would
  // show.
  expect(inspect(failure)).toContain('LLM API error 401: {"error":"bad key Bearer ***"}');
  expect(inspect(failure)).not.toContain(key);

  // The notice of an expired login does not go through the window handed to callLLM, which gets
  // only 'chat:stream'. Its reason is built from the service's error, so it must arrive already
  // masked.
  registerWindow(window);
  setCloudToken('refused-token');
  await expect(call()).rejects.toThrow('Bearer ***');
  expect(window.pushed).toMatchObject([
    { event: 'cloud:authExpired', payload: { reason: expect.stringContaining('Bearer ***') } },
  ]);
});

test('a service may take longer to begin than it may be silent, but is not asked again when even that is over', async () => {
  holdTimers();
  answer = (response) => {
    // Twenty seconds pass before the head, twice what silence may last. The first call still
    // succeeds, because waiting for the head has a limit of its own.
    vi.advanceTimersByTime(limits.silenceMs * 2);
    sendJson(response, 200, whole('hi'));
  };
  expect((await call()).content).toBe('hi');
  // With that limit lowered to ten seconds the same delay fails. Two requests in all mean one for
  // each call: no repeat, although `repeatsAfterSilence` is true.
  const late = callLLM('cloud:default', { modelId: 'm', messages }, window, { ...limits, headMs: limits.silenceMs });
  await expect(late).rejects.toThrow('静默超过');
  expect(requests).toHaveLength(2);
});

test('half a character is not sent', async () => {
  answer = (response) => sendJson(response, 200, whole('hi'));
  // The first of the emoji's two UTF-16 units, as a careless cut of a text would leave it. It goes
  // out as U+FFFD.
  await call({ messages: [{ role: 'user', content: '😀'.slice(0, 1) }] });
  expect(requests[0]?.body.messages).toEqual([{ role: 'user', content: '\ufffd' }]);
});

test('an answer may take longer than its service may be silent', async () => {
  holdTimers();
  answer = (response) => {
    const texts = ['a', 'b', 'c'];
    const sayNext = () => {
      const content = texts.shift();
      if (content) response.write(delta({ content }));
      else response.end();
    };
    // The next text is written only after the last one was shown, so the clock cannot run ahead of
    // the reader. Three steps of 6 s make 18 s in all, past the limit of 10 s, yet no single gap
    // reaches it.
    window.onPush('chat:stream', ({ type }) => {
      if (type !== 'content') return;
      vi.advanceTimersByTime(limits.silenceMs * 0.6);
      sayNext();
    });
    sayNext();
  };
  expect((await call()).content).toBe('abc');
});

test('a complete answer counts, also when its connection ends badly', async () => {
  // Cut like 'a cut after text' in the table, which fails; the [DONE] before the cut makes the
  // difference.
  answer = after(`${delta({ content: 'all' })}data: [DONE]\n\n`, (response) => response.destroy());
  expect((await call()).content).toBe('all');
});

test.each([
  { why: 'answers whole', text: JSON.stringify(whole('all')) },
  { why: 'calls its stream JSON', text: delta({ content: 'all' }) },
])('a service that $why is understood where a stream was asked for', async ({ text }) => {
  // Both bodies carry the same content type, though one is a stream, so the header cannot decide
  // how to read them.
  answer = (response) => response.writeHead(200, { 'Content-Type': 'application/json' }).end(text);
  expect((await call()).content).toBe('all');
  expect(window.pushed.map(({ payload }) => payload)).toEqual([{ type: 'content', content: 'all' }, { type: 'done' }]);
});

test.each([
  { why: 'before the head', answer: silent, isThen: () => requests.length },
  {
    why: 'in the middle of a stream',
    answer: after(delta({ content: 'x' }), silent),
    // Each `isThen` reaches 1 when the call has come to the moment in question; only then is it
    // cancelled.
    isThen: () => window.pushed.length,
  },
  { why: 'between two attempts', answer: status(503), isThen: () => vi.mocked(console.warn).mock.calls.length },
])('a cancel $why ends the call at once and sends nothing more', async ({ answer: given, isThen }) => {
  // Warnings of earlier tests would count too, and the poll waits for exactly 1.
  vi.mocked(console.warn).mockClear();
  const controller = new AbortController();
  answer = given;
  // Ten minutes for pause and silence: within the test nothing but the cancel can end the call.
  const slow = { ...limits, retryMs: 600_000, silenceMs: 600_000 };
  const running = callLLM('cloud:default', { modelId: 'm', messages, signal: controller.signal }, window, slow);
  // Attached before the cancel, so the rejection already has a handler when it comes.
  const outcome = expect(running).rejects.toThrow('Aborted');
  await expect.poll(isThen).toBe(1);
  // Callers must see 'Aborted' and not this reason, so that they can recognise a cancel whatever
  // caused it.
  controller.abort(new Error('a reason of its own'));
  await outcome;
  expect(requests).toHaveLength(1);
});

// Status 200 does not make an answer. The error wins over a choice beside it, and a page is
// reduced to its words. In the long page 190 characters precede the 13 of the last word; the
// ellipsis must follow an 'x', so that word is dropped whole and not shown in part.
test.each([
  {
    why: 'an error beside a choice',
    body: event({ choices: [{ delta: {} }], error: { message: '过载' } }),
    said: '过载',
  },
  { why: 'a web page', body: '<html><h1>请先登录网络</h1></html>', said: '请先登录网络' },
  { why: 'a long page, cut before a word that may be a key,', body: `${'x '.repeat(95)}sk-0123456789`, said: 'x x …' },
  { why: 'a code with its message', body: '{"code":1113,"msg":"余额不足"}', said: '余额不足' },
])('$why under status 200 is a failure', async ({ body, said }) => {
  answer = (response) => response.end(body);
  await expect(call()).rejects.toThrow(said);
});

test('text is read from a list of parts, and from events without a blank', async () => {
  const content = [
    { type: 'thinking', text: '想' },
    { type: 'text', text: '答' },
  ];
  // The stream format makes the blank after the colon optional. The part of type 'thinking' must
  // stay out of the content.
  answer = (response) => response.end(delta({ content }).replace('data: ', 'data:'));
  expect((await call()).content).toBe('答');
});
