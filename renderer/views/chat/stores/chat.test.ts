/*
 * Runs the chat and approval stores against an `api` that lives in this process. `beforeEach`
 * builds everything anew and opens conversation `a1` of agent `a`. A send stores its question at
 * once and then hangs until the test ends its turn. In between, `push` and `say` hand stream
 * events to the stores, and `paint` runs the frames they have asked for. `shown` and `keys` read
 * what is on screen.
 */
import { createPinia, setActivePinia } from 'pinia';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type {
  AppendedChatMessage,
  ChatSendRequest,
  ChatStreamEvent,
  ChatTurnEnd,
  RunningChatTurn,
  ToolApprovalRequest,
} from '#common/chat';
import type { Message } from '#common/records/conversation';
import { useApprovalStore } from './approvals';
import { useChatStore } from './chat';

/** The far end: stored messages, and for each send a turn that goes on until the test ends it. */
let stored: Message[];
/**
 * In the order of the sends. The helpers below take the last one unless a test names another.
 */
let turns: { requestId: string; end: (replyId?: string) => void }[];
let listeners: Set<(event: ChatStreamEvent) => void>;
/**
 * Callbacks wait here until `paint`, so a test decides when arrived text is drawn.
 */
let frames: Map<number, () => void>;
/**
 * This and the next two are set when a store registers its listener; calling them plays a push
 * from the back end.
 */
let askForConsent: (request: Partial<ToolApprovalRequest>) => void;
let endQuestion: (requestId: string) => void;
let endTurn: (ended: ChatTurnEnd) => void;
/** Turns that the page has not begun */
let running: RunningChatTurn[];
/**
 * Set only once `listenAppendMessage` has been called, so the tests about pictures begin with
 * that.
 */
let append: (event: Partial<AppendedChatMessage>) => void;

/** Time goes on with everything that is stored or sent. The back end's clock is behind the page's. */
function now() {
  // Each step of 5 ms gives the next message another `created_at`, and with it another id.
  vi.setSystemTime(Date.now() + 5);
  return new Date(Date.now() - 60_000).toISOString();
}

function store(conversation_id: string, role: Message['role'], content: string, fields: Partial<Message> = {}) {
  const created_at = now();
  const message = { id: `stored-${created_at}`, conversation_id, role, content, created_at, tool_call_id: '' };
  // `fields` comes last, so a test can override any default, such as `unfinished`.
  stored.push({ ...message, unfinished: '', attachments: [], tool_calls: [], ...fields });
  return message.id;
}

/**
 * Keyed by operation name. An operation that is not listed answers undefined.
 */
const answers: Record<string, (...args: never[]) => unknown> = {
  listConversations: (botId: string) => [{ id: `${botId}1` }, { id: `${botId}2` }],
  // An `afterId` that matches nothing gives index -1, so the slice starts at 0 and the whole
  // conversation comes back.
  getMessages: (id: string, afterId = '') =>
    stored.slice(stored.findIndex((each) => each.id === afterId) + 1).filter((each) => each.conversation_id === id),
  getNewestMessages: (id: string, limit: number) =>
    stored.filter(({ conversation_id }) => conversation_id === id).slice(-limit),
  cancel: () => true,
  getRunningTurns: () => running,
  getCanceledRequests: () => ['earlier'],
  sendMessage: ({ conversationId, requestId = '', content }: ChatSendRequest) => {
    // Thrown before anything is stored: a refused send leaves no question behind. `invoke` is
    // async, so the page sees a rejection.
    if (content === 'refused') throw new Error('fetch failed');
    store(conversationId, 'user', content);
    // Resolves with the id of the closing message, or with undefined when the test ends the turn
    // without one.
    return new Promise<string | undefined>((end) => turns.push({ requestId, end }));
  },
};

