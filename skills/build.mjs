// Builds what the shipped skills need from the sources in this folder into resources/bundled-skills/.
import { cpSync, readdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { build } from 'esbuild';
import { buildTemplates } from './deckwright/drawing/templates.mjs';
import { buildIcons } from './deckwright/icons.mjs';

export { buildIcons };

const sources = fileURLToPath(new URL('deckwright/tools/', import.meta.url));
const content = fileURLToPath(new URL('deckwright/content/', import.meta.url));

/** Every file of `tools/` becomes one program of the same name and sub-folder that needs no package. */
function toolEntries(folder = '') {
  return readdirSync(join(sources, folder), { withFileTypes: true }).flatMap((entry) => {
    const path = folder ? `${folder}/${entry.name}` : entry.name;
    if (entry.isDirectory()) return toolEntries(path);
    return entry.name.endsWith('.ts') && !entry.name.endsWith('.test.ts') ? [path] : [];
  });
}

/** Builds the tools into the `scripts` folder of the given skill folder. */
export async function buildTools(skillFolder) {
  await build({
    absWorkingDir: sources,
    entryPoints: toolEntries(),
    outbase: sources,
    outdir: join(skillFolder, 'scripts'),
    // the installed copy may lie below a package.json that turns .js files into ES modules
    outExtension: { '.js': '.cjs' },
    bundle: true,
    platform: 'node',
    target: 'node16',
    format: 'cjs',
    logLevel: 'warning',
  });
}

/** Brings the texts and converters, as they are written, into the given skill folder. */
export function copyContent(skillFolder) {
  cpSync(content, skillFolder, { recursive: true, filter: (path) => !path.endsWith('__pycache__') });
}

export async function buildSkills(root) {
  const deckwright = join(root, 'resources/bundled-skills/deckwright');
  rmSync(deckwright, { recursive: true, force: true });
  copyContent(deckwright);
  buildTemplates(deckwright);
  await Promise.all([buildTools(deckwright), buildIcons(deckwright)]);
}
