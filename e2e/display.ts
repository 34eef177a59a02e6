// A display of its own with a window manager, for what only a window on a screen shows.
import { spawn, spawnSync } from 'node:child_process';
import { setTimeout as pause } from 'node:timers/promises';
import { waitFor } from './application';

export const missingPrograms = ['Xvfb', 'openbox'].filter((name) => spawnSync('which', [name]).status !== 0);

export interface Display {
  env: { DISPLAY: string; TRELLISK_HEADLESS: string };
  stop(): void;
}

export async function startDisplay(): Promise<Display> {
  const number = 90 + (process.pid % 900);
  const DISPLAY = `:${number}`;
  const server = spawn('Xvfb', [DISPLAY, '-screen', '0', '1600x1000x24'], { stdio: 'ignore' });
  await waitFor(() => spawnSync('test', ['-S', `/tmp/.X11-unix/X${number}`]).status === 0, 'the display');
  const manager = spawn('openbox', { env: { ...process.env, DISPLAY }, stdio: 'ignore' });
  await pause(200);
  return {
    env: { DISPLAY, TRELLISK_HEADLESS: '' },
    stop() {
      manager.kill();
      server.kill();
    },
  };
}
