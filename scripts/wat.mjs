// Lets code import WebAssembly text: the default export of a `.wat` file is its compiled bytes.
import { readFile } from 'node:fs/promises';

async function compileToModule(path) {
  const { default: loadWabt } = await import('wabt');
  const { buffer } = (await loadWabt()).parseWat(path, await readFile(path, 'utf8')).toBinary({});
  return `export default new Uint8Array([${buffer.join()}]);`;
}

export const watForEsbuild = {
  name: 'wat',
  setup: (build) => build.onLoad({ filter: /\.wat$/ }, async ({ path }) => ({ contents: await compileToModule(path) })),
};

export const watForVite = { name: 'wat', load: (path) => (path.endsWith('.wat') ? compileToModule(path) : undefined) };
