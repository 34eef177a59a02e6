/*
 * Measures how soon a cloud program answers after its start, and how fast the test cloud delivers
 * a very long stream. Both values are medians of nine runs and stand beside a bare Node server
 * doing the same job. `firstAnswer` starts a new process each time, while the stream measurement
 * keeps one cloud and one plain server in this process and reads both through `readStream`.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { createInterface } from 'node:readline';
import { startTestCloud } from '#cloud-standin/testing';
import { durationOf, median } from '../tools';

/**
 * Its first line of output has to be the address, since `firstAnswer` reads exactly that line.
 * Port 0 lets the system choose a free port.
 */
const BARE_SERVER = `
  import { createServer } from 'node:http';
  const server = createServer((request, response) => response.end('{}'));
  server.listen(0, '127.0.0.1', () => console.log('http://127.0.0.1:' + server.address().port));
`;
const ANSWER_LENGTH = 400_000;

async function medianTime(times: number, run: () => Promise<unknown>): Promise<number> {
  const durations: number[] = [];
  // The runs follow one another, so they never compete for the processor.
  for (let index = 0; index < times; index++) durations.push(await durationOf(run));
  return median(durations);
}

/** From the start of a program that prints its address first to its first answer. */
async function firstAnswer(args: string[]): Promise<void> {
  const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
  // `once` resolves with the list of the event's arguments, and the first is the line itself.
  const [address] = await once(createInterface(child.stdout), 'line');
  await (await fetch(`${address}/api/public/site-config`)).text();
  child.kill();
}

async function readStream(address: string, token = ''): Promise<string> {
  const response = await fetch(`${address}/api/gateway/chat/completions`, {
    method: 'POST',
    headers: { Authorization: `Bearer ${token}` },
    body: JSON.stringify({ model: 'deepseek-chat', stream: true, messages: [{ role: 'user', content: 'x' }] }),
  });
  return response.text();
}

export const measurements = [
  {
    name: 'first answer of the development cloud',
    async run() {
      await firstAnswer(['build/cloud/cli.js', '--port', '0']); // warms the disk cache
      return {
        value: await medianTime(9, () => firstAnswer(['build/cloud/cli.js', '--port', '0'])),
        reference: await medianTime(9, () => firstAnswer(['--input-type=module', '-e', BARE_SERVER])),
        unit: 'ms',
        aim: 'within 3 times a bare HTTP server',
      };
    },
  },
  {
    name: 'a long streamed answer without pauses',
    async run() {
      const cloud = await startTestCloud();
      const token = await cloud.signIn();
      await cloud.control('PATCH /timing', { chunk_ms: 0 });
      const content = '长'.repeat(ANSWER_LENGTH);
      const ask = async () => {
        // The reply is handed over anew before each request, so each run asks for the same text.
        await cloud.control('POST /replies', [{ content }]);
        return readStream(cloud.url, token);
      };
      // The split happens behind each blank line and keeps it with its event. The pieces joined
      // together are therefore the recorded stream, character for character, and the bare server
      // can write them one by one.
      const events = (await ask()).split(/(?<=\n\n)/);
      const bare = createServer((_request, response) => {
        for (const event of events) response.write(event);
        response.end();
      });
      await once(bare.listen(0, '127.0.0.1'), 'listening');
      const address = `http://127.0.0.1:${(bare.address() as AddressInfo).port}`;
      const value = await medianTime(9, ask);
      const reference = await medianTime(9, () => readStream(address));
      bare.close();
      await cloud.stop();
      return { value, reference, unit: 'ms', aim: 'near a server that writes the same events' };
    },
  },
];
