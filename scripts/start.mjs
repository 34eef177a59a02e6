// Sets up, builds and runs the application, with the stand-in cloud beside it in development.
import { fork, spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

const CLOUD_PORT = 8790;

const args = process.argv.slice(2);
const isLive = args.includes('--dev');
const onlyQuits = args.includes('--quit');

function listen(port) {
  return new Promise((resolve, reject) => {
    const server = createServer().once('error', reject);
    server.listen({ port, host: '127.0.0.1' }, () => resolve(server));
  });
}

/** The address is known before the cloud has loaded: it takes over a port on which callers may already wait. */
async function startCloud() {
  const program = join(root, 'build/cloud/cli.js');
  if (process.env.TRELLISK_CLOUD || onlyQuits || !existsSync(program)) return;
  const server = await listen(CLOUD_PORT).catch(() => listen(0));
  const address = `http://127.0.0.1:${server.address().port}`;
  const cloud = fork(program, [], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  // The handle beneath the server: a whole server would take callers in over there before anybody answers them.
  cloud.send({ listen: true }, server._handle, () => server.close());
  console.log(`Cloud for development: ${address}\nSign in as demo_user with the password demo1234`);
  return { address, stop: () => cloud.connected && cloud.disconnect() };
}

setUp();
const { build } = await import('./build.mjs');
await build(isLive ? ['main', 'pages', 'cloud', 'skills'] : undefined);
const cloud = await startCloud();

// Every process that the application starts in its own place holds the lifeline open. When it ends, all has ended.
const application = spawn(process.execPath, [join(root, 'build/main/start.js'), ...args], {
  stdio: ['inherit', 'inherit', 'inherit', 'pipe'],
  env: {
    ...process.env,
    TRELLISK_LIFELINE: '3',
    ...(cloud && { TRELLISK_CLOUD: cloud.address }),
  },
});
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, () => {}); // the application answers them
application.on('exit', (code) => {
  process.exitCode = code ?? 1;
});
application.stdio[3].resume().on('close', () => cloud?.stop());
