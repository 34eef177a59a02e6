// Prints each measurement beside its reference. A word behind the command takes only the files whose path holds it.
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join, sep } from 'node:path';
import { root, setUp } from './setup.mjs';
import setUpFolder from './testFolder.mjs';

setUp();
process.on('exit', setUpFolder());
const { backEnd, build } = await import('./build.mjs');
await build();
const wanted = process.argv[2] ?? '';
const files = readdirSync(join(root, 'bench'), { recursive: true })
  .filter((name) => name.endsWith('.ts') && name.replaceAll(sep, '/').includes(wanted))
  .map((name) => join(root, 'bench', name))
  .filter((file) => readFileSync(file, 'utf8').includes('export const measurements')) // the other files serve them, some only in a page
  .sort();
if (!files.length) {
  console.error(`No file of measurements in bench/ has "${wanted}" in its path.`);
  process.exit(1);
}

const { build: bundle } = await import('esbuild');
await bundle({
  ...backEnd,
  entryPoints: files,
  entryNames: '[name]',
  outdir: join(root, 'build/bench'),
  splitting: true,
});

// A process for each file: what one has left in the heap must not lengthen the pauses of the next.
for (const file of files) {
  const bundled = join(root, 'build/bench', `${basename(file, '.ts')}.js`);
  const { status } = spawnSync(process.execPath, [join(root, 'scripts/measure.mjs'), bundled], { stdio: 'inherit' });
  if (status !== 0) process.exitCode = 1;
}
