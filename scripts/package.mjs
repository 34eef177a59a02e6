// Writes the packaged application into dist/: a folder that runs under `node` alone, without the sources.
import { execFileSync } from 'node:child_process';
import { cpSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join, relative, sep } from 'node:path';
import { root, setUp } from './setup.mjs';

const target = join(root, 'dist');

/** What compiled packages were made from weighs more than they do. */
const LEFTOVERS = ['deps', 'src', 'obj', 'obj.target', 'sqlite3.a', 'test_extension.node', '.deps'].map(
  (name) => `${sep}${name}`,
);

function copyPackages() {
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const list = execFileSync(npm, ['ls', '--omit=dev', '--all', '--parseable'], { cwd: root, encoding: 'utf8' });
  const folders = list.split('\n').filter((path) => path.includes('node_modules'));
  for (const folder of folders) {
    const isCompiled = folder.endsWith('better-sqlite3');
    cpSync(folder, join(target, relative(root, folder)), {
      recursive: true,
      filter: (path) =>
        path === folder ||
        !(
          path.slice(folder.length).startsWith(`${sep}node_modules`) ||
          (isCompiled && LEFTOVERS.some((name) => path.endsWith(name)))
        ),
    });
  }
}

setUp();
const { build } = await import('./build.mjs');
rmSync(target, { recursive: true, force: true });
mkdirSync(target);
await build(['pages', 'skills']);
await build(['main'], { packaged: true, trial: process.argv.includes('--trial'), into: 'dist' });
cpSync(join(root, 'build/pages'), join(target, 'build/pages'), { recursive: true });
cpSync(join(root, 'resources'), join(target, 'resources'), { recursive: true });
const { name, version, type, engines } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));
const packaged = { name, version, private: true, type, main: 'build/main/start.js', engines };
writeFileSync(join(target, 'package.json'), `${JSON.stringify(packaged, null, 2)}\n`);
copyPackages();
console.log('The application lies in dist/. Start it with: node dist');
