/*
 * Runs the script that writes a brand into the project and checks the files, the output and the
 * refusals. A local server, shared by the tests, hands out icons on both sides of each limit.
 * Every test gets a fresh copy of the scripts and settings, because a successful run rewrites
 * them. The helper brand joins the basic variables, the icon's address and a test's own values,
 * and files takes the state that must stay the same after a refusal or a dry run.
 */
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test } from 'vitest';
import { startServer, type TestServer } from '#main/testing/httpServer';
import { iconOf } from './icons';
import { BRAND, copyProject, type ProjectCopy, SCRIPTS_ONLY } from './projectCopy';

const WRITTEN = ['build/icon.png', 'build/icon.ico', 'package.json', 'installer.yml', 'resources/config.json'];

const icon = await iconOf(512);
/**
 * Buffer.concat fills up to the given length with zeros, so the picture stays at the front and
 * only its weight grows.
 */
const padded = (bytes: number) => Buffer.concat([icon], bytes);
/**
 * The icons lie on or just beyond a limit: 512 and 1024 pixels pass while 511 and 1025 do not, and
 * 2 MB passes while one byte more does not. "/photo" begins as a JPEG does, and "/cut" begins as a
 * PNG but lacks the rest.
 */
const ICONS: Record<string, Buffer> = {
  '/fit': icon,
  '/largest': await iconOf(1024),
  '/heaviest': padded(2 * 1024 * 1024),
  '/heavy': padded(2 * 1024 * 1024 + 1),
  '/small': await iconOf(511),
  '/large': await iconOf(1025),
  '/oblong': await iconOf(600, 700),
  '/photo': Buffer.from('ffd8ffe0'.repeat(10), 'hex'),
  '/cut': icon.subarray(0, 200),
};

let server: TestServer;
beforeAll(async () => {
  server = await startServer(({ url = '' }, response) => {
    // For other addresses this is NaN and the icon is looked up. "/hops/3" leads to "2", "1" and
    // then "../fit", three redirects in all, whose relative addresses the script has to resolve.
    const hops = Number(/^\/hops\/(\d)$/.exec(url)?.[1]);
    if (hops) response.writeHead(302, { Location: hops > 1 ? String(hops - 1) : '../fit' }).end();
    else response.writeHead(ICONS[url] ? 200 : 404).end(ICONS[url]);
  });
});
afterAll(() => server.stop());

let copy: ProjectCopy;
beforeEach(() => {
  copy = copyProject(SCRIPTS_ONLY);
});
afterEach(() => copy.remove());

const read = (file: string) => readFileSync(copy.path(file), 'utf8');
const config = () => JSON.parse(read('resources/config.json'));
/**
 * A missing file counts as false, so one that is newly created shows up as a change just like one
 * that is rewritten.
 */
const files = () => WRITTEN.map((file) => existsSync(copy.path(file)) && read(file));
/**
 * The variables of a test come last and win, so ICON_URL can be replaced as well, although icon
 * normally sets it.
 */
const brand = ({ icon = '/fit', ...env }: Record<string, string | undefined> = {}) =>
  copy.node(['scripts/inject-build-params.mjs'], { ...BRAND, ICON_URL: server.url + icon, ...env });

test('a brand is written into icons, manifest, installer settings and runtime configuration', async () => {
  const manifest = JSON.parse(read('package.json'));
  // A variable wins over the same option, so the mode is "oem", trimmed, and not "normal"; the
  // key, version and update address come from the options. That address gets a lower-case host and
  // a closing slash and loses its query and fragment. Its "$&" must arrive unchanged, though it
  // has a meaning in a replacement text.
  const { code, stdout } = await brand({
    icon: '/hops/3',
    PLATFORM: 'win',
    BUILD_MODE: ' oem ',
    BUILD_OPTIONS: JSON.stringify({
      build_mode: 'normal',
      oem_project_key: 'zhi-meng',
      app_version: '2.0.1-beta.1',
      update_url: 'https://Feed.example/a$&b?x=1#y',
    }),
    SKILL_MARKET_HOST: 'market.example',
  });
  expect(code).toBe(0);
  expect(stdout).toContain('[inject] exec_name    = Studio-2\n[inject] app_id       = example.zhimeng.www.app\n');
  expect(stdout).toMatch(/regression check: clean\n\[inject\] done\.\n$/);
  expect(readFileSync(copy.path('build/icon.png'))).toEqual(icon);
  expect(readFileSync(copy.path('build/icon.ico')).toString('hex', 0, 4)).toBe('00000100');
  const branded = { ...manifest, name: 'studio-2', productName: '织梦 Studio 2', version: '2.0.1-beta.1' };
  // Compared as text, so the order of the keys, the indent of two and the final line break have to
  // be kept.
  expect(read('package.json')).toBe(`${JSON.stringify(branded, null, 2)}\n`);
  expect(read('installer.yml').split('\n')).toEqual(
    expect.arrayContaining([
      'appId: example.zhimeng.www.app',
      "productName: '织梦 Studio 2'",
      '  executableName: Studio-2',
      "  shortcutName: '织梦 Studio 2'",
      "  uninstallDisplayName: '织梦 Studio 2'",
      '  url: https://feed.example/a$&b/',
    ]),
  );
  // The entries are compared as a list, which fixes their order too. Both domains have lost their
  // closing slashes.
  expect(Object.entries(config())).toEqual([
    ['buildId', 'build-1'],
    ['appName', '织梦 Studio 2'],
    ['appId', 'example.zhimeng.www.app'],
    ['appVersion', '2.0.1-beta.1'],
    ['apiDomain', 'https://api.zhimeng.example'],
    ['domain', 'https://www.zhimeng.example'],
    ['updateUrl', 'https://feed.example/a$&b/'],
    ['buildMode', 'oem'],
    ['oemProjectKey', 'zhi-meng'],
    ['builtAt', expect.stringMatching(/^\d{4}-.*\.\d{3}Z$/)],
    ['skillMarketHost', 'market.example'],
  ]);
});

