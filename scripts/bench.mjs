// Prints each measurement beside its reference. A word behind the command takes only the files whose name holds it.
import { readdirSync } from 'node:fs';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { root, setUp } from './setup.mjs';
import setUpFolder from './testFolder.mjs';
import { watForEsbuild } from './wat.mjs';

setUp();
process.on('exit', setUpFolder());
const { build } = await import('./build.mjs');
await build();
const wanted = process.argv[2] ?? '';
const names = readdirSync(join(root, 'bench')).filter((name) => name.endsWith('.ts') && name.includes(wanted));

const { build: bundle } = await import('esbuild');
await bundle({
  entryPoints: names.map((name) => join(root, 'bench', name)),
  outdir: join(root, 'build/bench'),
  bundle: true,
  splitting: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  logLevel: 'warning',
  plugins: [watForEsbuild],
});

for (const name of names) {
  const { measurements = [] } = await import(pathToFileURL(join(root, 'build/bench', name.replace('.ts', '.js'))).href);
  for (const measurement of measurements) {
    const { value, reference, unit, aim } = await measurement.run();
    const round = (number) => Number(number.toPrecision(3));
    const ratio = reference ? `, ${round(value / reference)} times ${round(reference)} ${unit}` : '';
    console.log(`${measurement.name}: ${round(value)} ${unit}${ratio} (aim: ${aim})`);
  }
}
process.exit();
