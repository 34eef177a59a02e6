// Prints each measurement beside its reference. A word behind the command takes only the files whose path holds it.
import { readdirSync, readFileSync } from 'node:fs';
import { basename, join, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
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

const { build: bundle } = await import('esbuild');
await bundle({
  ...backEnd,
  entryPoints: files,
  entryNames: '[name]',
  outdir: join(root, 'build/bench'),
  splitting: true,
});

for (const file of files) {
  const { measurements } = await import(pathToFileURL(join(root, 'build/bench', `${basename(file, '.ts')}.js`)).href);
  for (const measurement of measurements) {
    const { value, reference, unit, aim } = await measurement.run();
    const round = (number) => Number(number.toPrecision(3));
    const ratio = reference ? `, ${round(value / reference)} times ${round(reference)} ${unit}` : '';
    console.log(`${measurement.name}: ${round(value)} ${unit}${ratio} (aim: ${aim})`);
  }
}
process.exit();
