// Turns dist/ and installer.yml into what users install, in release/. PLATFORM says for which system.
import { existsSync, mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { Refusal } from './common.mjs';
import { releaseForMacos } from './release/macos.mjs';
import { readSettings } from './release/settings.mjs';
import { releaseForWindows } from './release/windows.mjs';
import { installPackages, root } from './setup.mjs';

/**
 * A Map, so that a PLATFORM such as "constructor" finds nothing, where a plain object would answer
 * an inherited member.
 */
const SYSTEMS = new Map([
  ['win', releaseForWindows],
  ['mac', releaseForMacos],
]);

const folders = {
  dist: join(root, 'dist'),
  release: join(root, 'release'),
  work: mkdtempSync(join(tmpdir(), 'trellisk-release-')),
};

try {
  const release = SYSTEMS.get(process.env.PLATFORM);
  if (!release) throw new Refusal('Set PLATFORM to "win" or "mac", as in: PLATFORM=win npm run installer');
  // Looks for the manifest, not the folder: packaging writes it after its builds, so a dist/ that
  // a failed build left behind does not pass.
  if (!existsSync(join(folders.dist, 'package.json')))
    throw new Refusal('There is no dist/: run "npm run build" first.');
  const settings = readSettings(join(root, 'installer.yml'), folders.dist);
  // Comes after the quick checks, so a wrong call is refused without waiting for an installation.
  installPackages();
  for (const name of await release(settings, folders)) console.log(`Made ${join('release', name)}`);
} catch (error) {
  console.error(error instanceof Refusal ? error.message : error);
  // process.exit would end the script here and skip the `finally` that removes the work folder.
  process.exitCode = 1;
} finally {
  rmSync(folders.work, { recursive: true, force: true });
}
