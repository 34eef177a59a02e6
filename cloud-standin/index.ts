// The cloud service for development and tests: everything in memory, on loopback only.
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { accountRoutes } from './areas/account';
import { balanceRoutes } from './areas/balance';
import { channelRoutes } from './areas/channel';
import { chatRoutes } from './areas/chat';
import { embeddingRoutes } from './areas/embeddings';
import { imageRoutes } from './areas/images';
import { inspirationRoutes } from './areas/inspirations';
import { marketRoutes } from './areas/markets';
import { mattingRoutes } from './areas/matting';
import { modelRoutes } from './areas/models';
import { orderRoutes } from './areas/orders';
import { planRoutes } from './areas/plans';
import { signInRoutes } from './areas/signIn';
import { siteRoutes } from './areas/site';
import { templateRoutes } from './areas/templates';
import { updateRoutes } from './areas/updates';
import { videoRoutes } from './areas/videos';
import { controlRoutes } from './control';
import { fileRoutes } from './files/files';
import { Router } from './http/paths';
import { RequestLog } from './http/requestLog';
import { Rules } from './http/rules';
import { answerRequest } from './http/server';
import { type Cloud, type Seed, seedState } from './state';
import { taskRoutes } from './tasks';

export interface CloudOptions {
  /** 0 takes a free port, and so does one that is taken. */
  port?: number;
  /** Serves on what another process listens with, instead of a port. */
  handle?: object;
  seed?: Seed;
  /** Gets one line for each answered request: method, path and status. */
  log?: (line: string) => void;
}

interface RunningCloud {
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
