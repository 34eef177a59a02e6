/*
 * Joins a sender straight to a receiver, with no socket between them, and compares what comes out
 * with what went in. Each piece is decoded within the call that sends it, while `drained` waits
 * for `setImmediate`, which lets other messages in between pieces.
 */
import { expect, test } from 'vitest';
import { createReceiver, createSender, MESSAGE_LIMIT, type Message } from './channel';

function connect() {
  const received: Message[] = [];
  const receive = createReceiver((message) => received.push(message));
  const send = createSender({
    send: (bytes) => receive(bytes),
    drained: () => new Promise((done) => setImmediate(done)),
  });
  return { send, received };
}

test('what is left out, null, NaN, nested lists and bytes arrive as they were sent', () => {
  const { send, received } = connect();
  const message = [1, undefined, null, Number.NaN, [[[], ['x']]], { a: undefined, b: null }, 2 ** 40, '茶壶 😀'];
  send(message);
  send([new Uint8Array([0, 255]), undefined]);
  expect(received[0]).toEqual(message);
  // `toEqual` treats an undefined property like an absent one, so the key is checked by itself.
  expect(Object.hasOwn(received[0]?.[5] as object, 'a')).toBe(true);
  expect(Array.from((received[1] as Message)[0] as Uint8Array)).toEqual([0, 255]);
  expect(received[1]).toHaveLength(2);
});

test('a large message arrives whole, and small ones pass it', async () => {
  const { send, received } = connect();
  const text = '😀中a'.repeat(700_000);
  const bytes = new Uint8Array(3_000_000).fill(7);
  const source = ['large', { list: [text, 'small'], bytes }];
  const sent = send(source);
  // The large message has sent only its first piece by now and is handed on after its last, so
  // this one arrives first.
  send(['small']);
  await sent;
  expect(received.map(([name]) => name)).toEqual(['small', 'large']);
  const [, record] = received[1] as [string, { list: string[]; bytes: Uint8Array }];
  expect(record.list[0] === text && record.list[1] === 'small').toBe(true);
  expect(record.bytes.length === bytes.length && record.bytes.every((byte) => byte === 7)).toBe(true);
  // The sender takes large values out of a copy; the caller's own object must keep its bytes.
  expect((source[1] as { bytes: Uint8Array }).bytes).toBe(bytes);
});

test('a message above the limit fails alone', async () => {
  const { send, received } = connect();
  // The length is summed before the first piece leaves, so nothing of this message reaches the
  // receiver.
  await expect(send(['text', 'a'.repeat(MESSAGE_LIMIT + 1)])).rejects.toThrow('数据过大');
  send(['next']);
  expect(received).toEqual([['next']]);
});
