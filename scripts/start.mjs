// Sets up, builds and runs the application, with the stand-in cloud beside it in development.
import { fork, spawn } from 'node:child_process';
import { createServer } from 'node:net';
import { join } from 'node:path';
import { root, setUp } from './setup.mjs';

const PROGRAM = join(root, 'build/main/start.js');
const CLOUD_PORT = 8790;

const args = process.argv.slice(2);
const onlyQuits = args.includes('--quit');

function listen(port) {
  return new Promise((resolve, reject) => {
    const server = createServer().once('error', reject);
    server.listen({ port, host: '127.0.0.1' }, () => resolve(server));
  });
}

/** The address is known before the cloud has loaded: it takes over a port on which callers may already wait. */
async function startCloud() {
  if (process.env.TRELLISK_CLOUD || onlyQuits) return;
  const server = await listen(CLOUD_PORT).catch(() => listen(0));
  const address = `http://127.0.0.1:${server.address().port}`;
  const cloud = fork(join(root, 'build/cloud/cli.js'), [], { stdio: ['ignore', 'inherit', 'inherit', 'ipc'] });
  // The handle beneath the server: a whole server would take callers in over there before anybody answers them.
  cloud.send({ listen: true }, server._handle, () => server.close());
  console.log(`Cloud for development: ${address}\nSign in as demo_user with the password demo1234`);
  return { address, stop: () => cloud.connected && cloud.disconnect() };
}

setUp();
const { build } = await import('./build.mjs');
await build();
const cloud = await startCloud();

// Every process that the application starts in its own place holds the lifeline open. When it ends, all has ended.
const application = spawn(process.execPath, [PROGRAM, ...args], {
  stdio: ['inherit', 'inherit', 'inherit', 'pipe'],
  env: {
    ...process.env,
    TRELLISK_LIFELINE: '3',
    ...(cloud && { TRELLISK_CLOUD: cloud.address }),
  },
});
for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {}); // a terminal sends them to the application too
// This one comes to us alone, and after a relaunch the application is no longer our child.
process.on('SIGTERM', () => application.kill() || spawn(process.execPath, [PROGRAM, '--quit'], { stdio: 'ignore' }));
application.on('exit', (code) => {
  process.exitCode = code ?? 1;
});
application.stdio[3].resume().on('close', () => cloud?.stop());
