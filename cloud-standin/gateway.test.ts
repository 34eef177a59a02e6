/*
 * Tests the gateway for chat, embeddings and pictures, mostly through the official OpenAI client
 * and with plain requests where raw bytes, broken streams or exact refusals matter. Each test
 * starts with a new cloud, a signed-in token and a client that uses this token as its key. The
 * control interface sets up replies, rules, balances and timing, and the test then compares what
 * the client receives and what the balance has become. Picture tasks last an hour unless a test
 * shortens them, so their unfinished state can be observed without a race.
 */
import OpenAI from 'openai';
import sharp from 'sharp';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { startTestCloud, type TestCloud } from './testing';

let cloud: TestCloud;
let token: string;
let client: OpenAI;
beforeEach(async () => {
  cloud = await startTestCloud();
  await cloud.control('PATCH /timing', { image_ms: 3_600_000 });
  token = await cloud.signIn();
  // No retries: a repeated request could use up a further queued reply or one-time rule, and would
  // hide the first failure.
  client = new OpenAI({ apiKey: token, baseURL: `${cloud.url}/api/gateway`, maxRetries: 0 });
});
afterEach(() => cloud.stop());

const balance = async (type: 'token' | 'credit'): Promise<number> =>
  (await cloud.ask('/api/client/quotas', { token })).body.balances[type].total;

/**
 * As a system message this marks a request for a title, which the cloud answers differently from a
 * chat: with a short name, and without taking a queued reply.
 */
const TITLE = '请为下面的对话起一个简短的中文标题，不超过10个字。';
const TOOLS = [{ type: 'function' as const, function: { name: 'read_file', parameters: { type: 'object' } } }];

