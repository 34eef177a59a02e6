/*
 * Builds a branded setup program and takes one installation under Wine through its life:
 * installing, running, a killed update, a refused one, a completed one and the uninstalling. The
 * folder, the registry entry and the user's data carry over from test to test, so the order
 * matters and a single test cannot run alone. Small programs started inside the installation
 * report through JSON files in the Windows user's folder, which the tests wait for.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { build } from 'esbuild';
import { afterAll, beforeAll, describe, expect, test } from 'vitest';
import { noProcessLeft, root, waitFor } from '../application';
import { type Display, missingPrograms, startDisplay } from '../display';
import { BRAND, copyProject, type ProjectCopy } from './projectCopy';
import { buildBrand, expectBinariesFor, expectFeed } from './releases';
import { startWine, type Wine } from './wine';

const APP_ID = `cn.zhimeng.app${process.pid}`; // by which its processes are told from those of other runs
const REGISTERED = `HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Uninstall\\${APP_ID}`;

/**
 * What `which` cannot find is named in the title and skips the suite, except where CI is set:
 * there it runs all the same.
 */
const missing = [...missingPrograms, ...['makensis', 'wine'].filter((name) => spawnSync('which', [name]).status !== 0)];
const title = `the setup program for Windows (needs ${missing.join(', ') || 'nothing more'})`;

// One installation's life: each test goes on from the one before.
describe.skipIf(missing.length > 0 && !process.env.CI)(title, () => {
  let copy: ProjectCopy;
  let display: Display;
  let wine: Wine;
  let setup: string;

  beforeAll(async () => {
    copy = copyProject();
    display = await startDisplay();
    wine = await startWine(display.env.DISPLAY);
    await buildBrand(copy, { PLATFORM: 'win', APP_ID, APP_VERSION: '2.0.0-beta' });
    const settings = copy.path('installer.yml');
    // Zlib packs faster than LZMA. The settings must change before the installer script runs, and
    // the replacement does nothing if their wording differs.
    writeFileSync(settings, readFileSync(settings, 'utf8').replace('compression: lzma', 'compression: zlib'));
    await copy.run(['scripts/installer.mjs'], { PLATFORM: 'win' });
    setup = copy.path('release/Studio-2-Setup-2.0.0-beta.exe');
  });
  // The calls are optional because a failed setup leaves the later variables unset. Wine goes
  // before the display it draws on.
  afterAll(() => {
    wine?.stop();
    display?.stop();
    copy?.remove();
  });

  const installed = (...parts: string[]) => wine.path('AppData/Local/Programs', APP_ID, ...parts);
  const userData = () => wine.path('AppData/Roaming', APP_ID);
  const shortcuts = () =>
    ['Desktop', 'AppData/Roaming/Microsoft/Windows/Start Menu/Programs']
      .map((folder) => wine.path(folder, `${BRAND.APP_NAME}.lnk`))
      .filter(existsSync);
  const isRegistered = async () => (await wine.run('reg', 'query', REGISTERED)).code === 0;

  /** Puts `onWindows.ts` beside the installed application, starts one of its tasks and answers the report. */
  async function runTask(task: string, ...args: string[]) {
    const program = installed('task.js');
    const entryPoints = [join(root, 'e2e/packaging/onWindows.ts')];
    // Packages stay outside the bundle, so their imports are resolved from the installed
    // application. Z: is Wine's name for the root of the host's file system.
    await build({ entryPoints, outfile: program, bundle: true, platform: 'node', format: 'esm', packages: 'external' });
    const ended = wine.run(installed('runtime/node.exe'), `Z:${program}`, task, ...args);
    const failed = ended.then(({ code, output }) => (code ? Promise.reject(new Error(output)) : reportOf(task)));
    // A task that keeps running answers through its report; one that fails first rejects with its
    // output. A failure after the report changes nothing, as the race is decided.
    return Promise.race([reportOf(task), failed]);
  }
  async function reportOf(name: string) {
    const file = wine.path(`${name}.json`);
    // A file that exists but is still empty counts as not there yet, and the wait goes on.
    return JSON.parse((await waitFor(() => existsSync(file) && readFileSync(file, 'utf8'), file)) || '');
  }

  test('with /S it installs for the user, with shortcuts and an entry, and starts nothing', async () => {
    expectFeed(copy.path('release/latest.yml'), '2.0.0-beta', ['Studio-2-Setup-2.0.0-beta.exe']);
    expect((await wine.run(setup, '/S')).code).toBe(0);
    expectBinariesFor('win32-x64', installed());
    expect(shortcuts()).toHaveLength(2);
    const { code, output } = await wine.run('reg', 'export', REGISTERED, `Z:${copy.path('entry.reg')}`);
    expect(code, output).toBe(0);
    // `reg export` writes UTF-16.
    expect(readFileSync(copy.path('entry.reg'), 'utf16le')).toContain(`"DisplayName"="${BRAND.APP_NAME}"`);
    expect(existsSync(`${userData()}-desktop`)).toBe(false);
  });

  test('there commands end with their true result and readable output, and a relaunch comes back', async () => {
    expect(await runTask('commands')).toEqual({
      failed: { exitCode: 1, stdout: '', stderr: '' },
      printed: ['中文', '中文'],
      taskkills: 0,
    });
    expect(await runTask('relaunch')).toEqual({ tabSecret: 'handed over' });
  });

  test('an update that is killed while it unpacks leaves the installed version', async () => {
    const coming = `${APP_ID}~coming`;
    const killed = wine.run(setup, '/S');
    // The new version is unpacked beside the old one, so the kill falls in the middle of that
    // work.
    await waitFor(() => existsSync(installed('..', coming, 'package.json')), 'the update to unpack');
    wine.kill(setup);
    await killed;
    expect(readdirSync(installed('..')).sort()).toEqual([APP_ID, coming]);
    // `runTask` put this file there; a replaced installation would not have it.
    expect(existsSync(installed('task.js'))).toBe(true);
  });

  test('a running version that does not end is left as it is', async () => {
    const pid = await runTask('hang');
    expect((await wine.run(setup, '/S')).code).toBe(2);
    // The folder that the killed update left behind is gone too.
    expect([readdirSync(installed('..')), existsSync(installed('task.js'))]).toEqual([[APP_ID], true]);
    await wine.run('taskkill', '/F', '/PID', String(pid));
  });

  test('a running version is ended and replaced, its own update stands back, and the new one starts', async () => {
    await runTask('serve', `Z:${setup}`);
    expect((await wine.run(setup)).code).toBe(0);
    // The same code with which the setup program gave up in the test before.
    expect(await reportOf('update')).toBe(2);
    expect(existsSync(installed('task.js'))).toBe(false);
    expect(readdirSync(installed('..'))).toEqual([APP_ID]);
    await waitFor(() => existsSync(`${userData()}-desktop/port`), 'the new version to start');
    // It finds no browser here and ends, which the next test must not race with.
    await noProcessLeft(`${APP_ID}.runtime.node.exe`);
  });

  test('uninstalling leaves nothing but the user’s data', async () => {
    expect(await isRegistered()).toBe(true);
    await wine.run(installed('Uninstall Studio-2.exe'), '/S'); // goes on as a copy of itself
    // The first process may end long before the work is done, so the registry entry tells when it
    // is.
    await waitFor(async () => !(await isRegistered()), 'the entry to go');
    expect([readdirSync(installed('..')), shortcuts()]).toEqual([[], []]);
    expect(existsSync(`${userData()}-desktop/port`)).toBe(true);
  });
});
