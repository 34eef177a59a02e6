// The back end's end of the channel: finds the asking window, runs the operation, and carries replies and pushes.

import type { WebSocket } from 'ws';
import { messageOf } from '#common/errors';
import { CONNECTION_LOST, createReceiver, Kind, type Message } from '#common/protocol/channel';
import type { PushEvents } from '#common/protocol/events';
import { type AskingWindow, isWindowOperation, type Operation, type PageServices } from '#common/protocol/operations';
import type { Visitor } from './access';
import { createOutlet, type Outlet } from './outlet';

type OperationTable = Record<string, Record<string, Operation>>;

/**
 * How long a browser tab may be without a connection before it counts as closed, and what it is to hear is no longer
 * kept. After a computer's sleep, one out of sight tries to come back only once a minute.
 */
const TAB_GONE_AFTER_MS = 5 * 60_000;

interface Page {
  /** Differs for every load of the page. */
  load: string;
  /** The calls that run for it */
  running: Set<number>;
  outlet: Outlet;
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
  let socket: WebSocket | undefined;
  let closed = false;
  let gone: NodeJS.Timeout | undefined;
  let asked = 0;
  const answers = new Map<number, { question: Message; resolve(value: unknown): void; reject(error: Error): void }>();

  function pageLeft() {
    for (const { reject } of answers.values()) reject(new Error('The page has gone'));
    answers.clear();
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

  /** The same load of the page may come back over another socket: a computer's sleep cuts the one it had. */
  function greet(load: string, over: WebSocket, waitingFor: number[]): Page {
    if (page && page.load !== load) pageLeft();
    if (page?.load !== load) page = { load, running: new Set(), outlet: createOutlet() };
    page.outlet.connect(over);
    // What neither runs nor was kept has never arrived, or its reply went with the socket.
    const lost = waitingFor.filter((call) => !page?.running.has(call));
    for (const call of lost) page.outlet.send([Kind.reply, call, false, CONNECTION_LOST]);
    // The page is asked again: the cut may have taken the question or the answer.
    for (const { question } of answers.values()) page.outlet.send(question);
    return page;
  }

  function receive(from: Page, message: Message) {
    const [kind, ...rest] = message;
    if (kind === Kind.call) {
      const [call, channel, args] = rest as [number, string, unknown[]];
      const reply = (succeeded: boolean, result: unknown) => {
        from.running.delete(call);
        from.outlet.send([Kind.reply, call, succeeded, result]);
      };
      from.running.add(call);
      serve(channel, args).then(
        (result) => reply(true, result),
        (error) => reply(false, messageOf(error)),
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
      page?.outlet.send([Kind.push, event, payload]);
    },
    ask<Name extends keyof PageServices>(service: Name, ...args: Parameters<PageServices[Name]>) {
      return new Promise<Awaited<ReturnType<PageServices[Name]>>>((resolve, reject) => {
        if (!page) return reject(new Error('The page has gone'));
        const question = [Kind.ask, ++asked, service, args];
        answers.set(asked, { question, resolve: resolve as (value: unknown) => void, reject });
        page.outlet.send(question);
      });
    },
    isClosed: () => closed,
    connect(connection, load) {
      clearTimeout(gone);
      // What the page's last socket still brings would count as lost. Another load may be a copy of the tab, and live on.
      if (page?.load === load) socket?.terminate();
      socket = connection;
      let from: Page | undefined;
      const accept = createReceiver((message) => {
        if (from) receive(from, message);
        else from = greet(load, connection, message[1] as number[]);
      });
      connection.on('message', (data) => {
        try {
          accept(data as Buffer);
        } catch (error) {
          console.error(`[bridge] unreadable message: ${messageOf(error)}`);
          connection.close();
        }
      });
      connection.on('error', () => connection.terminate());
      connection.on('close', () => {
        // The desktop layer tells when our own window closes; a tab can only fall silent.
        if (socket === connection && kind === 'tab') gone = setTimeout(window.close, TAB_GONE_AFTER_MS).unref();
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
