// The loopback server: pages, their first script, stored files, and the upgrade to the bridge's channel.
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo, Socket } from 'node:net';
import { WebSocketServer } from 'ws';
import { OTHER_INSTANCE } from '../../common/boot.js';
import { MESSAGE_LIMIT } from '../../common/channel.js';
import type { AskingWindow } from '../../common/operations.js';
import { type Access, createAccess, type Visitor, WINDOW_HOST } from './access.js';
import { setPageHeaders } from './pages.js';
import { type ConnectedWindow, createWindow, type WindowOptions } from './windows.js';

export type Route = (request: IncomingMessage, response: ServerResponse, url: URL, visitor: Visitor) => unknown;

export interface ServerOptions extends WindowOptions {
  /** Answers by path; "/" takes everything that has no route of its own. */
  routes: Record<string, Route>;
  windowOpened(window: AskingWindow): void;
  windowClosed(window: AskingWindow): void;
  /** The port of the last run, taken again while it is free: a browser tab keeps its origin with it. */
  preferredPort?: number;
  /** Carried over a relaunch, so that an open tab stays signed in here. */
  tabSecret?: string;
  instance: string;
  /** Sockets that belong to somebody else, such as hot reload in development. */
  isForeignSocket?(request: IncomingMessage): boolean;
}

export interface Server {
  port: number;
  access: Access;
  /** The origin of our own window's pages. */
  origin: string;
  windows(): ConnectedWindow[];
  http: ReturnType<typeof createServer>;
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
  const windows = new Map<string, ConnectedWindow>();
  const sockets = new WebSocketServer({ noServer: true, maxPayload: MESSAGE_LIMIT + 1024, perMessageDeflate: false });
  let access: Access;

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const url = new URL(request.url ?? '/', `http://${WINDOW_HOST}`);
    if (url.pathname === '/enter' && request.headers.host === `localhost:${port}`) {
      const cookie = access.redeem(url.searchParams.get('code') ?? '');
      if (cookie) return response.writeHead(303, { 'Set-Cookie': cookie, Location: '/' }).end();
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
    const query = new URL(request.url ?? '/', `http://${WINDOW_HOST}`).searchParams;
    const id = `${visitor}:${query.get('window') ?? ''}`;
    sockets.handleUpgrade(request, socket, head, (connection) => {
      // The page was loaded from a process that has gone; it starts anew with this one.
      if (query.get('instance') !== options.instance) return connection.close(OTHER_INSTANCE);
      let window = windows.get(id);
      if (!window) {
        const opened = createWindow(id, visitor, options, () => {
          windows.delete(id);
          options.windowClosed(opened);
        });
        window = opened;
        windows.set(id, opened);
        options.windowOpened(opened);
      }
      window.connect(connection, query.get('load') ?? '');
    });
  });

  const port = await listen(http, options.preferredPort ?? 0).catch(() => listen(http, 0));
  access = createAccess(port, options.tabSecret);

  return {
    port,
    access,
    origin: `http://${WINDOW_HOST}`,
    windows: () => [...windows.values()],
    http,
    close() {
      for (const connection of sockets.clients) connection.terminate();
      http.close();
      http.closeAllConnections();
    },
  };
}
