// The loopback server: pages, their first script, stored files, and the upgrade to the bridge's channel.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import type { AskingWindow } from '#common/protocol/operations';
import { type Access, createAccess, type Visitor, WINDOW_HOST } from './access';
import type { Connections } from './connections';
import { setPageHeaders } from './pages';
import { keepWaiting } from './waiting';
import type { WindowOptions } from './windows';

/**
 * Where our window begins: its browser has no cookie yet, so it waits here, and is sent on to the page once it has one.
 * Nobody learns or gains anything here.
 */
export const WAITING_PATH = '/open';

export type Route = (request: IncomingMessage, response: ServerResponse, url: URL, visitor: Visitor) => unknown;

export interface ServerOptions extends WindowOptions {
  /** Answers by path; "/" takes everything that has no route of its own. */
  routes: Record<string, Route>;
  windowOpened(window: AskingWindow): void;
  /** The port of the last run, taken again while it is free: a browser tab keeps its origin with it. */
  preferredPort?: number;
  tabHostName: string;
  /** Carried over a relaunch, so that an open tab stays signed in here. */
  tabSecret?: string;
  instance: string;
  /** Titles the window while it waits. */
  appName: string;
  /** Sockets that belong to somebody else, such as hot reload in development. */
  isForeignSocket?(request: IncomingMessage): boolean;
}

export interface Server {
  port: number;
  access: Access;
  /** The origin of our own window's pages. */
  origin: string;
  /** Loads what the channel needs. Called once the browser is starting, since that takes longer. */
  loadConnections(): Promise<void>;
  /** Tells that our own window has gone; of a tab the server finds out by itself. */
  windowHasClosed(): void;
  http: ReturnType<typeof createServer>;
  /** From now on the window may come to `WAITING_PATH`, where it waits until it is let in. */
  expectWindow(): void;
  letIn(): void;
  close(): void;
}

function listen(server: ReturnType<typeof createServer>, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}

export async function startServer(options: ServerOptions): Promise<Server> {
  let connections: Promise<Connections> | undefined;
  let access: Access;

  let expected: { whenLetIn: Promise<void>; letIn(): void } | undefined;

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', `http://${WINDOW_HOST}`);
    if (url.pathname === '/enter' && request.headers.host === access.tabHost) {
      const cookie = access.redeem(url.searchParams.get('code') ?? '');
      if (cookie) return response.writeHead(303, { 'Set-Cookie': cookie, Location: '/' }).end();
    }
    if (url.pathname === WAITING_PATH && request.headers.host === WINDOW_HOST && expected) {
      return keepWaiting(response, options.appName, expected.whenLetIn);
    }
    const visitor = access.visitorOf(request.headers);
    if (!visitor) return response.writeHead(403).end();
    setPageHeaders(response);
    const route = Object.hasOwn(options.routes, url.pathname) ? options.routes[url.pathname] : options.routes['/'];
    await route?.(request, response, url, visitor);
  }

  const http = createServer((request, response) => {
    answer(request, response).catch((error) => {
      console.error(`[server] ${request.method} ${request.url?.split('?')[0]}:`, error);
      if (response.headersSent) response.destroy();
      else response.writeHead(500).end();
    });
  });

  http.on('upgrade', (request: IncomingMessage, socket: Socket, head: Buffer) => {
    socket.on('error', () => socket.destroy());
    const visitor = access.visitorOf(request.headers, true);
    if (!visitor) return socket.end('HTTP/1.1 403 Forbidden\r\nContent-Length: 0\r\nConnection: close\r\n\r\n');
    if (options.isForeignSocket?.(request)) return;
    if (visitor === 'window') expected = undefined; // it has arrived
    loadConnections().then((loaded) => loaded.accept(request, socket, head, visitor));
  });

  function loadConnections() {
    connections ??= import('./connections').then(({ createConnections }) => createConnections(options));
    return connections;
  }

  const port = await listen(http, options.preferredPort ?? 0).catch(() => listen(http, 0));
  access = createAccess(options.tabHostName, port, options.tabSecret);

  return {
    port,
    access,
    origin: `http://${WINDOW_HOST}`,
    loadConnections: async () => {
      await loadConnections();
    },
    http,
    expectWindow() {
      let letIn = () => {};
      const whenLetIn = new Promise<void>((resolve) => {
        letIn = resolve;
      });
      expected = { whenLetIn, letIn };
    },
    letIn() {
      expected?.letIn();
    },
    windowHasClosed: () => void connections?.then((loaded) => loaded.closeWindows('window')),
    close() {
      http.close();
      http.closeAllConnections();
    },
  };
}
