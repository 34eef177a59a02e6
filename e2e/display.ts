// A display of its own with a window manager, for what only a window on a screen shows.
import { spawn, spawnSync } from 'node:child_process';
import type { Readable } from 'node:stream';
import { waitFor } from './application';

export const missingPrograms = ['Xvfb', 'openbox'].filter((name) => spawnSync('which', [name]).status !== 0);

export interface Display {
  env: { DISPLAY: string; TRELLISK_HEADLESS: string };
  stop(): void;
}

function printed(output: Readable, pattern: RegExp, what: string): Promise<string> {
  let text = '';
  output.on('data', (data) => {
    text += data;
  });
  return waitFor(() => text.match(pattern)?.[0], what);
}

export async function startDisplay(): Promise<Display> {
  // It takes a free number, and tells it once it can be reached.
  const server = spawn('Xvfb', ['-displayfd', '3', '-screen', '0', '1600x1000x24'], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const DISPLAY = `:${await printed(server.stdio[3] as Readable, /\d+(?=\n)/, 'the display')}`;
  const manager = spawn('openbox', ['--startup', 'echo managing'], {
    env: { ...process.env, DISPLAY },
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  await printed(manager.stdout, /managing/, 'the window manager');
  return {
    env: { DISPLAY, TRELLISK_HEADLESS: '' },
    stop() {
      manager.kill();
      server.kill();
    },
  };
}