let chat: ReturnType<typeof useChatStore>;
beforeEach(async () => {
  stored = [];
  turns = [];
  running = [];
  listeners = new Set();
  frames = new Map();
  // Only `Date` is faked. Real timers keep `expect.poll` and `setImmediate` going.
  vi.useFakeTimers({ toFake: ['Date'] });
  vi.stubGlobal('requestAnimationFrame', (run: () => void) => {
    frames.set(frames.size + 1, run);
    return frames.size;
  });
  vi.stubGlobal('cancelAnimationFrame', (frame: number) => frames.delete(frame));
  // Answers are worked out when the call is made, not when it is awaited; several tests rely on a
  // load that has read before a later send. As a mock it also records its calls and can be
  // overridden for one call.
  const invoke = vi.fn(async (operation: string, ...args: never[]) => answers[operation]?.(...args));
  const onStream = (listener: (event: ChatStreamEvent) => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
  };
  const onToolApproval = (listener: typeof askForConsent) => {
    askForConsent = listener;
  };
  const onToolApprovalEnded = (listener: typeof endQuestion) => {
    endQuestion = listener;
  };
  const onTurnEnded = (listener: typeof endTurn) => {
    endTurn = listener;
    return () => {};
  };
  const onAppendMessage = (listener: typeof append) => {
    append = listener;
  };
  const pushes = { onStream, onTurnEnded, onToolApproval, onToolApprovalEnded, onAppendMessage };
  // Must be in place before a store is made, since stores register their listeners during setup.
  vi.stubGlobal('api', { chat: { invoke, ...pushes } });
  setActivePinia(createPinia());
  chat = useChatStore();
  await chat.selectBot('a');
  // `a1` is still empty: 0 messages are fewer than the 20 of the first load, so it counts as whole
  // and `getMessages` is not asked.
  await chat.selectConversation('a1');
});
afterEach(() => vi.useRealTimers());

function push(event: ChatStreamEvent, turn = turns.at(-1), conversationId = 'a1') {
  // The event is spread last, so its own `requestId` wins over that of the turn. Turns of another
  // page, which are not in `turns`, are addressed that way.
  for (const listener of listeners) listener({ conversationId, requestId: turn?.requestId, ...event });
}
const say = (content: string, turn = turns.at(-1)) => push({ type: 'content', content }, turn);
function paint() {
  for (const [frame, run] of frames) {
    frames.delete(frame);
    run();
  }
}
const shown = () => chat.messages.map(({ content }) => content);
/**
 * `_key` outlives the change from a provisional message to the stored one, while `id` does not.
 * Equal keys before and after mean that no element is replaced.
 */
const keys = () => chat.messages.map(({ _key, id }) => _key ?? id);

/** Ends a turn as the back end does: the closing message is stored before the call returns. */
async function end(sent: Promise<void>, closing: string, turn = turns.at(-1)) {
  // The argument is evaluated first, so the message is stored by the time the promise resolves.
  turn?.end(store('a1', 'assistant', closing));
  now();
  await sent;
}

test('a reply grows with the frames, and its end changes nothing that is on screen', async () => {
  const sent = chat.sendMessage('你好', undefined, { skillIds: [], mcpIds: ['m'] });
  // Question and empty reply are there without any await.
  expect(shown()).toEqual(['你好', '']);
  // The first entry of a call is the operation name, the second the request.
  const request = vi.mocked(api.chat.invoke).mock.lastCall?.[1] as ChatSendRequest;
  // An empty choice is sent as undefined, a filled one as it is.
  expect([request.overrideSkillIds, request.overrideMcpIds]).toEqual([undefined, ['m']]);
  say('在');
  say('呢');
  expect(shown()).toEqual(['你好', '']);
  paint();
  expect(shown()).toEqual(['你好', '在呢']);
  for (const listener of listeners) listener({ type: 'content', content: '别的页面问的' }); // belongs to no conversation
  paint();
  expect(shown()).toEqual(['你好', '在呢']);
  // This text still waits for its frame when the turn ends; the stored reply shows it all the
  // same.
  say('。'); // no frame comes while the window is minimised

  const before = keys();
  await end(sent, '在呢。');
  expect([shown(), keys()]).toEqual([['你好', '在呢。'], before]);
  expect(chat.messages.map(({ id }) => id.startsWith('stored'))).toEqual([true, true]);
  expect(chat.streaming).toBe(false);
  const drawn = [...chat.messages];
  await chat.selectConversation('a1');
  // Compares identity, not content: opening the conversation again must reuse the message objects.
  expect(chat.messages.every((message, index) => message === drawn[index])).toBe(true);
});

