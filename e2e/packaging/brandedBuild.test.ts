/*
 * Builds a branded application once and tries it as a user and a release would: signing in,
 * running beside and after other versions, starting with its shipped runtime and being packed for
 * macOS. The test cloud starts first, because its address goes into the build, and the tests then
 * share cloud, copy and dist. What a test changes in the copy for its own purpose it puts back
 * when it finishes. The refusals have to come before the macOS release, since they expect that no
 * release folder exists yet.
 */
import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, onTestFinished, test } from 'vitest';
import { startTestCloud, type TestCloud } from '#cloud-standin/testing';
import { useFakePrograms } from '#desktop/testing';
import { sendJson } from '#main/testing/httpServer';
import { type ApplicationOptions, newUserData, PATIENCE_MS, startApplication } from '../application';
import { openAddress, signInByForm } from '../signedIn';
import { BRAND, copyProject } from './projectCopy';
import { buildBrand, expectBinariesFor, expectFeed } from './releases';

const programs = useFakePrograms();
const copy = copyProject();
let cloud: TestCloud;
let dist: string;
beforeAll(async () => {
  cloud = await startTestCloud({ seed: 'demo' });
  const reseller = { BUILD_MODE: 'oem', OEM_PROJECT_KEY: 'zhi-meng' };
  dist = await buildBrand(copy, {
    ...reseller,
    API_DOMAIN: cloud.url,
    DOMAIN: cloud.url,
    APP_ID: 'cn.zhimeng.app',
    APP_VERSION: '99.1.0',
  });
});
afterAll(async () => {
  await cloud.stop();
  copy.remove();
});

/**
 * The stop is registered with the running test, so the application also ends when an expectation
 * fails.
 */
function start(options: ApplicationOptions) {
  const application = startApplication(options);
  onTestFinished(application.stop);
  return application;
}

test('the build is its brand: name, icon and version, its cloud, the reseller’s key', async () => {
  const page = await start({ program: dist, env: { TRELLISK_CLOUD: '' } }).page();
  // Matches only an image whose data holds exactly the bytes of brand.png, so another icon would
  // leave the wait unfulfilled.
  const mark = page.locator(`img[src="data:image/png;base64,${readFileSync(copy.path('brand.png'), 'base64')}"]`);
  await mark.waitFor();
  expect(await page.innerText('body')).toContain(BRAND.APP_NAME);
  expect(readFileSync(join(dist, 'build/pages/index.html'), 'utf8')).toContain(`<title>${BRAND.APP_NAME}</title>`);

  // The wait begins before the form is sent, or the request could pass unnoticed. It is awaited
  // after the sign-in.
  const login = page.waitForRequest(
    (request) => request.url() === `${cloud.url}/api/auth/login` && request.method() === 'POST',
  );
  await signInByForm(page);
  // The key may come in a header of any name; only its value is checked.
  expect(Object.values((await login).headers())).toContain('zhi-meng');
  await mark.waitFor();
  expect(await page.title()).toBe(BRAND.APP_NAME);
  expect(await page.innerText('body')).toContain(BRAND.APP_NAME);
  await openAddress(page, '/settings');
  expect(await page.getByRole('region', { name: '关于' }).innerText()).toContain('v99.1.0');
});

test('it runs beside another brand, each with its own folder and lock', async () => {
  const folder = newUserData();
  // Both applications get the same configuration folder and no folder of their own, so each has to
  // derive a separate one by its brand. The screen variables are emptied for both.
  const env = {
    TRELLISK_USER_DATA: '',
    XDG_CONFIG_HOME: folder,
    TRELLISK_HEADLESS: '',
    DISPLAY: '',
    WAYLAND_DISPLAY: '',
  };
  const both = [start({ env }), start({ env, program: dist })];
  // Both must have printed their address before the folders are compared, which also shows that
  // neither kept the other from starting.
  await Promise.all(both.map(({ printed }) => printed(/\.localhost:/)));
  const withData = readdirSync(folder).filter((name) => existsSync(join(folder, name, 'trellisk.db')));
  expect(withData).toEqual(['trellisk', 'trellisk-oem-zhi-meng']);

  // A third process of the brand asks the running one to quit. That one ends with 0, while the
  // exit code null of the other means that it still runs.
  await start({ env, program: dist, args: ['--quit'] }).ended;
  expect(await both[1]?.ended).toBe(0);
  expect(both[0]?.process.exitCode).toBeNull();
});

