// Writes the packaged application into dist/: a folder that runs under `node` alone, without the sources.
import { existsSync, rmSync } from 'node:fs';
import { join, sep } from 'node:path';
import { copy, jsonText, readJson, writeFile } from './common.mjs';
import { installPackages, root } from './setup.mjs';

const target = join(root, 'dist');

/** What compiled packages were made from weighs more than they do. */
const LEFTOVERS = ['deps', 'src', 'obj', 'obj.target', 'sqlite3.a', 'test_extension.node', '.deps'].map(
  (name) => `${sep}${name}`,
);

/** The lock file also lists the packages of other systems, which are not installed. */
function packagesForRunning() {
  const locked = Object.entries(readJson(join(root, 'package-lock.json')).packages);
  return locked.filter(([path, { dev }]) => path && !dev && existsSync(join(root, path))).map(([path]) => path);
}

function copyPackage(path) {
  const folder = join(root, path);
  const isNested = (file) => file === join(folder, 'node_modules'); // those have entries of their own
  const isLeftover = (file) => path.endsWith('better-sqlite3') && LEFTOVERS.some((name) => file.endsWith(name));
  copy(folder, join(target, path), (file) => !isNested(file) && !isLeftover(file));
}

installPackages();
const { build } = await import('./build.mjs');
rmSync(target, { recursive: true, force: true });
await build(['pages', 'skills']);
await build(['main'], { packaged: true, trial: process.argv.includes('--trial'), into: 'dist' });
for (const folder of ['build/pages', 'resources']) copy(join(root, folder), join(target, folder));
const brandIcon = join(root, 'build/icon.png');
if (existsSync(brandIcon)) copy(brandIcon, join(target, 'resources/icon.png'));
const { name, version, type, engines } = readJson(join(root, 'package.json'));
const manifest = { name, version, private: true, type, main: 'build/main/start.js', engines };
writeFile(join(target, 'package.json'), jsonText(manifest));
packagesForRunning().forEach(copyPackage);
console.log('The application lies in dist/. Start it with: node dist');
