// Puts in place what a run needs: npm packages and, as root on Debian, programs. Uses no package, since it installs them.
import { spawnSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { accessSync, constants, existsSync, readFileSync, writeFileSync } from 'node:fs';
import { delimiter, join } from 'node:path';
import { fileURLToPath } from 'node:url';

export const root = fileURLToPath(new URL('..', import.meta.url));

/** Each row: what it is for, the commands or files of which one is enough, and the Debian packages that bring it. */
const FOR_RUNNING = [
  {
    what: 'a Chromium-family browser',
    anyOf: ['chromium', 'chromium-browser', 'google-chrome', 'google-chrome-stable', 'microsoft-edge', 'brave-browser'],
    packages: ['chromium', 'chromium-l10n'],
    required: true,
  },
  {
    what: 'a Chinese font',
    anyOf: ['/usr/share/fonts/truetype/wqy/wqy-microhei.ttc', '/usr/share/fonts/opentype/noto/NotoSansCJK-Regular.ttc'],
    packages: ['fonts-wqy-microhei'],
  },
  { what: 'native dialogs', anyOf: ['zenity'], packages: ['zenity'] },
];

const FOR_TESTS = [
  { what: 'a display for tests', anyOf: ['Xvfb'], packages: ['xvfb'] },
  { what: 'a window manager for tests', anyOf: ['openbox'], packages: ['openbox'] },
  { what: 'Python for the converters of the presentation skill', anyOf: ['python3'], packages: ['python3'] },
];

/** Heavy programs that check the files that we write; tests that miss them are skipped outside CI. */
const FOR_CI = [
  { what: 'zip', anyOf: ['zip'], packages: ['zip'] },
  { what: 'unzip', anyOf: ['unzip'], packages: ['unzip'] },
  { what: 'xmllint', anyOf: ['xmllint'], packages: ['libxml2-utils'] },
  {
    what: 'LibreOffice Impress',
    anyOf: ['/usr/lib/libreoffice/program/libsdlo.so'],
    packages: ['libreoffice-impress'],
  },
  { what: 'pdftoppm', anyOf: ['pdftoppm'], packages: ['poppler-utils'] },
  { what: 'PyMuPDF', anyOf: ['/usr/lib/python3/dist-packages/fitz'], packages: ['python3-fitz'] },
  { what: 'makensis', anyOf: ['makensis'], packages: ['nsis'] },
  { what: 'wine', anyOf: ['wine'], packages: ['wine', 'wine64'] },
];

function isThere(nameOrPath) {
  if (nameOrPath.startsWith('/')) return existsSync(nameOrPath);
  return (process.env.PATH ?? '').split(delimiter).some((folder) => {
    try {
      accessSync(join(folder, nameOrPath), constants.X_OK);
      return true;
    } catch {
      return false;
    }
  });
}

function run(command, args) {
  const done = spawnSync(command, args, { stdio: 'inherit', cwd: root, shell: process.platform === 'win32' });
  return done.status === 0;
}

export function installPackages() {
  const stamp = join(root, 'node_modules', '.trellisk-setup');
  const wanted = createHash('sha256')
    .update(readFileSync(join(root, 'package-lock.json')))
    .update(`${process.version} ${process.arch}`)
    .digest('hex');
  if (existsSync(stamp) && readFileSync(stamp, 'utf8') === wanted) return;
  console.log('Installing npm packages …');
  // A build server's NODE_ENV=production would leave out what builds the application.
  if (!run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund', '--loglevel=error'])) {
    const missing = ['python3', 'make', 'g++'].filter((tool) => !isThere(tool));
    const hint = missing.length
      ? ` The SQLite package is compiled where no ready-made one can be fetched; for that install ${missing.join(', ')}.`
      : '';
    throw new Error(`npm could not install the packages.${hint}`);
  }
  writeFileSync(stamp, wanted);
}

/** A new Debian first brings itself up to date, for minutes, and nobody else can install anything meanwhile. */
function runApt(...args) {
  const env = { ...process.env, DEBIAN_FRONTEND: 'noninteractive', LC_ALL: 'C.UTF-8' };
  for (let isWaiting = false; ; isWaiting = true) {
    const options = { env, stdio: ['ignore', 'ignore', 'pipe'], encoding: 'utf8' };
    const { status, stderr } = spawnSync('apt-get', ['-qq', ...args], options);
    if (status === 0) return true;
    if (!stderr.includes('Could not get lock')) {
      console.error(stderr.trim());
      return false;
    }
    if (!isWaiting) console.log('Waiting until the system has installed its own updates …');
    spawnSync('sleep', ['3']);
  }
}

function installPrograms(rows) {
  if (process.platform !== 'linux') return;
  const missing = rows.filter((row) => !row.anyOf.some(isThere));
  if (!missing.length) return;
  const packages = missing.flatMap((row) => row.packages);
  if (process.getuid?.() === 0 && isThere('apt-get')) {
    console.log(`Installing ${packages.join(', ')} …`);
    const install = () => runApt('install', '-y', '--no-install-recommends', ...packages);
    if ((runApt('update') && install()) || install()) return;
  }
  for (const row of missing) {
    const sentence = `Missing: ${row.what}. Install it, on Debian with: sudo apt-get install ${row.packages.join(' ')}`;
    if (row.required) throw new Error(sentence);
    console.warn(sentence);
  }
}

/** Installs what is missing for running or, with `tests`, for testing; does nothing when all is in place. */
export function setUp({ tests = false } = {}) {
  try {
    installPackages();
    installPrograms([...FOR_RUNNING, ...(tests ? FOR_TESTS : []), ...(tests && process.env.CI ? FOR_CI : [])]);
  } catch (error) {
    console.error(error.message); // it says what to install
    process.exit(1);
  }
}
