/*
 * Builds the configuration in layers of which the later win: defaults, the first config file that
 * parses, addresses from the environment, and last the icon, which replaces whatever the file said
 * about it. One result is kept for the process, while a direct load reads the disk again and
 * leaves the kept one alone.
 */
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { cloudAddresses, DEFAULT_CONFIG, type RuntimeConfig } from '#common/installation/runtimeConfig';
import { applicationRoot } from './application';
import { isPackaged, readEnvironment } from './environment';

let current: RuntimeConfig | undefined;

/** The configuration of this process: what `config.json` said at the start. */
export function getRuntimeConfig(): RuntimeConfig {
  current ??= loadRuntimeConfig();
  return current;
}

/** Reads the configuration anew, as every load of a page does. */
export function loadRuntimeConfig(): RuntimeConfig {
  const cloud = readEnvironment('TRELLISK_CLOUD');
  // Spreading `undefined` or an empty string adds no keys, so a missing file or variable leaves
  // the lower layers as they are.
  return {
    ...DEFAULT_CONFIG,
    ...tryLoadConfig(),
    ...(cloud && cloudAddresses(cloud)),
    iconDataUrl: tryLoadIconDataUrl(),
  };
}

/** Where a shipped resource file is looked for, in order. */
function candidatePathsFor(fileName: string, extraPaths: string[] = []): string[] {
  const root = applicationRoot();
  return [
    ...(isPackaged() ? [join(root, 'resources', fileName)] : []),
    join(process.cwd(), 'resources', fileName),
    join(root, 'resources', fileName),
    join(root, '..', 'resources', fileName),
    ...extraPaths,
  ];
}

function tryLoadConfig(): Partial<RuntimeConfig> | undefined {
  return firstReadable(candidatePathsFor('config.json'), 'parse error', (path) =>
    JSON.parse(readFileSync(path, 'utf8')),
  );
}

function tryLoadIconDataUrl(): string {
  // These come after all `resources` folders, so a shipped icon wins over one in `build`.
  const builtIcons = [process.cwd(), applicationRoot(), join(applicationRoot(), '..')].map((folder) =>
    join(folder, 'build', 'icon.png'),
  );
  const readIcon = (path: string) => `data:image/png;base64,${readFileSync(path, 'base64')}`;
  return firstReadable(candidatePathsFor('icon.png', builtIcons), 'icon read error', readIcon) ?? '';
}

function firstReadable<T>(paths: string[], complaint: string, read: (path: string) => T): T | undefined {
  for (const path of paths) {
    if (!existsSync(path)) continue;
    // A failure costs only this path: it is logged and the next one gets its turn. Files are not
    // merged.
    try {
      return read(path);
    } catch (error) {
      console.error(`[runtime-config] ${complaint} at`, path, error);
    }
  }
  return undefined;
}
