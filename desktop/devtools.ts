// A client of the browser's DevTools protocol over its pipe: JSON messages, each ended by a NUL byte.
import type { Readable, Writable } from 'node:stream';

type Params = Record<string, unknown>;
// biome-ignore lint/suspicious/noExplicitAny: the protocol's answers are known by their documentation alone
type Answer = any;
type Handler = (params: Answer) => void;

export interface Session {
  send(method: string, params?: Params): Promise<Answer>;
  on(event: string, handler: Handler): void;
}

export interface DevTools extends Session {
  /** The part of the conversation that concerns one page. */
  session(id: string): Session;
}

export function connectDevTools(toBrowser: Writable, fromBrowser: Readable): DevTools {
  // Calls sent and not yet answered, by message id. An entry leaves when its answer arrives, or
  // with all the others when the pipe closes, so each promise is settled once.
  const waiting = new Map<number, { method: string; resolve(value: Answer): void; reject(error: Error): void }>();
  const handlers = new Map<string, Set<Handler>>();
  let last = 0;
  // Pieces of a message whose closing NUL has not arrived yet.
  let unfinished: Buffer[] = [];
  let isGone = false;

  function receive(text: string) {
    const message = JSON.parse(text);
    // Ids start at 1, so a truthy id marks an answer to a call; a message without one is an event.
    if (message.id) {
      const call = waiting.get(message.id);
      waiting.delete(message.id);
      if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
      else call?.resolve(message.result);
      return;
    }
    for (const handler of handlers.get(`${message.sessionId ?? ''} ${message.method}`) ?? []) handler(message.params);
  }

  fromBrowser.on('data', (data: Buffer) => {
    let start = 0;
    for (let end = data.indexOf(0); end >= 0; end = data.indexOf(0, start)) {
      // Bytes are joined before they are decoded, since a chunk may end inside a character. After
      // `{"id":1` and then `}` + NUL + `{"me`, one message is received and `{"me` is kept for the
      // next chunk.
      const text = Buffer.concat([...unfinished, data.subarray(start, end)]).toString();
      unfinished = [];
      start = end + 1;
      receive(text);
    }
    if (start < data.length) unfinished.push(data.subarray(start));
  });
  fromBrowser.on('close', () => {
    // Set before the rejections, so that a later send fails at once instead of waiting for an
    // answer that cannot come.
    isGone = true;
    for (const { reject } of waiting.values()) reject(new Error('The browser has gone'));
    waiting.clear();
  });
  fromBrowser.on('error', () => {});
  toBrowser.on('error', () => {});

  const session = (sessionId?: string): Session => ({
    send(method, params = {}) {
      return new Promise((resolve, reject) => {
        if (isGone) return reject(new Error('The browser has gone'));
        waiting.set(++last, { method, resolve, reject });
        // JSON leaves out an undefined sessionId, so a call for the browser itself carries none.
        toBrowser.write(`${JSON.stringify({ id: last, method, params, sessionId })}\0`);
      });
    },
    on(event, handler) {
      // Events of the browser itself get a key that begins with a space, the same one `receive`
      // builds when a message has no sessionId.
      const key = `${sessionId ?? ''} ${event}`;
      handlers.set(key, (handlers.get(key) ?? new Set()).add(handler));
    },
  });
  return { ...session(), session };
}
