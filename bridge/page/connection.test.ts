/*
 * Runs the page's end of the channel against a real back end on a loopback port and checks what
 * becomes of calls, pushes and questions when sockets break. The tests that need a server go
 * through `startBothEnds`, which stubs the page's globals, connects, and hands out means to cut
 * the newest socket and to push or ask from the back end. They must await `end`, since nothing
 * else closes what they opened. The last test has no server: its socket class can only fail, and
 * fake timers run through the reconnects.
 */
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { WebSocket } from 'ws';
import { createConnections } from '#bridge/back/connections';
import type { AskingWindow } from '#common/protocol/operations';
import { connect } from './connection';

const EVENT = 'chat:titleUpdated';
const services = { prompt: vi.fn((): string | null => null), writeClipboardImage: async () => {} };

beforeEach(() => {
  // `connect` reads its window name from here, so every page in these tests is called 'window',
  // the name that `accept` and `closeWindows` are given too.
  vi.stubGlobal('sessionStorage', { getItem: () => 'window', setItem() {} });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

/** Both ends of the channel over real sockets, and a hand on the page's present one. */
async function startBothEnds(operations: Record<string, (...args: never[]) => unknown>) {
  // Set once the back end reports the window; before that, `push` and `ask` do nothing.
  let window: AskingWindow | undefined;
  const connections = createConnections({
    instance: 'instance',
    operations: () => ({ test: operations }),
    enter: (_channel: string, run: () => unknown) => run(),
    windowOpened(opened: AskingWindow) {
      window = opened;
    },
  } as unknown as Parameters<typeof createConnections>[0]);
  const http = createServer().on('upgrade', (request, socket, head) =>
    connections.accept(request, socket, head, 'window'),
  );
  // Port 0 lets the system pick a free one, which can be read only after listening has begun.
  await new Promise<void>((done) => http.listen(0, '127.0.0.1', done));
  const sockets: WebSocket[] = [];
  // Each reconnect builds another socket, so the last one recorded is the page's present one.
  class PageSocket extends WebSocket {
    constructor(address: string) {
      super(address);
      sockets.push(this);
    }
  }
  // Both stubs must stand before `connect`, which reads the address and opens a socket at once.
  vi.stubGlobal('WebSocket', PageSocket);
  vi.stubGlobal('location', { host: `127.0.0.1:${(http.address() as AddressInfo).port}` });
  const page = connect(services, 'instance');
  return {
    ...page,
    push: (payload: unknown) => window?.push(EVENT, payload as never),
    ask: () => window?.ask('prompt', '路径：', ''),
    socket: () => sockets.at(-1) as WebSocket,
    async end() {
      connections.closeWindows('window');
      for (const socket of sockets) {
        socket.onclose = null; // no new connection
        socket.terminate();
      }
      // The server closes only when its connections have ended, hence after the sockets are
      // terminated.
      await new Promise((done) => http.close(done));
    },
  };
}

test('a call outlives a cut: its pushes and reply are kept and come in their order, and it runs once', async () => {
  let finish = (_result: string) => {};
  const work = vi.fn(() => new Promise<string>((done) => (finish = done)));
  const echo = vi.fn((text: string) => text);
  const both = await startBothEnds({ work, echo });
  const heard: unknown[] = [];
  both.listen(EVENT, (payload) => heard.push(payload));
  const underWay = both.call('test:work', []).then((result) => heard.push(result));
  // Until the back end has started the work, `finish` is still the empty placeholder and would
  // settle nothing.
  await expect.poll(() => work).toHaveBeenCalled();

  const cut = both.socket();
  cut.terminate();
  // By now the page has noticed the cut, so the next call is held rather than sent into a dead
  // socket.
  await new Promise((done) => cut.once('close', done));
  const whileCut = both.call('test:echo', ['asked while cut']);
  both.push('first');
  both.push('second');
  finish('the reply');
  await underWay;
  expect(await whileCut).toBe('asked while cut');
  expect(heard).toEqual(['first', 'second', 'the reply']);
  expect([work, echo].map(({ mock }) => mock.calls.length)).toEqual([1, 1]);

  // A call that never arrives must not wait for ever, nor be carried out later: the back end drops what would bring it.
  const socket = both.socket();
  const dropped = new Promise((done) => socket.once('close', done));
  // The page believes the call is sent and keeps its id as waiting, but no bytes leave.
  socket.send = () => {};
  const lost = both.call('test:echo', ['lost']);
  const hearOfCut = socket.onclose; // the page alone does
  socket.onclose = null;
  hearOfCut?.({ code: 1006 } as never);
  // One failure is far below the 600 at which the page gives up by itself, so this rejection does
  // not come from `giveUp`: the next hello names an id that the back end never received.
  await expect(lost).rejects.toThrow('与后台的连接已断开');
  await dropped;
  expect(echo).toHaveBeenCalledTimes(1);
  await both.end();
});

test('a question outlives cuts that take it and its answer, and the user is asked once', async () => {
  const both = await startBothEnds({ pick: () => both.ask() });
  services.prompt.mockImplementation(() => {
    both.socket().terminate(); // which the page learns only when its prompt has closed
    return 'typed';
  });
  await both.call('test:pick', []);
  expect(services.prompt).toHaveBeenCalledTimes(1);

  const socket = both.socket();
  // Takes the place of the page's own handler, so the question is lost before the page reads it.
  // The next socket has the normal handler, and there the prompt cuts once more, this time losing
  // the answer.
  socket.onmessage = () => socket.terminate();
  expect(await both.call('test:pick', [])).toBe('typed');
  // The mock counts on from the first half: one more question, despite two more cuts.
  expect(services.prompt).toHaveBeenCalledTimes(2);
  await both.end();
});

test('a copy of a tab, which has its name, takes no connection from it', async () => {
  let finish = (_result: string) => {};
  const work = vi.fn(() => new Promise<string>((done) => (finish = done)));
  const both = await startBothEnds({ work, echo: (text: string) => text });
  const underWay = both.call('test:work', []);
  await expect.poll(() => work).toHaveBeenCalled();
  // The copy shares the window name, but each `connect` puts a fresh `load` into its address.
  expect(await connect(services, 'instance').call('test:echo', ['copy'])).toBe('copy');
  finish('original');
  expect(await underWay).toBe('original');
  await both.end();
});

test('failing attempts to connect fail no call, until the back end has clearly gone', async () => {
  // It never opens, so the call stays held. `connect` replaces `onclose`, which the test then
  // calls by hand.
  class Socket {
    static all: Socket[] = [];
    onclose = (_event: { code: number }) => {};
    constructor() {
      Socket.all.push(this);
    }
  }
  vi.useFakeTimers();
  vi.stubGlobal('WebSocket', Socket);
  vi.stubGlobal('location', { host: 'localhost' });
  const failed = vi.fn();
  connect(services, 'instance').call('a:b', []).catch(failed);
  const failAttempts = async (count: number) => {
    for (let attempt = 0; attempt < count; attempt++) {
      Socket.all.at(-1)?.onclose({ code: 1006 });
      // Runs the reconnect timer, so that the next round finds a new socket to fail.
      await vi.advanceTimersToNextTimerAsync();
    }
  };
  await failAttempts(500);
  expect(failed).not.toHaveBeenCalled();
  // 500 and 100 make the 600 attempts in a row after which held calls are rejected.
  await failAttempts(100);
  expect(failed).toHaveBeenCalledWith(new Error('与后台的连接已断开'));
});