test('a start that meets another version ends it and goes on', async () => {
  const older = start({});
  await older.page();
  // The newer one gets the same user data, which is what makes the two meet. The older one has
  // shown its page by then, so it is ended while running and not while starting.
  const newer = start({ program: dist, userData: older.userData });
  expect(await older.ended).toBe(0);
  expect(await (await newer.page()).evaluate(() => api.updater.getVersion())).toBe('99.1.0');
});

/** An HTTPS service whose certificate only the system knows, once `SSL_CERT_FILE` names the file */
async function startInspected(folder: string) {
  const [key, certificate] = ['key.pem', 'certificate.pem'].map((name) => join(folder, name)) as [string, string];
  // The certificate is self-signed, so it is its own authority. The address has to be in
  // subjectAltName, because a client compares an IP address with that and not with the common
  // name. With -nodes the key needs no passphrase.
  const kind = ['-newkey', 'rsa:2048', '-nodes', '-subj', '/CN=office', '-addext', 'subjectAltName=IP:127.0.0.1'];
  execFileSync('openssl', ['req', '-x509', ...kind, '-keyout', key, '-out', certificate], { stdio: 'ignore' });
  const keys = { key: readFileSync(key), cert: readFileSync(certificate) };
  const server = createServer(keys, (_, response) => sendJson(response, 200, { data: [{ id: 'inspected' }] }));
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close());
  return { url: `https://127.0.0.1:${(server.address() as AddressInfo).port}`, certificate };
}

// The runtime is put together for Linux on x64 and then executed here, so other machines skip the
// test.
test.runIf(process.platform === 'linux' && process.arch === 'x64')(
  'with the Node.js and the SQLite that ship it starts, keeps a record, and trusts what the system trusts',
  async () => {
    const assemble = `const { assemble, SHIPPED } = await import('./scripts/release/runtime.mjs');
      assemble('shipped', { os: 'linux', cpu: 'x64' }, { dist: 'dist', work: process.cwd() });
      console.log(JSON.stringify(SHIPPED));`;
    // The output ends with a line break, so the last element after the split is empty and the one
    // before it is the JSON. Earlier lines that assemble may print are passed over.
    const versions = JSON.parse((await copy.run(['--input-type=module', '-e', assemble])).split('\n').at(-2) ?? '');
    // Out of the copy, whose own packages would stand in for any that is missing.
    const userData = newUserData();
    const program = join(userData, '../shipped');
    renameSync(copy.path('shipped'), program);
    const node = join(program, 'runtime/node');
    const ask = "process.versions.node + ' ' + require('better-sqlite3/package.json').version";
    // With -p, require looks for packages from the working directory, so this asks for the SQLite
    // package that lies with the program.
    expect(String(execFileSync(node, ['-p', ask], { cwd: program }))).toBe(`${versions.node} ${versions.sqlite}\n`);

    // The first run stores a setting and ends. The second reads it back from the same user data,
    // so it must have been written to the disk.
    const first = start({ node, program, userData });
    await (await first.page()).evaluate(() => api.settings.invoke('set', 'vector_model', '留下'));
    await first.stop();
    const { url, certificate } = await startInspected(join(userData, '..'));
    const page = await start({ node, program, userData, env: { SSL_CERT_FILE: certificate } }).page();
    expect(await page.evaluate(() => api.settings.invoke('get', 'vector_model'))).toBe('留下');
    // The address is handed over as an argument, since the function runs in the page and cannot
    // see this scope. A failure becomes a string, which differs from the list, so the poll asks
    // again.
    const models = () => page.evaluate((url) => api.model.invoke('fetchRemote', url, 'key').catch(String), url);
    await expect.poll(models).toEqual(['inspected']); // the certificates come a moment after the window
  },
);

