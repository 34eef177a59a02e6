import { expect, test, vi } from 'vitest';
import type { WebSocket } from 'ws';
import { createReceiver, Kind, type Message } from '#common/protocol/channel';
import { createOutlet } from './outlet';

const socketOf = (readyState: number, send: (bytes: Uint8Array) => void = () => {}) =>
  ({ OPEN: 1, readyState, send }) as unknown as WebSocket;

test('what is kept for a page without a connection has a bound', () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const outlet = createOutlet(1000);
  outlet.connect(socketOf(3));
  for (const name of ['first', 'too much', 'last']) {
    const payload = name === 'last' ? '' : 'a'.repeat(600);
    outlet.send([Kind.push, name, payload]);
  }
  const arrived: unknown[] = [];
  outlet.connect(
    socketOf(
      1,
      createReceiver(([, name]: Message) => arrived.push(name)),
    ),
  );
  expect(arrived).toEqual(['first', 'last']);
});
