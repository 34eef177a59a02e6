/*
 * Builds a packaged trial of the application and leads it through an update: the notice of a newer
 * release, the download on request, and the end of the application with code 0 when the restart is
 * confirmed. The cloud started here is what it asks for releases.
 */
import { execFileSync } from 'node:child_process';
import { cpSync, rmSync, symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { startCloud } from '#cloud-standin/index';
import { endWindow, root, startApplication } from '../application';

/** The packaged application without the copies of what it shares with the project. */
function buildTrial(): string {
  const folder = join(root, 'build/trial');
  // The old build must go first, since symlinkSync throws where a link already exists.
  rmSync(folder, { recursive: true, force: true });
  const build = `build(['main'], { packaged: true, trial: true, into: 'build/trial' })`;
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
    await page.getByText('发现新版本 v99.0.0').waitFor();
    await page.setViewportSize({ width: 960, height: 600 });
    const spaceBeside = () =>
      page.evaluate(() => {
        const [card, notice] = ['form', '.ui-corner'].map((name) =>
          document.querySelector(name)?.getBoundingClientRect(),
        );
        // Measures from the right edge of the login card to the left edge of the notice: 600 and
        // 640 give 40. A notice not yet there counts as 0 and gives a negative number, so the poll
        // goes on.
        return (notice?.left ?? 0) - (card?.right ?? 0);
      });
    await expect.poll(spaceBeside).toBeGreaterThan(0); // the notice covers no part of the login
    await page.getByRole('button', { name: '立即更新' }).click();
    await page.getByText('更新已下载完成，重启后生效').waitFor();
    // The wait for the window's end is set around the click that causes it.
    await endWindow(page, () => page.getByRole('button', { name: '立即重启' }).click());
    expect(await application.ended).toBe(0);
  } finally {
    await application.stop();
    await cloud.stop();
  }
});