test('tool steps stay on the reply, folded, also after a visit elsewhere', async () => {
  const sent = chat.sendMessage('画一张图');
  say('我先看看');
  push({ type: 'tool_start', tools: ['file_ops', 'image_gen'] });
  push({ type: 'tool_result', tool: 'file_ops', summary: '' });
  // `image_gen` has a line of its own and is left out of the `calling` line. The empty summary is
  // logged as `done`.
  const logs = [expect.stringContaining('提交生图任务'), '> calling: file_ops', '  file_ops: done'];
  expect(chat.messages[1]).toMatchObject({ content: '', _toolLogs: logs, _toolActive: true, _collapsed: false });
  push({ type: 'tool_done' });
  await chat.selectConversation('a2');
  // The turn ends while `a2` is open, so its stored messages wait for the next load of `a1`.
  await end(sent, '好了');
  expect(shown()).toEqual([]);
  // The first visit to `a1` joins the steps to the stored reply; the second must find them again
  // after the send has been forgotten.
  for (const id of ['a1', 'a2', 'a1']) await chat.selectConversation(id);
  expect(chat.messages[1]).toMatchObject({ content: '好了', _toolLogs: logs, _collapsed: true });
});

test('what had arrived stays above the reason why a turn ended', async () => {
  const stopped = chat.sendMessage('一');
  say('到这里');
  void chat.cancel();
  // Arrives after the cancel, so it must not join the text above the closing.
  say('不会出现');
  push({ type: 'aborted', content: '[已中断]' });
  await end(stopped, '[已中断]');
  const failed = chat.sendMessage('二');
  say('半句');
  push({ type: 'error', error: 'socket hang up' });
  await end(failed, '[Error] socket hang up');
  // The stored messages hold only the closings. The halves above them come from the text that the
  // page has kept.
  const both = ['一', '到这里\n\n[已中断]', '二', '半句\n\n[Error] 连接中断，请重试'];
  expect(shown()).toEqual(both);
  await chat.sendMessage('refused');
  const all = [...both, 'refused', '[Error] 网络请求失败，请检查网络后重试'];
  expect([shown(), chat.streaming]).toEqual([all, false]);
  now();
  await end(chat.sendMessage('三'), '好');
  // The refused pair was never stored. It stays because the load after a turn replaces only what
  // stands from the new question on.
  expect(shown()).toEqual([...all, '三', '好']);
});

test('a reply shows alike while it comes, at its end and later: what was said, without the thoughts before it', async () => {
  const sent = chat.sendMessage('讲个故事');
  // The tags are cut across pieces. The first four show nothing, and only the fifth has text after
  // the thoughts.
  const seen = ['\n<th', 'ink>用户', '想听故事</thi', 'nk>\n\n', '从前'].map((piece) => {
    say(piece);
    paint();
    return chat.messages.at(-1)?.content;
  });
  expect(seen).toEqual(['', '', '', '', '从前']);
  push({ type: 'error', error: 'socket hang up' });
  const unfinished = '\n<think>用户想听故事</think>\n\n从前';
  turns.at(-1)?.end(store('a1', 'assistant', '[Error] socket hang up', { unfinished }));
  await sent;
  // Stored without any push, so it is not on screen until the page is loaded again.
  store('a1', 'assistant', '<think>再讲</think>有座山');
  const all = ['讲个故事', '从前\n\n[Error] 连接中断，请重试'];
  expect(shown()).toEqual(all);

  // The new store knows nothing of the earlier text, so the reply has to be rebuilt from the
  // stored `unfinished`.
  setActivePinia(createPinia()); // the page is loaded again
  chat = useChatStore();
  await chat.selectBot('a');
  await chat.selectConversation('a1');
  expect(shown()).toEqual([...all, '有座山']);
});

test('a reply that could not be stored stays with its error and its steps', async () => {
  await end(chat.sendMessage('继续'), '好');
  const sent = chat.sendMessage('继续');
  push({ type: 'tool_start', tools: ['file_ops'] });
  say('半句');
  push({ type: 'error', error: 'database or disk is full' });
  // No id, as nothing was stored: the provisional reply stays on screen.
  turns.at(-1)?.end();
  await sent;
  // The question repeats earlier words. It is looked for only after `好`, the last message known
  // before it, so the first `继续` is not taken for it.
  expect(shown()).toEqual(['继续', '好', '继续', '半句\n\n[Error] 磁盘空间不足，请清理后重试']);
  expect(chat.messages.at(-1)?._toolLogs).toEqual(['> calling: file_ops']);
});

