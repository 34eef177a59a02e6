// The program behind `npm run cloud`, which `npm start` also runs beside the application.
import { parseArgs } from 'node:util';
import { startCloud } from './index';

const STANDARD_PORT = 8790;

/** Beside the application: serves on the server that it hands over, and ends with it. */
function runForApplication(): void {
  // They reach the whole terminal's programs, but the application may still be saving.
  for (const signal of ['SIGINT', 'SIGHUP']) process.on(signal, () => {});
  process.on('disconnect', () => process.exit());
  process.on('message', (message: { listen?: boolean }, handle?: object) => {
    if (message.listen && handle) void startCloud({ handle });
  });
}

async function runAlone(): Promise<void> {
  const { values } = parseArgs({ options: { port: { type: 'string' } } });
  const port = Number(values.port ?? STANDARD_PORT);
  if (!Number.isInteger(port) || port < 0 || port > 65_535) throw new Error(`No port: ${values.port}`);
  const { url } = await startCloud({ port, log: console.log });
  console.log(url);
  console.log('demo_user / demo1234    all rights, balances, plans, orders and a reseller channel');
  console.log('basic_user / basic1234  standard rights, a small balance and nothing else');
}

// Whoever reads its output may go away earlier.
for (const output of [process.stdout, process.stderr]) output.on('error', () => {});

if (process.send) runForApplication();
else await runAlone();
