// A copy of the project that a test may brand, build and release: all of these rewrite its files.
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { copyFileSync, existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, symlinkSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { text } from 'node:stream/consumers';
import { root } from '../application';

type Variables = Record<string, string | undefined>;

interface ScriptEnd {
  code: number | null;
  stdout: string;
  stderr: string;
}

export interface ProjectCopy {
  path(...parts: string[]): string;
  /** Runs Node.js in the copy, as in `node(['scripts/gen-icon.mjs'])`. */
  node(args: string[], env?: Variables): Promise<ScriptEnd>;
  /** The same for a step that has to succeed; answers what it has printed. */
  run(args: string[], env?: Variables): Promise<string>;
  /** Builds dist/ as a trial build. Answers the `program` for `startApplication` and `startSignedIn`. */
  build(): Promise<string>;
  remove(): void;
}

/** What the scripts need that build nothing. */
export const SCRIPTS_ONLY = ['scripts', 'package.json', 'package-lock.json', 'installer.yml', 'resources/*.json'];

/** The least that `scripts/inject-build-params.mjs` asks for, but for the icon. */
export const BRAND = {
  BUILD_ID: 'build-1',
  APP_NAME: '织梦 Studio 2',
  DOMAIN: 'https://www.zhimeng.example/',
  API_DOMAIN: 'https://api.zhimeng.example//',
  PLATFORM: 'mac',
};

/** Copies the files that git tracks or would track, or only those of the given paths. */
export function copyProject(paths: string[] = []): ProjectCopy {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-副本 '));
  const path = (...parts: string[]) => join(folder, ...parts);
  const listed = execFileSync('git', ['ls-files', '-z', '-co', '--exclude-standard', ...paths], { cwd: root });
  for (const file of String(listed).split('\0')) {
    if (!file || !existsSync(join(root, file))) continue;
    mkdirSync(dirname(path(file)), { recursive: true });
    copyFileSync(join(root, file), path(file));
  }
  linkPackages(path('node_modules'));

  async function node(args: string[], env: Variables = {}): Promise<ScriptEnd> {
    // The test runner's NODE_ENV would make the pages a development build.
    const child = spawn(process.execPath, args, { cwd: folder, env: { ...process.env, NODE_ENV: undefined, ...env } });
    const [stdout, stderr, [code]] = await Promise.all([text(child.stdout), text(child.stderr), once(child, 'close')]);
    return { code, stdout, stderr };
  }
  async function run(args: string[], env?: Variables): Promise<string> {
    const { code, stdout, stderr } = await node(args, env);
    if (code !== 0) throw new Error(`${args[0]} ended with ${code}:\n${stdout}${stderr}`);
    return stdout;
  }
  async function build(): Promise<string> {
    await run(['scripts/package.mjs', '--trial']);
    return path('dist');
  }
  return { path, node, run, build, remove: () => rmSync(folder, { recursive: true, force: true }) };
}

/** One by one, so that nothing that happens to the copy's folder reaches the project's. */
function linkPackages(folder: string) {
  const installed = join(root, 'node_modules');
  mkdirSync(folder);
  for (const name of readdirSync(installed)) {
    if (!name.startsWith('.')) symlinkSync(join(installed, name), join(folder, name));
  }
  copyFileSync(join(installed, '.trellisk-setup'), join(folder, '.trellisk-setup'));
}
