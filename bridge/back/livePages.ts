// Pages that change as their sources do: Vite behind our own server, under the same origin, cookie and policy.
import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import { join } from 'node:path';

export async function createLivePages(root: string, http: Server) {
  const { createServer } = await import('vite');
  const vite = await createServer({
    root: join(root, 'renderer'),
    configFile: join(root, 'vite.config.ts'),
    clearScreen: false, // the back end's own output stands there too
    server: { middlewareMode: true, hmr: { server: http } },
  });
  return async (request: IncomingMessage, response: ServerResponse) => {
    vite.middlewares(request, response, () => response.writeHead(404).end());
  };
}