test('what keeps a release from being made is said in one sentence', async () => {
  // Comparing the split lines allows exactly one: a stack trace or a second message would fail
  // here, as would any exit code but 1.
  async function expectRefusal(sentence: RegExp, env = {}) {
    const { code, stderr } = await copy.node(['scripts/installer.mjs'], { PLATFORM: 'win', ...env });
    expect([code, stderr.trim().split('\n')]).toEqual([1, [expect.stringMatching(sentence)]]);
  }
  await expectRefusal(/Set PLATFORM/, { PLATFORM: '' });
  // With only the folder of fake programs in PATH no installed nsis is found. Node.js still
  // starts, as it is called by its full path.
  await expectRefusal(/install nsis/, { PATH: programs.folder });

  const file = copy.path('installer.yml');
  const settings = readFileSync(file, 'utf8');
  onTestFinished(() => writeFileSync(file, settings));
  writeFileSync(file, settings.replace('/updates/', '/other/'));
  await expectRefusal(/update address.*inject-build-params/);
  // Starts from the saved settings and not from the changed file, so that the wrong address is
  // gone and only the identifier is refused.
  writeFileSync(file, settings.replace('cn.zhimeng.app', '..'));
  await expectRefusal(/"appId" in installer.yml/);

  // The settings still hold the bad identifier at this point, so the sentence expected below also
  // shows that a missing build is reported before it.
  renameSync(dist, `${dist}-away`);
  onTestFinished(() => renameSync(`${dist}-away`, dist));
  await expectRefusal(/npm run build/);
  expect(existsSync(copy.path('release'))).toBe(false);
});

test('for macOS there is a bundle for each processor, whose program leaves the application running and ends', async () => {
  // The loop leaves the last argument in image. Unless asked for help, the fake writes that path
  // into the file of the same path, so a disk image seems to have been made.
  programs.install('hdiutil', 'for image; do :; done; [ "$1" = help ] || echo "$image" > "$image"');
  await copy.run(['scripts/installer.mjs'], { PLATFORM: 'mac' });
  expectFeed(copy.path('release/latest-mac.yml'), '99.1.0', ['Studio-2-99.1.0-x64.dmg', 'Studio-2-99.1.0-arm64.dmg']);
  const contentsFor = (cpu: string) => copy.path(`release/mac-${cpu}/${BRAND.APP_NAME}.app/Contents`);
  for (const cpu of ['x64', 'arm64']) expectBinariesFor(`darwin-${cpu}`, contentsFor(cpu));

  const contents = contentsFor('arm64');
  const properties = readFileSync(join(contents, 'Info.plist'), 'utf8');
  expect(properties).toContain('<key>CFBundleIdentifier</key><string>cn.zhimeng.app</string>');
  expect(properties).toContain('<key>CFBundleExecutable</key><string>Studio-2</string>');
  expect(readFileSync(join(contents, 'Resources/icon.icns'), 'latin1')).toMatch(/^icns/);

  // In place of Node.js, a program that ends only after the bundle's own has.
  const [go, report] = [copy.path('go'), copy.path('report')];
  const waiting = `#!/bin/sh\nuntil [ -e '${go}' ]; do sleep 0.1; done\n[ -f "$1" ] && echo "$2" > '${report}'\n`;
  // Overwriting keeps the file's mode, so the script remains executable.
  writeFileSync(join(contents, 'Resources/app/runtime/node'), waiting);
  try {
    // This call blocks until the bundle's program ends. If that program waited for its child, the
    // file "go" would not be written in time and the timeout would throw.
    execFileSync(join(contents, 'MacOS/Studio-2'), ['a b'], { timeout: PATIENCE_MS });
  } finally {
    // Written even after a failure, or the waiting script would loop on.
    writeFileSync(go, '');
  }
  // The report appears only after the script has seen "go", so a missing file is tried again. "a
  // b" must arrive as one argument, and the argument before it has to name an existing file.
  await expect.poll(() => readFileSync(report, 'utf8')).toBe('a b\n');
});
