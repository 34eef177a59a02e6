// The page's end of the channel.

import { messageOf } from '#common/errors';
import { OTHER_INSTANCE } from '#common/protocol/boot';
import { CONNECTION_LOST, createReceiver, createSender, Kind, type Message } from '#common/protocol/channel';
import type { PageServices } from '#common/protocol/operations';

type Listener = (payload: unknown) => void;

/** How much may wait in the socket before the next piece of a large message is added. */
const WAITING_LIMIT = 4 * 1024 * 1024;
const RECONNECT_PAUSE_MS = 500;
/**
 * After so many in a row, the back end has gone. Attempts are counted, not time, since an attempt may fail while the
 * computer falls asleep.
 */
const ATTEMPTS = 600;

export interface Connection {
  call(channel: string, args: unknown[]): Promise<unknown>;
  sendOneWay(channel: string, args: unknown[]): void;
  /** Adds a listener and answers a function that removes exactly this one. */
  listen(event: string, listener: Listener): () => void;
  removeListeners(event: string): void;
}

/** One name for the life of the window or tab, whatever its page loads. */
function windowId(): string {
  const key = 'trellisk:window';
  const known = sessionStorage.getItem(key) ?? crypto.randomUUID();
  sessionStorage.setItem(key, known);
  return known;
}

export function connect(services: PageServices, instance: string): Connection {
  /** The calls that have gone out, by id */
  const waiting = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  /** What goes out with the next connection */
  let held: { resolve(): void; reject(error: Error): void }[] = [];
  /** What the back end was answered, by its id: after a cut it asks again, and the user is not to be asked twice. */
  const answers = new Map<number, Promise<[boolean, unknown]>>();
  const listeners = new Map<string, Set<{ run: Listener }>>();
  const address = `ws://${location.host}/bridge?window=${windowId()}&load=${crypto.randomUUID()}&instance=${instance}`;
  let calls = 0;
  let isOpen = false;
  let failures = 0;
  let send: (message: Message) => Promise<void> | undefined;
  open();

  function open() {
    const socket = new WebSocket(address);
    socket.binaryType = 'arraybuffer';
    const receiveBytes = createReceiver(receive);
    socket.onmessage = ({ data }) => receiveBytes(new Uint8Array(data as ArrayBuffer));
    send = createSender({
      send: (bytes) => socket.send(bytes as Uint8Array<ArrayBuffer>),
      async drained() {
        do await new Promise((done) => setTimeout(done));
        while (socket.bufferedAmount > WAITING_LIMIT && socket.readyState === socket.OPEN);
      },
    });
    socket.onopen = () => {
      isOpen = true;
      failures = 0;
      send([Kind.hello, [...waiting.keys()]]);
      for (const { resolve } of held.splice(0)) resolve();
    };
    socket.onclose = ({ code }) => {
      if (code === OTHER_INSTANCE) return location.reload();
      isOpen = false;
      failures++;
      if (failures >= ATTEMPTS) giveUp();
      setTimeout(open, RECONNECT_PAUSE_MS);
    };
  }

  function giveUp() {
    for (const { reject } of [...waiting.values(), ...held]) reject(new Error(CONNECTION_LOST));
    waiting.clear();
    held = [];
  }

  const connected = () => new Promise<void>((resolve, reject) => held.push({ resolve, reject }));

  async function runService(service: keyof PageServices, args: unknown[]): Promise<[boolean, unknown]> {
    try {
      const run = services[service] as (...all: unknown[]) => unknown;
      return [true, await run(...args)];
    } catch (error) {
      return [false, messageOf(error)];
    }
  }

  async function answer(call: number, service: keyof PageServices, args: unknown[]) {
    const answered = answers.get(call) ?? runService(service, args);
    answers.set(call, answered);
    const result = await answered;
    if (isOpen) await send([Kind.answer, call, ...result]);
  }

  function receive([kind, ...rest]: Message) {
    if (kind === Kind.reply) {
      const [call, succeeded, result] = rest as [number, boolean, unknown];
      const asked = waiting.get(call);
      waiting.delete(call);
      if (succeeded) asked?.resolve(result);
      else asked?.reject(new Error(String(result)));
    } else if (kind === Kind.push) {
      const [event, payload] = rest as [string, unknown];
      for (const { run } of [...(listeners.get(event) ?? [])]) {
        try {
          run(payload);
        } catch (error) {
          reportError(error); // one listener's fault must not silence the others
        }
      }
    } else if (kind === Kind.ask) {
      const [call, service, args] = rest as [number, keyof PageServices, unknown[]];
      void answer(call, service, args);
    }
  }

  return {
    call(channel, args) {
      return new Promise((resolve, reject) => {
        const call = ++calls;
        const failed = (error: Error) => {
          waiting.delete(call);
          reject(error);
        };
        const start = () => {
          waiting.set(call, { resolve, reject });
          try {
            send([Kind.call, call, channel, args])?.catch(failed);
          } catch (error) {
            failed(error as Error);
          }
        };
        if (isOpen) start();
        else connected().then(start, reject);
      });
    },
    sendOneWay(channel, args) {
      const start = () => void send([Kind.oneWay, channel, args]);
      if (isOpen) start();
      else connected().then(start, () => {});
    },
    listen(event, run) {
      const entry = { run };
      const all = listeners.get(event) ?? new Set();
      listeners.set(event, all.add(entry));
      return () => all.delete(entry);
    },
    removeListeners: (event) => listeners.get(event)?.clear(),
  };
}