test('what is not given is derived, and what is left of the stock build is pointed out', async () => {
  const { name, version } = JSON.parse(read('package.json'));
  // With Windows line ends in the settings, the pattern below shows that a rewritten line keeps
  // its own.
  writeFileSync(copy.path('installer.yml'), read('installer.yml').replaceAll('\n', '\r\n'));
  // This name has no letter that an executable's name could take, so "App-" and eight hexadecimal
  // digits are expected in its place. The identifier is built from the stock package name to
  // provoke the warning about residue.
  const { stdout } = await brand({ icon: '/largest', APP_NAME: '织梦', APP_ID: `com.${name}.app` });
  expect(read('installer.yml')).toMatch(/\n {2}executableName: App-[\da-f]{8}\r\n/);
  expect(config()).toMatchObject({
    appVersion: version,
    updateUrl: 'https://www.zhimeng.example/updates/',
    buildMode: 'normal',
    oemProjectKey: '',
  });
  // The platform is "mac" here, and the ICO is expected only for Windows.
  expect(existsSync(copy.path('build/icon.ico'))).toBe(false);
  expect(stdout).toContain(`WARN: residual "com.trellisk.app" in ${copy.path('installer.yml')}`);
  expect(stdout).toContain('regression check: 1 warnings (review before publishing)');
});

test('a dry run shows what it would write and changes no file, but misses a key as a real one does', async () => {
  const before = files();
  const dry = { icon: '/heaviest', PLATFORM: 'win', DRY_RUN: '1' };
  expect(await brand(dry)).toMatchObject({ code: 0, stdout: expect.stringContaining("productName: '织梦 Studio 2'") });
  expect(files()).toEqual(before);

  // Indented, the key no longer stands at the top level. The dry run has to end with 1 all the
  // same, so it really searches the settings.
  writeFileSync(copy.path('installer.yml'), read('installer.yml').replace('appId:', '  appId:'));
  expect(await brand(dry)).toMatchObject({
    code: 1,
    stderr: '[inject] ERROR: yml key not found: "appId" (indent="")\n',
  });
});

// Each row has the variables that differ from a good run and the beginning of the expected
// message. The domain "shop" stands twice: without an identifier it fails where one is derived
// from it, and with one it gets as far as the update address "shop/updates/". A fourth redirect is
// not followed, so its 302 is the error.
test.each([
  [{ BUILD_ID: '' }, 'ERROR: missing env: BUILD_ID'],
  [{ ICON_URL: '' }, 'ERROR: missing env: ICON_URL'],
  [{ APP_NAME: 'a'.repeat(51) }, 'ERROR: invalid APP_NAME: aaa'],
  [{ APP_NAME: 'Two\nlines' }, 'ERROR: invalid APP_NAME: Two'],
  [{ PLATFORM: 'linux' }, 'ERROR: invalid PLATFORM: linux'],
  [{ BUILD_OPTIONS: '{' }, 'ERROR: invalid BUILD_OPTIONS JSON: '],
  [{ BUILD_OPTIONS: '[]' }, 'ERROR: BUILD_OPTIONS must be a JSON object'],
  [{ BUILD_MODE: 'OEM' }, 'ERROR: invalid BUILD_MODE: OEM'],
  [{ OEM_PROJECT_KEY: 'a' }, 'ERROR: invalid OEM_PROJECT_KEY: a'],
  [{ APP_ID: 'a..b' }, 'ERROR: invalid APP_ID: a..b'],
  [{ DOMAIN: 'shop' }, 'ERROR: invalid DOMAIN: shop'],
  [{ DOMAIN: 'shop', APP_ID: 'cn.shop' }, 'ERROR: invalid UPDATE_URL: shop/updates/'],
  [{ UPDATE_URL: 'ftp://a.example' }, 'ERROR: invalid UPDATE_URL protocol: ftp://a.example'],
  [{ APP_VERSION: '1.2' }, 'ERROR: invalid APP_VERSION: 1.2'],
  [{ icon: '/heavy' }, 'ERROR: icon > 2MB'],
  [{ icon: '/photo' }, 'ERROR: icon is not a valid PNG (magic mismatch)'],
  [{ icon: '/small' }, 'ERROR: icon size out of range (must be 512~1024): 511x511'],
  [{ icon: '/large' }, 'ERROR: icon size out of range (must be 512~1024): 1025x1025'],
  [{ icon: '/oblong' }, 'ERROR: icon must be square: got 600x700'],
  [{ icon: '/cut', PLATFORM: 'win' }, 'ERROR: icon is not a valid PNG'],
  [{ icon: '/hops/4' }, 'FATAL: Error: HTTP 302 on '],
  [{ ICON_LOCAL_PATH: 'nothing.png' }, 'FATAL: Error: ENOENT'],
])('%j is refused and changes no file', async (env, message) => {
  // Taken before the run, so that a script which writes some files and then fails is noticed.
  const before = files();
  expect(await brand(env)).toMatchObject({ code: 1, stderr: expect.stringContaining(`[inject] ${message}`) });
  expect(files()).toEqual(before);
});
