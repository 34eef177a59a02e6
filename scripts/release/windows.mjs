// The setup program for Windows, with the start program inside it. makensis makes both, from the scripts beside this file.
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { convertIcon } from '../brand/icon.mjs';
import { copy, Refusal, writeFile } from '../common.mjs';
import { writeFeed } from './feed.mjs';
import { isInstalled, run } from './programs.mjs';
import { assemble } from './runtime.mjs';

/** The values of the scripts. In a file: on a command line, Chinese would depend on the machine's locale. */
function definitionsOf(settings) {
  const values = {
    APP_ID: settings.appId,
    PRODUCT_NAME: settings.productName,
    EXECUTABLE: settings.executableName,
    SHORTCUT: settings.shortcutName,
    DISPLAY_NAME: settings.uninstallDisplayName,
    COMPRESSION: settings.compression,
    VERSION: settings.version,
    VERSION_NUMBERS: `${settings.version.split(/[-+]/)[0]}.0`,
  };
  return Object.entries(values)
    .map(([name, value]) => `!define ${name} "${value}"\n`)
    .join('');
}

export async function releaseForWindows(settings, folders) {
  if (!isInstalled('makensis', '-VERSION')) {
    throw new Refusal('makensis is missing: install NSIS 3, on Debian with: sudo apt-get install nsis');
  }
  const { work, release } = folders;
  writeFile(join(work, 'icon.ico'), await convertIcon(settings.icon, 'ico'));
  writeFile(join(work, 'values.nsh'), definitionsOf(settings));
  copy(fileURLToPath(new URL('nsis', import.meta.url)), work);
  assemble(join(work, 'application'), { os: 'win32', cpu: 'x64' }, folders);

  console.log('Packing the setup program …');
  const env = { ...process.env, ...(process.platform === 'linux' && { LC_ALL: 'C.UTF-8' }) }; // for Chinese file names
  for (const script of ['start.nsi', 'setup.nsi']) {
    run('makensis', ['-V2', '-INPUTCHARSET', 'UTF8', script], { cwd: work, env, stdio: 'inherit' });
  }
  const { executableName, version } = settings;
  const setup = `${executableName}-Setup-${version}.exe`;
  copy(join(work, 'packed.exe'), join(release, setup));
  return writeFeed(release, { description: 'latest.yml', version, files: [setup] });
}
