import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connect } from './connection';

class Socket {
  static all: Socket[] = [];
  bufferedAmount = 0;
  sent = 0;
  onopen = () => {};
  onclose = (_event: { code: number }) => {};
  constructor() {
    Socket.all.push(this);
  }
  send() {
    this.sent++;
  }
}

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('WebSocket', Socket);
  vi.stubGlobal('location', { host: 'localhost' });
  vi.stubGlobal('sessionStorage', { getItem: () => 'window', setItem() {} });
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('a broken connection fails the calls under way, and the next ones go out over a new connection or fail too', async () => {
  const { call } = connect({ prompt: () => null, writeClipboardImage: async () => {} }, 'instance');
  const [first] = Socket.all as [Socket];
  first.onopen();
  const underWay = call('a:b', []);
  first.onclose({ code: 1006 });
  await expect(underWay).rejects.toThrow('与后台的连接已断开');

  const later = call('a:b', []);
  later.catch(() => {});
  await vi.advanceTimersToNextTimerAsync();
  const second = Socket.all[1] as Socket;
  second.onopen();
  await vi.advanceTimersByTimeAsync(0);
  expect([first.sent, second.sent]).toEqual([1, 1]);

  second.onclose({ code: 1006 });
  const inVain = call('a:b', []);
  inVain.catch(() => {});
  await vi.advanceTimersToNextTimerAsync();
  Socket.all[2]?.onclose({ code: 1006 });
  await expect(inVain).rejects.toThrow('与后台的连接已断开');
});
