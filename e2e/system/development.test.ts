/*
 * Runs the npm start script as a child process and reads the cloud's address and the demo account
 * from its output. The pages must name that same cloud before and after a relaunch, and once the
 * script ends neither the cloud nor a process of the application may remain.
 */
import { spawn } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { connectPage, endWindow, newUserData, noProcessLeft, root, waitFor } from '../application';

// A negative pid signals the whole process group, as a terminal does for Ctrl+C. The positive one
// reaches the script alone, which then has to end the rest itself.
test.each([
  { by: 'Ctrl+C', end: (pid: number) => process.kill(-pid, 'SIGINT') },
  { by: 'a kill of the command alone', end: (pid: number) => process.kill(pid, 'SIGTERM') },
])('npm start brings a cloud along, which stays over a relaunch; both end by $by', async ({ end }) => {
  const userData = newUserData();
  const env = { ...process.env, TRELLISK_USER_DATA: userData, TRELLISK_HEADLESS: '1', TRELLISK_DEVTOOLS: '1' };
  // An inherited address would otherwise reach the script.
  delete (env as NodeJS.ProcessEnv).TRELLISK_CLOUD;
  // A group of its own, like that of a terminal's command.
  const start = spawn(process.execPath, [join(root, 'scripts/start.mjs')], { env, detached: true });
  let output = '';
  start.stdout.on('data', (data) => {
    output += data;
  });
  const ended = new Promise((resolve) => start.once('close', resolve));
  const cloud = await waitFor(() => output.match(/http:\/\/127\.0\.0\.1:\d+/)?.[0], 'the cloud’s address');
  await waitFor(() => output.includes('demo_user'), 'the demo account');

  const page = await connectPage(userData);
  expect(await page.evaluate(() => runtimeConfig.apiDomain)).toBe(cloud);
  await endWindow(page, () => page.evaluate(() => api.app.relaunch()));
  const next = await connectPage(userData);
  expect(await next.evaluate(() => runtimeConfig.apiDomain)).toBe(cloud);
  expect((await fetch(cloud)).status).toBeGreaterThan(0);

  end(start.pid as number);
  expect(await ended).toBe(0);
  // fetch rejects when no connection comes about, while any HTTP status would resolve, so this
  // shows that nothing listens there any more.
  await expect(fetch(cloud)).rejects.toThrow();
  await noProcessLeft(userData);
});
