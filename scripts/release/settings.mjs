// What a release is made with: installer.yml, checked against the build that it is to pack.
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { isApplicationId } from '../brand/parameters.mjs';
import { INDENT, ymlRead } from '../brand/yml.mjs';
import { Refusal, readJson } from '../common.mjs';

/** Names become file names on both systems, and texts of the setup program's script. */
const isName = (text) => /^[^\\/:*?"<>|$]+$/.test(text);

export function readSettings(file, dist) {
  const text = readFileSync(file, 'utf8');
  function read(key, indent, isFit) {
    const value = ymlRead(text, key, indent).replaceAll('\t', ' ').trim();
    if (!isFit(value)) throw new Refusal(`Give "${key}" in installer.yml another value: "${value}" cannot be used.`);
    return value;
  }
  const settings = {
    appId: read('appId', '', isApplicationId),
    productName: read('productName', '', isName),
    executableName: read('executableName', INDENT, (name) => /^[\w-]+$/.test(name)),
    shortcutName: read('shortcutName', INDENT, isName),
    uninstallDisplayName: read('uninstallDisplayName', INDENT, isName),
    compression: read('compression', INDENT, (name) => ['lzma', 'zlib'].includes(name)),
    version: readJson(join(dist, 'package.json')).version,
    icon: readFileSync(join(dist, 'resources/icon.png')),
  };
  const config = readJson(join(dist, 'resources/config.json'));
  requireSame('update address', ymlRead(text, 'url', INDENT), config.updateUrl);
  requireSame('application id', settings.appId, config.appId);
  return settings;
}

function requireSame(what, wanted, built) {
  if (wanted === built) return;
  throw new Refusal(
    `The ${what} is ${wanted} in installer.yml but ${built} in dist/resources/config.json: ` +
      'run scripts/inject-build-params.mjs, which writes both, and then "npm run build" again.',
  );
}
