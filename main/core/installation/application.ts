import { existsSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { readEnvironment } from './environment';

let root: string | undefined;

/** The folder that holds `package.json`, `resources` and `build`: the project, or a packaged application. */
export function applicationRoot(): string {
  if (root) return root;
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, 'package.json'))) folder = dirname(folder);
  root = folder;
  return root;
}

/** Where the skills lie that come with the application. */
export function bundledSkillsDir(): string {
  return readEnvironment('TRELLISK_SKILLS') || join(applicationRoot(), 'resources', 'bundled-skills');
}

/** Three numbers, from `package.json` alone. */
export function applicationVersion(): string {
  return (JSON.parse(readFileSync(join(applicationRoot(), 'package.json'), 'utf8')) as { version: string }).version;
}

/** The built file of a source named `<name>.worker.ts`, to be run in a thread or process of its own. */
export function workerFile(name: string): string {
  return join(applicationRoot(), 'build', 'main', `${name}.worker.js`);
}