test('a running reply is live again after a visit elsewhere, whatever was stored when the load began', async () => {
  const load = chat.selectConversation('a1'); // has read the messages, and answers after the send
  const sent = chat.sendMessage('你好');
  await load;
  expect(shown()).toEqual(['你好', '']);
  // Clears the screen, but the send goes on and collects `在` while nothing is open.
  chat.reset();
  say('在');
  await chat.selectBot('a');
  await chat.selectConversation('a1');
  paint();
  expect([shown(), chat.streaming]).toEqual([['你好', '在'], true]);
  await end(sent, '在。');
  expect([shown(), chat.streaming]).toEqual([['你好', '在。'], false]);
});

test('a turn that ends before the whole conversation has come brings the rest along', async () => {
  for (let index = 0; index < 50; index++) store('a2', 'user', `${index}`);
  // The full load never answers, so only the newest 20 of the 50 are shown.
  vi.spyOn(answers, 'getMessages').mockReturnValueOnce(new Promise(() => {}));
  void chat.selectConversation('a2');
  await expect.poll(shown).toHaveLength(20);
  now();
  const sent = chat.sendMessage('你好');
  turns.at(-1)?.end(store('a2', 'assistant', '好'));
  await sent;
  // The 50 earlier messages, the question and its reply. With the conversation not yet whole, the
  // end of the turn loads all of it.
  expect(shown()).toHaveLength(52);
});

test('a conversation is free once its stored messages are on screen, or did not come', async () => {
  // Drops the calls counted so far, so that the count of 1 below is the load after this turn.
  const load = vi.spyOn(answers, 'getMessages').mockClear();
  let answer = () => {};
  load.mockImplementationOnce(
    (...args) => new Promise((done) => (answer = () => done(answers.getMessages?.(...args)))),
  );
  const sent = chat.sendMessage('一');
  turns.at(-1)?.end(store('a1', 'assistant', '好'));
  await expect.poll(() => load.mock.calls.length).toBe(1);
  // The turn is over, but its stored messages are still held back, and until they come the
  // conversation counts as streaming.
  expect(chat.streaming).toBe(true);
  answer();
  await sent;
  expect([shown(), chat.streaming]).toEqual([['一', '好'], false]);

  load.mockRejectedValueOnce(new Error('gone'));
  // The failed load reaches the caller of `sendMessage`. It also leaves the conversation marked as
  // not whole, so the next turn loads everything, including `二` and `行`.
  await expect(end(chat.sendMessage('二'), '行')).rejects.toThrow('gone');
  await end(chat.sendMessage('三'), '嗯');
  expect([shown(), chat.streaming]).toEqual([['一', '好', '二', '行', '三', '嗯'], false]);
});

test('what is sent while a conversation is on its way to the screen stands there once', async () => {
  const sent = chat.sendMessage('一');
  await chat.selectConversation('a2');
  await end(sent, '好');
  // Reads `一` and `好` before the next send. Their last id then marks where the new question may be
  // looked for, so the old `一` is not mistaken for it.
  const load = chat.selectConversation('a1');
  const next = chat.sendMessage('一'); // the same words again
  await load;
  expect(shown()).toEqual(['一', '好', '一', '']);
  await end(next, '行');
  expect(shown()).toEqual(['一', '好', '一', '行']);
});

test('a newer send takes over: the end of the older one does not change its marks', async () => {
  const older = chat.sendMessage('旧');
  now();
  const newer = chat.sendMessage('新');
  push({ type: 'aborted', content: '[上一轮已被新消息中断]' }, turns[0]);
  await end(older, '[上一轮已被新消息中断]', turns[0]);
  // `streaming` is true because of the newer turn, while the older one is marked as cancelled.
  expect([chat.streaming, chat.isRequestCanceled(turns[0]?.requestId)]).toEqual([true, true]);
  await end(newer, '好');
  expect(chat.streaming).toBe(false);
});

test('each question for consent shows once, the newest first, until it is answered here or elsewhere', async () => {
  // Made here because its setup registers `askForConsent` and `endQuestion`, and asks for earlier
  // questions.
  const approvals = useApprovalStore();
  expect(api.chat.invoke).toHaveBeenLastCalledWith('repeatToolApprovals');
  for (const request_id of ['1', '2', '3']) askForConsent({ request_id });
  // Of 1, 2 and 3 the last is current. Answering 3 brings up 2, and withdrawing 1 would leave 2 in
  // place.
  await approvals.respond(approvals.current as ToolApprovalRequest, true);
  expect(approvals.current?.request_id).toBe('2');
  endQuestion('1');
  endQuestion('2');
  expect(approvals.current).toBeUndefined();
});

