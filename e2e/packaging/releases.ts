// Looking into what a release holds.
import { createHash } from 'node:crypto';
import { readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { parseYaml } from '#main/updates/yaml';
import { iconOf } from './icons';
import { BRAND, type ProjectCopy } from './projectCopy';

/** Brands a copy with an icon of its own, and builds it. The skills' thousands of icons would only cost time. */
export async function buildBrand(copy: ProjectCopy, env: Record<string, string>): Promise<string> {
  writeFileSync(copy.path('brand.png'), await iconOf(512));
  await copy.run(['scripts/inject-build-params.mjs'], { ...BRAND, ICON_LOCAL_PATH: 'brand.png', ...env });
  const dist = await copy.build();
  rmSync(join(dist, 'resources/bundled-skills/deckwright/templates/icons'), { recursive: true });
  return dist;
}

function systemOf(file: Buffer): string | undefined {
  const magic = file.toString('hex', 0, 4);
  if (magic === '7f454c46') return 'linux';
  if (magic === 'cafebabe') return 'darwin-universal';
  if (magic === 'cffaedfe') return file[4] === 0x07 ? 'darwin-x64' : 'darwin-arm64';
  if (!magic.startsWith('4d5a')) return undefined;
  return file.readUInt16LE(file.readUInt32LE(0x3c) + 4) === 0x8664 ? 'win32-x64' : 'win32-other';
}

/** Every binary below the folder is for this system, and none that the application needs is missing. */
export function expectBinariesFor(system: string, folder: string) {
  const binaries = readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((path) => statSync(join(folder, path)).isFile())
    .map((path) => ({ path, system: systemOf(readFileSync(join(folder, path))) }))
    .filter((file) => file.system);
  expect(binaries.filter((file) => file.system !== system)).toEqual([]);
  for (const needed of ['runtime/node', 'better-sqlite3', 'sharp', 'keyring', 'canvas']) {
    expect(binaries.map(({ path }) => path)).toContainEqual(expect.stringContaining(needed));
  }
}

/** The update client finds these files in the description, as they lie beside it. */
export function expectFeed(description: string, version: string, names: string[]) {
  const files = names.map((url) => {
    const bytes = readFileSync(join(description, '..', url));
    return { url, size: String(bytes.length), sha512: createHash('sha512').update(bytes).digest('base64') };
  });
  expect(parseYaml(readFileSync(description, 'utf8'))).toMatchObject({ version, files });
}
