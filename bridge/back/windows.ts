// The back end's end of the channel: finds the asking window, runs the operation, and carries replies and pushes.

import type { WebSocket } from 'ws';
import { messageOf } from '#common/errors';
import { createReceiver, createSender, Kind, type Message } from '#common/protocol/channel';
import type { PushEvents } from '#common/protocol/events';
import { type AskingWindow, isWindowOperation, type Operation, type PageServices } from '#common/protocol/operations';
import type { Visitor } from './access';

type OperationTable = Record<string, Record<string, Operation>>;

/** How long a browser tab may be without a connection before it counts as closed. */
const TAB_GONE_AFTER_MS = 10_000;

interface Page {
  /** Differs for every load of the page. */
  load: string;
  send(message: Message): void;
}

export interface ConnectedWindow extends AskingWindow {
  connect(socket: WebSocket, load: string): void;
  close(): void;
}

export interface WindowOptions {
  operations(): OperationTable;
  /** Everything that pages ask passes here; while files are moved, it waits. */
  enter<Result>(channel: string, run: () => Result): Result | Promise<Result>;
}

export function createWindow(
  id: string,
  kind: Visitor,
  options: WindowOptions,
  whenClosed: () => void,
): ConnectedWindow {
  let page: Page | undefined;
  let closed = false;
  let gone: NodeJS.Timeout | undefined;
  let asked = 0;
  const answers = new Map<number, { resolve(value: unknown): void; reject(error: Error): void }>();
  const leaving = new Set<() => void>();

  function pageLeft() {
    for (const { reject } of answers.values()) reject(new Error('The page has gone'));
    answers.clear();
    const runs = [...leaving];
    leaving.clear();
    for (const run of runs) run();
  }

  async function serve(channel: string, args: unknown[]): Promise<unknown> {
    const [namespace = '', name = ''] = channel.split(':');
    const table = options.operations();
    const group = Object.hasOwn(table, namespace) ? table[namespace] : undefined;
    const operation = group && Object.hasOwn(group, name) ? (group[name] as (...all: unknown[]) => unknown) : undefined;
    if (!operation) throw new Error(`No handler serves "${channel}"`);
    return options.enter(channel, () =>
      isWindowOperation(operation) ? operation(window, ...args) : operation(...args),
    );
  }

  function receive(from: Page, message: Message) {
    const [kind, ...rest] = message;
    if (kind === Kind.call) {
      const [call, channel, args] = rest as [number, string, unknown[]];
      serve(channel, args).then(
        (result) => from.send([Kind.reply, call, true, result]),
        (error) => from.send([Kind.reply, call, false, messageOf(error)]),
      );
    } else if (kind === Kind.oneWay) {
      const [channel, args] = rest as [string, unknown[]];
      serve(channel, args).catch((error) => console.error(`[bridge] ${channel}: ${messageOf(error)}`));
    } else if (kind === Kind.answer) {
      const [call, succeeded, result] = rest as [number, boolean, unknown];
      const waiting = answers.get(call);
      answers.delete(call);
      if (succeeded) waiting?.resolve(result);
      else waiting?.reject(new Error(String(result)));
    }
  }

  const window: ConnectedWindow = {
    id,
    kind,
    push<Name extends keyof PushEvents>(event: Name, payload: PushEvents[Name]) {
      page?.send([Kind.push, event, payload]);
    },
    ask<Name extends keyof PageServices>(service: Name, ...args: Parameters<PageServices[Name]>) {
      return new Promise<Awaited<ReturnType<PageServices[Name]>>>((resolve, reject) => {
        if (!page) return reject(new Error('The page has gone'));
        answers.set(++asked, { resolve: resolve as (value: unknown) => void, reject });
        page.send([Kind.ask, asked, service, args]);
      });
    },
    isClosed: () => closed,
    whenPageLeaves(run) {
      leaving.add(run);
      return () => leaving.delete(run);
    },
    connect(socket, load) {
      clearTimeout(gone);
      if (page && page.load !== load) pageLeft();
      const connected: Page = { load, send: sendOver(socket) };
      page = connected;
      const accept = createReceiver((message) => receive(connected, message));
      socket.on('message', (data) => {
        try {
          accept(data as Buffer);
        } catch (error) {
          console.error(`[bridge] unreadable message: ${messageOf(error)}`);
          socket.close();
        }
      });
      socket.on('error', () => socket.terminate());
      socket.on('close', () => {
        if (page !== connected) return;
        page = { load, send() {} }; // between two loads there is nobody to hear
        // The desktop layer tells when our own window closes; a tab can only fall silent.
        if (kind === 'tab') gone = setTimeout(window.close, TAB_GONE_AFTER_MS).unref();
      });
    },
    close() {
      if (closed) return;
      closed = true;
      clearTimeout(gone);
      page = undefined;
      pageLeft();
      whenClosed();
    },
  };
  return window;
}

/**
 * Pushes keep their order, and no reply overtakes a push that was sent before it. A large reply goes its own way,
 * so that what comes later need not wait for it.
 */
function sendOver(socket: WebSocket): (message: Message) => void {
  let room: Promise<void> = Promise.resolve();
  const send = createSender({
    send(bytes) {
      if (socket.readyState !== socket.OPEN) return;
      room = new Promise((done) => socket.send(bytes, () => done()));
    },
    drained: () => room,
  });
  let pushes: Promise<void> | undefined;

  function sendNow(message: Message): Promise<void> | undefined {
    const [kind, call] = message;
    const failed = (error: unknown) => {
      if (kind === Kind.reply) send([Kind.reply, call, false, messageOf(error)]);
      else console.error(`[bridge] a push was dropped: ${messageOf(error)}`);
    };
    try {
      return send(message)?.catch(failed);
    } catch (error) {
      failed(error);
    }
  }

  return (message) => {
    const isPush = message[0] === Kind.push;
    if (!pushes) {
      const sending = sendNow(message);
      if (isPush && sending) waitFor(sending);
    } else if (isPush) waitFor(pushes.then(() => sendNow(message)));
    else pushes.then(() => void sendNow(message));
  };

  function waitFor(sending: Promise<void>) {
    pushes = sending;
    sending.then(() => {
      if (pushes === sending) pushes = undefined;
    });
  }
}