test('the official client reads plain and streamed replies and tool calls', async () => {
  const question = { role: 'user' as const, content: '解释一下光合作用，谢谢' };
  const plain = await client.chat.completions.create({ model: 'deepseek-chat', messages: [question] });
  expect(plain.choices[0]?.message.content).toContain('光合作用');

  const stream = client.chat.completions.stream({ model: 'gpt-4o-mini', messages: [question], tools: TOOLS });
  const pieces: string[] = [];
  stream.on('content', (piece) => pieces.push(piece));
  expect((await stream.finalChatCompletion()).choices[0]?.finish_reason).toBe('stop');
  // More than five pieces show that the reply was really streamed and not sent in one go.
  expect(pieces.length).toBeGreaterThan(5);
  // The s flag lets the dot cross line ends. The reply has to open with a heading and close with a
  // code block that quotes the question.
  expect(pieces.join('')).toMatch(/^## .*```text\n解释一下光合作用，谢谢\n```/s);

  // A user message of the form "/tool name arguments" makes the cloud call that tool. The
  // arguments must come back character for character, with the space after the colon and the emoji
  // intact.
  const call = { role: 'user' as const, content: '/tool read_file {"path": "说明 😀.txt"}' };
  const called = await client.chat.completions
    .stream({ model: 'deepseek-chat', messages: [call], tools: TOOLS })
    .finalChatCompletion();
  const toolCalls = called.choices[0]?.message.tool_calls ?? [];
  expect(called.choices[0]?.finish_reason).toBe('tool_calls');
  expect(toolCalls).toMatchObject([{ function: { name: 'read_file', arguments: '{"path": "说明 😀.txt"}' } }]);
  // The id ties the result to its call; the next answer then has to quote the result.
  const result = { role: 'tool' as const, tool_call_id: toolCalls[0]?.id ?? '', content: '文件的第一行' };
  const after = await client.chat.completions.create({
    model: 'deepseek-chat',
    messages: [call, { role: 'assistant', tool_calls: toolCalls }, result],
    tools: TOOLS,
  });
  expect(after.choices[0]?.message.content).toContain('文件的第一行');
});

test('a stream splits characters now and then, ends with its use, and is charged only when it ends', async () => {
  await cloud.control('PATCH /timing', { chunk_ms: 5 });
  // A balance of exactly 1 in total lets the cost be read off directly further down.
  await cloud.control('PATCH /account', { wallet: { token: 1 }, plan: { token: 0 } });
  // Five characters 100 times make 500, the number of completion tokens expected below.
  await cloud.control('POST /replies', [{ content: '很长的回答'.repeat(100) }]);
  const body = { model: 'deepseek-chat', stream: true, messages: [{ role: 'user', content: '问题' }] };
  const response = await cloud.fetch('/api/gateway/chat/completions', { token, body });
  const chunks: Uint8Array[] = [];
  for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) chunks.push(chunk);
  // Each chunk is decoded on its own, so one that begins or ends inside a character yields the
  // replacement character. The reply itself contains none.
  const isBroken = (chunk: Uint8Array) => new TextDecoder().decode(chunk).includes('\ufffd');
  expect(chunks.some(isBroken)).toBe(true);
  const events = Buffer.concat(chunks).toString().trim().split('\n\n');
  expect(events.at(-1)).toBe('data: [DONE]');
  // The usage comes in the last event before [DONE], with no choices. slice(6) cuts off "data: ".
  expect(JSON.parse(events.at(-2)?.slice(6) ?? '')).toMatchObject({ choices: [], usage: { completion_tokens: 500 } });
  const paid = await balance('token');
  // 500 tokens out at 8 and 6 in at 2 per million make 4012 / 1e6, so 0.995988 is left.
  expect(paid).toBeCloseTo(1 - (500 * 8 + 6 * 2) / 1e6, 6);

  // With an hour between chunks the stream cannot end before the client leaves.
  await cloud.control('PATCH /timing', { chunk_ms: 3_600_000 });
  const left = new AbortController();
  const cut = await fetch(`${cloud.url}/api/gateway/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: JSON.stringify(body),
    signal: left.signal,
  });
  // fetch resolves as soon as the head is there, so the request is accepted while the body is
  // still open.
  expect(cut.status).toBe(200);
  left.abort();
  // The abandoned stream must cost nothing, so the balance is exactly what the finished one left.
  expect(await balance('token')).toBe(paid);
});

test('streams break and fall silent where a rule says so', async () => {
  const path = '/api/gateway/chat/completions';
  const body = { model: 'deepseek-chat', stream: true, messages: [{ role: 'user', content: '问题' }] };
  const read = async (then: object) => {
    // The rule holds for one request, so each read meets its own rule and not that of the read
    // before.
    await cloud.control('POST /rules', { match: { path }, times: 1, then });
    const response = await cloud.fetch(path, { token, body });
    let text = '';
    try {
      for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) text += Buffer.from(chunk);
    } catch {
      // Splitting gives one piece more than there are events: three events make four pieces. A
      // character torn between two chunks does not change this count.
      return `${text.split('data: ').length - 1} events, then broken`;
    }
    return 'whole';
  };
  // The head arrives and fetch succeeds; the failure only shows while the body is read.
  expect(await read({ pass: true, close_after: 'head' })).toBe('0 events, then broken');
  expect(await read({ pass: true, close_after: { events: 3 } })).toBe('3 events, then broken');

  await cloud.control('POST /rules', { match: { path }, times: 1, then: { pass: true, stall_after: { events: 1 } } });
  const reader = (await cloud.fetch(path, { token, body })).body?.getReader();
  await reader?.read();
  // A stalled stream neither ends nor fails, so the second read is raced against a timer of 150
  // ms, and the timer has to win.
  const silence = new Promise((resolve) => setTimeout(resolve, 150, 'silence'));
  expect(await Promise.race([reader?.read(), silence])).toBe('silence');
  // Ends the request, which would otherwise stay open.
  await reader?.cancel();
});

test('queued replies are used once, and one with a text waits for it', async () => {
  await cloud.control('POST /replies', [
    { content: '给天气的回答', contains: '天气' },
    { tool_calls: [{ name: 'read_file', arguments: { path: 'a' } }] },
  ]);
  const ask = async (content: string, system = '你是助手') => {
    const messages = [
      { role: 'system' as const, content: system },
      { role: 'user' as const, content },
    ];
    return (await client.chat.completions.create({ model: 'deepseek-chat', messages, tools: TOOLS })).choices[0]
      ?.message;
  };
  expect((await ask('你好', TITLE))?.content).toBe('你好'); // made in the background, it takes none
  // The first queued reply waits for a text that is not in this question, so the second is taken
  // ahead of it. Arguments queued as an object arrive as JSON without spaces.
  expect((await ask('你好'))?.tool_calls).toMatchObject([{ function: { arguments: '{"path":"a"}' } }]);
  expect((await ask('今天天气如何'))?.content).toBe('给天气的回答');
  // The same question again: the queued reply is spent, so an ordinary one has to come.
  expect((await ask('今天天气如何'))?.content).not.toBe('给天气的回答');
});

// The form named in the system message decides the JSON. The plan gets two items for main and one
// for detail, as the request counts them, and two sentences still make three shots. In the
// template the first clause becomes {{subject}}, a style is appended, and the mention of a
// reference picture sets requires_ref_image. An empty object in an expected list stands for an
// item with any content.
test.each([
  {
    why: 'a canvas plan',
    system: '固定结构：{"groups":[{"name":"..."}]}',
    user: '请生成 2 个分组：主图 main 共 2 张；详情图 detail 共 1 张。\n\n用户需求与上游文本：\n一只陶瓷杯\n\n只输出 JSON',
    expected: {
      groups: [
        { type: 'main', items: [{}, { prompt: expect.stringContaining('一只陶瓷杯') }] },
        { type: 'detail', items: [{}] },
      ],
    },
  },
  {
    why: 'a storyboard',
    system: '只输出 JSON 对象 {"shots":[{"scene_index":1}]}',
    user: '他推开门。雨停了。',
    expected: { shots: [{ scene_index: 1 }, { scene_index: 2 }, { scene_index: 3 }] },
  },
  {
    why: 'prompts',
    system: '拆分为恰好 4 条独立的提示词，格式为 {"prompts":["...","..."]}',
    user: '山间小屋',
    expected: { prompts: Array(4).fill(expect.stringContaining('山间小屋')) },
  },
  {
    why: 'a template',
    system: '只返回 JSON，字段为 title、description、prompt_template、requires_ref_image、variables',
    user: '一只橘猫，坐在窗台上，参考图中的姿势',
    expected: { prompt_template: '{{subject}}，坐在窗台上，参考图中的姿势，{{style}}风格', requires_ref_image: true },
  },
])('answers with JSON where the application asks for $why', async ({ system, user, expected }) => {
  const messages = [
    { role: 'system' as const, content: system },
    { role: 'user' as const, content: user },
  ];
  const answer = await client.chat.completions.create({ model: 'deepseek-chat', messages });
  // The reply has to be bare JSON: a code fence or a word around it would make the parsing fail,
  // as would an empty reply.
  expect(JSON.parse(answer.choices[0]?.message.content ?? '')).toMatchObject(expected);
});

test('names conversations, improves prompts and describes pictures', async () => {
  const title = { role: 'user' as const, content: '用户: 你好\n助手: 你好，有什么可以帮你？' };
  const system = { role: 'system' as const, content: '你是提示词优化专家' };
  const short = await client.chat.completions.create({
    model: 'deepseek-chat',
    messages: [{ role: 'system', content: TITLE }, title],
  });
  // The title comes from what the user said first in the transcript, without the speaker's label.
  expect(short.choices[0]?.message.content).toBe('你好');

  const improved = await client.chat.completions
    .stream({ model: 'deepseek-chat', messages: [system, { role: 'user', content: '雪山日出' }] })
    .finalChatCompletion();
  // The improved prompt keeps the original at its start and stays on one line, free of headings,
  // lists and emphasis.
  expect(improved.choices[0]?.message.content).toMatch(/^雪山日出，[^\n#*]+$/);

  // Wider than tall, hence the landscape shape in the answer. Equal green and blue give a hue of
  // 0, below the first limit of 20, which is named red.
  const red = await sharp({ create: { width: 40, height: 20, channels: 3, background: '#d02020' } })
    .png()
    .toBuffer();
  const url = `data:image/png;base64,${red.toString('base64')}`;
  const described = await client.chat.completions.create({
    model: 'qwen-vl-max',
    messages: [
      {
        role: 'user',
        content: [
          { type: 'text', text: '描述图片' },
          { type: 'image_url', image_url: { url } },
        ],
      },
    ],
  });
  expect(described.choices[0]?.message.content).toMatch(/^一幅横幅画面，以红色为主色调/);
});

test('texts that share words have near embeddings of one length', async () => {
  // The first two share the words for tomato and planting; the third is about the stock market.
  const input = ['如何种植番茄', '番茄的种植方法', '股票市场今日收盘'];
  const { data } = await client.embeddings.create({ model: 'bge-m3', input, encoding_format: 'float' });
  const [a, b, c] = data.map(({ embedding }) => embedding) as [number[], number[], number[]];
  // The plain dot product. It equals the cosine only for vectors of length 1, which the product of
  // a vector with itself confirms below.
  const nearness = (x: number[], y: number[]) => x.reduce((sum, value, index) => sum + value * (y[index] ?? 0), 0);
  expect(data.map(({ embedding }) => embedding.length)).toEqual([384, 384, 384]);
  expect(nearness(a, a)).toBeCloseTo(1, 3);
  expect(nearness(a, b)).toBeGreaterThan(nearness(a, c) + 0.2);
});

test('pictures have the asked size, tell prompts apart and cost credit', async () => {
  const before = await balance('credit');
  const draw = async (prompt: string) => {
    // The client's types do not list this size; the cast affects only the type, and 640x960 is
    // what gets sent.
    const { data } = await client.images.generate({ model: 'gpt-image-1', prompt, size: '640x960' as '1024x1024' });
    return Buffer.from(data?.[0]?.b64_json ?? '', 'base64');
  };
  const [one, other, again] = [await draw('一只猫'), await draw('一只狗'), await draw('一只猫')];
  expect(await sharp(one).metadata()).toMatchObject({ format: 'png', width: 640, height: 960 });
  // The same prompt has to give the same bytes, a different one a different picture.
  expect(one.equals(again)).toBe(true);
  expect(one.equals(other)).toBe(false);
  // Three pictures at 2 credits each; the repeated prompt is charged again.
  expect(await balance('credit')).toBe(before - 6);

  // This model answers with addresses instead of data. The second address is fetched, to show that
  // n is honoured, and without a token.
  const byAddress = await client.images.generate({ model: 'seedream-4', prompt: '一只猫', n: 2 });
  const answer = await fetch(byAddress.data?.[1]?.url ?? '');
  expect(answer.headers.get('content-type')).toBe('image/png');
  // Lets a page from another origin read the picture.
  expect(answer.headers.get('access-control-allow-origin')).toBe('*');
});

test('an edit keeps what the mask keeps', async () => {
  const size = { width: 64, height: 64 };
  const grey = await sharp({ create: { ...size, channels: 3, background: '#777777' } })
    .png()
    .toBuffer();
  // The left half of the mask is white and is to be drawn anew; the black right half keeps the
  // reference.
  const half = Buffer.from(
    '<svg width="64" height="64"><rect width="64" height="64"/><rect width="32" height="64" fill="#fff"/></svg>',
  );
  const mask = await sharp(half).png().toBuffer();
  const { body } = await cloud.ask('/api/gateway/images/edits', {
    token,
    body: {
      model: 'gpt-image-1',
      prompt: '换成日落',
      size: '64x64',
      images: [grey.toString('base64')],
      mask: mask.toString('base64'),
    },
  });
  // Without alpha each pixel takes three bytes, which the offsets below count on.
  const { data } = await sharp(Buffer.from(body.data[0].b64_json, 'base64'))
    .removeAlpha()
    .raw()
    .toBuffer({ resolveWithObject: true });
  // Reads row 32, the middle one. For x = 16 the pixel starts at byte (32 * 64 + 16) * 3 = 6192.
  const pixel = (x: number) => [...data.subarray((32 * 64 + x) * 3, (32 * 64 + x) * 3 + 3)];
  // Column 48 lies in the kept half and must be exactly the grey of the reference; column 16 lies
  // in the redrawn half.
  expect(pixel(48)).toEqual([0x77, 0x77, 0x77]);
  expect(pixel(16)).not.toEqual([0x77, 0x77, 0x77]);
});

test('a picture task is done when its time has passed, and is paid for even if nobody asks', async () => {
  const before = await balance('credit');
  const submit = async () =>
    (
      await cloud.ask('/api/gateway/images/generations', {
        token,
        body: { model: 'gpt-image-2', prompt: '塔', size: '32x32' },
      })
    ).body.task_id;
  const status = async (id: string) => (await cloud.ask(`/api/gateway/images/status/${id}`, { token })).body;
  const [first, second] = [await submit(), await submit()];
  expect((await status(first)).status).toMatch(/queued|running/);
  // Submitting alone takes nothing from the balance.
  expect(await balance('credit')).toBe(before);
  // Forces one of the two tasks to fail, so that only the other can be charged.
  await cloud.control(`POST /tasks/${second}`, { status: 'failed', error: '内容不合规' });
  expect(await status(second)).toEqual({ status: 'failed', error: '内容不合规' });
  await cloud.control('PATCH /timing', { image_ms: 0 });
  // Asked before the first task's status is read again, so the payment cannot depend on that. One
  // task costs 4, and the failed one nothing.
  expect(await balance('credit')).toBe(before - 4);
  // The signature of a PNG begins like this in base64.
  expect((await status(first)).result.data[0].b64_json).toMatch(/^iVBOR/);
});

// Each case breaks one condition of an otherwise valid request and fixes both status and wording.
// JSON has no undefined, so that value stands for a missing prompt.
test.each([
  {
    why: 'no balance',
    account: { wallet: { credit: 0 }, plan: { credit: 0 } },
    body: {},
    error: [402, 'Insufficient credit balance'],
  },
  {
    why: 'no right',
    account: { rights: { allow_image_gen: false } },
    body: {},
    error: [403, 'You do not have access to this model'],
  },
  { why: 'an unknown model', account: {}, body: { model: 'none' }, error: [404, 'Model not found'] },
  { why: 'a bad size', account: {}, body: { size: 'large' }, error: [400, 'invalid size'] },
  { why: 'a missing prompt', account: {}, body: { prompt: undefined }, error: [422, '缺少 prompt'] },
])('refuses a picture with $why', async ({ account, body, error }) => {
  await cloud.control('PATCH /account', account);
  const request = { model: 'gpt-image-1', prompt: '塔', size: '32x32', ...body };
  const answer = await cloud.ask('/api/gateway/images/generations', { token, body: request });
  expect(answer).toEqual({ status: error[0], body: { error: error[1] } });
});

// A number, a list with null and a part without a type are all malformed in the same sense, and
// each must give this 422.
test.each([5, [null], [{ text: '没有 type' }]])('refuses a message that says %j', async (content) => {
  const body = { model: 'gpt-4o-mini', messages: [{ role: 'user', content }] };
  const answer = await cloud.ask('/api/gateway/chat/completions', { token, body });
  expect(answer).toEqual({ status: 422, body: { error: 'messages 的格式不正确' } });
});

test('two dear jobs at once never end below zero', async () => {
  await cloud.control('PATCH /account', { wallet: { credit: 5 }, plan: { credit: 0 } });
  const body = { model: 'gpt-image-2', prompt: '塔', size: '32x32' };
  // Each job costs 4 and the balance is 5. The first still runs when the second is judged, so its
  // price has to be counted before it is charged.
  const answers = await Promise.all([1, 2].map(() => cloud.ask('/api/gateway/images/generations', { token, body })));
  // Sorted, since either of the two may be the one that is refused.
  expect(answers.map(({ status }) => status).sort()).toEqual([200, 402]);
});
