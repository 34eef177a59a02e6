// Builds what is stale: the back end, the pages, the stand-in cloud and the command-line tools of the shipped skills.
import { createHash } from 'node:crypto';
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from './setup.mjs';
import { watForEsbuild } from './wat.mjs';

export const backEnd = {
  bundle: true,
  platform: 'node',
  target: 'node20',
  format: 'esm',
  packages: 'external',
  sourcemap: 'linked',
  logLevel: 'warning',
  absWorkingDir: root,
  plugins: [watForEsbuild],
};

function filesBelow(folder, found = []) {
  const full = join(root, folder);
  if (statSync(full).isFile()) return [...found, folder];
  for (const entry of readdirSync(full, { withFileTypes: true })) {
    const path = `${folder}/${entry.name}`;
    if (entry.isDirectory()) filesBelow(path, found);
    else if (!path.endsWith('.test.ts')) found.push(path);
  }
  return found;
}

/** Every `*.worker.ts` of the back end runs in a thread or process of its own and becomes a file of its own. */
function workerEntries() {
  const entries = filesBelow('main').filter((path) => path.endsWith('.worker.ts'));
  return Object.fromEntries(entries.map((path) => [path.slice(path.lastIndexOf('/') + 1, -3), path]));
}

const targets = {
  main: {
    sources: ['main', 'bridge', 'common', 'desktop'],
    async build({ packaged, trial, into = '.' }) {
      const { build } = await import('esbuild');
      await build({
        ...backEnd,
        entryPoints: { start: 'main/start.ts', ...workerEntries() },
        outdir: `${into}/build/main`,
        splitting: true,
        chunkNames: 'chunks/[name]-[hash]',
        define: { __PACKAGED__: String(Boolean(packaged)), __TRIAL__: String(Boolean(trial)) },
        minifySyntax: true,
      });
    },
  },
  pages: {
    sources: ['renderer', 'bridge', 'common', 'vite.config.ts', 'resources/config.json'],
    async build() {
      const [{ build: bundle }, { build: buildPages }] = await Promise.all([import('esbuild'), import('vite')]);
      await buildPages({ root: join(root, 'renderer'), configFile: join(root, 'vite.config.ts'), logLevel: 'warn' });
      await buildBridgeScript(bundle);
    },
  },
  cloud: {
    sources: ['cloud-standin', 'common'],
    async build() {
      const { build } = await import('esbuild');
      await build({ ...backEnd, entryPoints: { cli: 'cloud-standin/cli.ts' }, outdir: 'build/cloud', splitting: true });
    },
  },
  skills: {
    sources: ['skills', 'common'],
    async build() {
      const { buildSkills } = await import('../skills/build.mjs');
      await buildSkills(root);
    },
  },
};

/** The classic script that stands first in every page and publishes its globals. */
async function buildBridgeScript(bundle) {
  await bundle({
    entryPoints: [join(root, 'bridge/page/publish.ts')],
    outfile: join(root, 'build/pages/bridge.js'),
    bundle: true,
    format: 'iife',
    globalName: 'trelliskBridge',
    target: 'es2022',
    minify: true,
    logLevel: 'warning',
  });
}

function digestOf(target) {
  const digest = createHash('sha256');
  for (const path of [...target.sources, 'package-lock.json', 'scripts/build.mjs'].flatMap((source) =>
    filesBelow(source),
  )) {
    const { size, mtimeMs } = statSync(join(root, path));
    digest.update(`${path} ${size} ${mtimeMs}\n`);
  }
  return digest.digest('hex');
}

/**
 * Builds the named targets, each only when a source has changed since it was built. With `into` the back end goes to
 * another folder, always anew.
 */
export async function build(names = Object.keys(targets), options = {}) {
  const stamps = join(root, 'build/stamps');
  mkdirSync(stamps, { recursive: true });
  await Promise.all(
    names.map(async (name) => {
      const target = targets[name];
      if (options.into) return target.build(options);
      const digest = digestOf(target);
      const stamp = join(stamps, name);
      if (existsSync(stamp) && readFileSync(stamp, 'utf8') === digest) return;
      rmSync(stamp, { force: true });
      console.log(`Building ${name} …`);
      await target.build(options);
      writeFileSync(stamp, digest);
    }),
  );
}
