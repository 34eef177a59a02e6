// The cloud service for development and tests: everything in memory, on loopback only.
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { accountRoutes } from './areas/account.js';
import { balanceRoutes } from './areas/balance.js';
import { channelRoutes } from './areas/channel.js';
import { chatRoutes } from './areas/chat.js';
import { embeddingRoutes } from './areas/embeddings.js';
import { imageRoutes } from './areas/images.js';
import { inspirationRoutes } from './areas/inspirations.js';
import { marketRoutes } from './areas/markets.js';
import { mattingRoutes } from './areas/matting.js';
import { modelRoutes } from './areas/models.js';
import { orderRoutes } from './areas/orders.js';
import { planRoutes } from './areas/plans.js';
import { signInRoutes } from './areas/signIn.js';
import { siteRoutes } from './areas/site.js';
import { templateRoutes } from './areas/templates.js';
import { updateRoutes } from './areas/updates.js';
import { videoRoutes } from './areas/videos.js';
import { controlRoutes } from './control.js';
import { fileRoutes } from './files/files.js';
import { Router } from './http/paths.js';
import { RequestLog } from './http/requestLog.js';
import { Rules } from './http/rules.js';
import { answerRequest } from './http/server.js';
import { type Cloud, type Seed, seedState } from './state.js';
import { taskRoutes } from './tasks.js';

export interface CloudOptions {
  /** 0 takes a free port, and so does one that is taken. */
  port?: number;
  /** Serves on what another process listens with, instead of a port. */
  handle?: object;
  seed?: Seed;
  /** Gets one line for each answered request: method, path and status. */
  log?: (line: string) => void;
}

export interface RunningCloud {
  url: string;
  stop(): Promise<void>;
}

const AREAS = [
  signInRoutes,
  siteRoutes,
  accountRoutes,
  modelRoutes,
  planRoutes,
  chatRoutes,
  embeddingRoutes,
  imageRoutes,
  videoRoutes,
  mattingRoutes,
  templateRoutes,
  inspirationRoutes,
  orderRoutes,
  balanceRoutes,
  channelRoutes,
  updateRoutes,
  marketRoutes,
  fileRoutes,
  taskRoutes,
  controlRoutes,
];

function listen(server: Server, target: number | object): Promise<void> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.once('listening', () => {
      server.off('error', reject);
      resolve();
    });
    if (typeof target === 'number') server.listen(target, '127.0.0.1');
    else server.listen(target);
  });
}

export async function startCloud({ port = 0, handle, seed = 'demo', log }: CloudOptions = {}): Promise<RunningCloud> {
  const router = new Router(AREAS);
  const cloud: Cloud = { seed, state: seedState(seed), rules: new Rules(), log: new RequestLog(), router };
  const server = createServer(async (request, response) => {
    try {
      const line = await answerRequest(cloud, request, response);
      if (line) log?.(line);
    } catch (error) {
      console.error(error); // a fault while an answer was on its way: the caller sees it break
      response.destroy();
    }
  });
  server.keepAliveTimeout = 75_000; // the 5 s of Node.js break reused connections at random

  await listen(server, handle ?? port).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'EADDRINUSE') throw error;
    return listen(server, 0);
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    stop: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}
