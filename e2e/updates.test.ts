/*
 * Builds a trial of the packaged application, starts it against a local cloud server and follows
 * one update from the first check to the installation. The page gathers the updater's events in
 * one array, and the test waits for that array to grow before it takes the next step.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startCloud } from '../cloud-standin/index.js';
import { root, startApplication, waitFor } from './application.js';

/** The packaged application without the copies of what it shares with the project. */
function buildTrial(): string {
  const folder = join(root, 'build/trial');
  // Removing an older trial deletes the links in it, not the shared folders they point to.
  rmSync(folder, { recursive: true, force: true });
  const build = `build(['main'], { packaged: true, trial: true, into: 'build/trial' })`;
  // The working directory matters: both the relative import and `build/trial` are resolved from
  // the project's root.
  execFileSync(process.execPath, ['-e', `import('./scripts/build.mjs').then(({ build }) => ${build})`], { cwd: root });
  cpSync(join(root, 'package.json'), join(folder, 'package.json'));
  for (const shared of ['resources', 'build/pages']) symlinkSync(join(root, shared), join(folder, shared));
  return join(folder, 'build/main/start.js');
}

test('a packaged application finds a newer release by itself, downloads it when asked and ends to install it', async () => {
  const cloud = await startCloud();
  const program = buildTrial();
  const application = startApplication({ program, env: { TRELLISK_CLOUD: cloud.url } });
  try {
    const page = await application.page();
    await page.evaluate(() => {
      const events: unknown[] = [];
      // A local variable would be out of reach once this call returns, so the array is hung on the
      // page's global object for later calls.
      Object.assign(globalThis, { events });
      api.updater.onAvailable((event) => events.push(event.version));
      api.updater.onDownloaded((event) => events.push(event));
      api.updater.onError((message) => events.push(message));
    });
    const events = () => page.evaluate(() => (globalThis as unknown as { events: unknown[] }).events);
    await waitFor(async () => (await events()).length === 1, 'the first check');
    await page.evaluate(() => api.updater.download());
    await waitFor(async () => (await events()).length === 2, 'the download');
    // Errors land in the same array, so a failed download shows here as a wrong second entry.
    expect(await events()).toEqual(['99.0.0', { manualInstall: false }]);
    expect(await page.evaluate(() => api.updater.install())).toEqual({ mode: 'auto' });
    expect(await application.ended).toBe(0);
  } finally {
    await application.stop();
    await cloud.stop();
  }
});