test('a turn that another page has begun is listed, shown from its beginning, and can be stopped', async () => {
  store('a2', 'user', '查一下');
  const told: ChatStreamEvent[] = [
    { type: 'tool_start', tools: ['file_ops'] },
    { type: 'tool_done' },
    { type: 'content', content: '查' },
  ];
  running = [{ conversationId: 'a2', requestId: 'r', told }];
  await chat.selectBot('a');
  expect(chat.isConversationStreaming('a2')).toBe(true);
  await chat.selectConversation('a2');
  // `turns` is empty here, so the event names its own request. `到` follows the `查` that had been
  // told before.
  push({ type: 'content', content: '到', requestId: 'r' }, undefined, 'a2');
  paint();
  expect([shown(), chat.streaming]).toEqual([['查一下', '查到'], true]);
  const drawn = keys();
  await chat.cancel();
  expect(api.chat.invoke).toHaveBeenLastCalledWith('cancel', 'a2', 'r');
  push({ type: 'aborted', content: '[已中断]', requestId: 'r' }, undefined, 'a2');
  // The end of an unknown request must leave this turn running.
  endTurn({ requestId: 'other' });
  endTurn({ requestId: 'r', messageId: store('a2', 'assistant', '[已中断]') });
  // `endTurn` gives nothing to await, so the test polls until the stored messages are shown.
  await expect.poll(() => chat.streaming).toBe(false);
  expect([shown(), keys()]).toEqual([['查一下', '查到\n\n[已中断]'], drawn]);
  expect(chat.messages[1]?._toolLogs).toEqual(['> calling: file_ops']);
});

test('a turn that was cancelled before this page was loaded is known as such', async () => {
  await expect.poll(() => chat.isRequestCanceled('earlier')).toBe(true);
});

test('a turn that ends while its conversation is opened leaves each message once', async () => {
  store('a2', 'user', '问');
  running = [{ conversationId: 'a2', requestId: 'r', told: [] }];
  // It ends between the page's first question and the next.
  vi.mocked(api.chat.invoke).mockImplementationOnce((async (operation: string, ...args: never[]) => {
    // Taken before `running` is emptied: the page learns of a turn that is over by the time it
    // reads the messages, and hears of its end only later.
    const answer = answers[operation]?.(...args);
    running = [];
    const messageId = store('a2', 'assistant', '答');
    setImmediate(() => endTurn({ requestId: 'r', messageId }));
    return answer;
  }) as never);
  await chat.selectConversation('a2');
  await expect.poll(() => chat.streaming).toBe(false);
  expect(shown()).toEqual(['问', '答']);
});

test('a picture that is ready while a long conversation is loading stays on screen', async () => {
  chat.listenAppendMessage();
  for (let index = 0; index < 25; index++) store('a2', 'user', String(index));
  let send = () => {};
  vi.mocked(api.chat.invoke).mockImplementation((async (operation: string, ...args: never[]) => {
    const answer = answers[operation]?.(...args);
    // The answer has been read already and is only held back. Each load puts its own release into
    // `send`.
    if (operation === 'getMessages') await new Promise<void>((resolve) => (send = resolve));
    return answer;
  }) as never);
  void chat.selectConversation('a2');
  await expect.poll(() => shown().length).toBe(20);
  const id = store('a2', 'assistant', '图');
  // Kept because the picture starts another load, which replaces `send`.
  const sendEarlier = send;
  append({ conversationId: 'a2', message: stored.find((each) => each.id === id) });
  // The older answer lacks the picture and must not remove it; the newer one brings all 26.
  sendEarlier();
  send();
  await expect.poll(() => shown().length).toBe(26);
  expect(shown().at(-1)).toBe('图');
});

test('a picture that is ready joins its conversation once, unless its order was cancelled', async () => {
  chat.listenAppendMessage();
  const message = { id: 'p', content: '图' } as Message;
  append({ conversationId: 'a1', requestId: 'r', message });
  // The same id again adds nothing.
  append({ conversationId: 'a1', requestId: 'r', message });
  // Belongs to a conversation that is not open, so it does not show.
  append({ conversationId: 'a2', requestId: 'r', message: { ...message, id: 'q' } });
  expect(shown()).toEqual(['图']);
  void chat.sendMessage('再画');
  await chat.cancel();
  append({
    conversationId: 'a1',
    requestId: turns[0]?.requestId,
    message: { ...message, id: 'late', content: '晚了' },
  });
  expect(shown()).not.toContain('晚了');
});
