// Makes the three icon libraries of the skill from the packages that draw them.
import { copyFileSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join } from 'node:path';

const require = createRequire(import.meta.url);
const packageFolder = (name) => dirname(require.resolve(`${name}/package.json`));

const FILLED = 'fill="currentColor"';
const STROKED = 'fill="none" stroke="currentColor"';
// stands on every shape, since a page takes nothing over from an icon's root
const LINE = { 'stroke-width': 2, 'stroke-linecap': 'round', 'stroke-linejoin': 'round' };

const svg = (size, paint, shapes) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 ${size} ${size}" ${paint}>${shapes}</svg>`;

const writeShape = ([name, attributes]) =>
  `<${name}${Object.entries(attributes)
    .map(([key, value]) => ` ${key}="${value}"`)
    .join('')}/>`;

/** The filled icons without "-fill" in their names, and without digits and marks that only look like letters. */
function chunkIcons(folder) {
  const names = readdirSync(join(folder, 'icons')).flatMap((file) => /^(.+)-fill\.svg$/.exec(file)?.[1] ?? []);
  return names
    .filter((name) => !/^(?:\d|cc?|h|p|r)-(?:circle|square)$/.test(name))
    .map((name) => {
      const icon = readFileSync(join(folder, 'icons', `${name}-fill.svg`), 'utf8');
      const shapes = icon.slice(icon.indexOf('>') + 1, icon.lastIndexOf('</svg>')).replace(/\s*\n\s*/g, '');
      return [name === 'house' ? 'home' : name, svg(16, FILLED, shapes)];
    });
}

function filledIcons(folder) {
  const icons = JSON.parse(readFileSync(join(folder, 'tabler-nodes-filled.json'), 'utf8'));
  return Object.entries(icons).map(([name, shapes]) => [name, svg(24, FILLED, shapes.map(writeShape).join(''))]);
}

/**
 * Outline icons, each as one path: faint lines would show a dot wherever two shapes meet. The few with filled parts are
 * left out, since a page draws every shape of an icon alike.
 */
function outlineIcons(folder) {
  const icons = JSON.parse(readFileSync(join(folder, 'tabler-nodes-outline.json'), 'utf8'));
  return Object.entries(icons)
    .filter(([, shapes]) => shapes.every(([, { fill }]) => fill === undefined))
    .map(([name, shapes]) => {
      const lines = shapes.map(([, { d }]) => d).join('');
      return [name, svg(24, STROKED, writeShape(['path', { d: lines, ...LINE }]))];
    });
}

const LIBRARIES = [
  { name: 'chunk', source: 'bootstrap-icons', icons: chunkIcons },
  { name: 'tabler-filled', source: '@tabler/icons', icons: filledIcons },
  { name: 'tabler-outline', source: '@tabler/icons', icons: outlineIcons },
];

/** Writes the libraries, each with its licence, into `templates/icons` of the given skill folder. */
export function buildIcons(skillFolder) {
  for (const { name, source, icons } of LIBRARIES) {
    const library = join(skillFolder, 'templates/icons', name);
    const from = packageFolder(source);
    rmSync(library, { recursive: true, force: true });
    mkdirSync(library, { recursive: true });
    copyFileSync(join(from, 'LICENSE'), join(library, 'LICENSE'));
    for (const [icon, text] of icons(from)) writeFileSync(join(library, `${icon}.svg`), text);
  }
}
