// The far end of a test: a server of its own whose answers the test writes.
import { once } from 'node:events';
import { createServer, type IncomingMessage, type RequestListener, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';

export interface TestServer {
  url: string;
  stop(): void;
}

export async function startServer(handler: RequestListener): Promise<TestServer> {
  // Port 0 lets the system choose a free port, so servers running side by side don't collide. The
  // number is known only after 'listening', so the address is read after that wait.
  const server = createServer(handler).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop() {
      // `close` alone waits for open connections, and an answer still held back would keep the
      // server up.
      server.closeAllConnections();
      server.close();
    },
  };
}

export function sendJson(response: ServerResponse, status: number, body: unknown): void {
  response.writeHead(status, { 'Content-Type': 'application/json' }).end(JSON.stringify(body));
}

export async function readJson<T>(request: IncomingMessage): Promise<T> {
  return JSON.parse(await text(request)) as T;
}
