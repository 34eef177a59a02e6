import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Edit } from './edits';
import { propertyOf } from './styles';
import {
  type Attribute,
  attributesOf,
  attributeValue,
  newAttribute,
  parseFirstNum,
  tagsOf,
  withAttribute,
  writeAttributes,
} from './svg';

/** The design size of each library, for icons without a usable viewBox. */
const ICON_BASE_SIZES: ReadonlyMap<string, number> = new Map([
  ['chunk', 16],
  ['tabler-filled', 24],
  ['tabler-outline', 24],
]);

const SHAPES: ReadonlySet<string> = new Set(['path', 'circle', 'rect', 'line', 'polyline', 'polygon', 'ellipse']);

/** Finds the file of "<library>/<icon>" or of a bare icon name, and the size its library is designed for. */
function resolveIconPath(iconName: string, iconFolder: string): { path: string; baseSize: number } | undefined {
  const [library, icon] = iconName.split('/') as [string, string?];
  if (iconName.includes('\\') || (library === '..' && icon !== undefined)) return undefined;
  if (icon !== undefined) {
    return { path: join(iconFolder, library, `${icon}.svg`), baseSize: ICON_BASE_SIZES.get(library) ?? 24 };
  }
  const inChunk = join(iconFolder, 'chunk', `${iconName}.svg`);
  return { path: existsSync(inChunk) ? inChunk : join(iconFolder, `${iconName}.svg`), baseSize: 16 };
}

/** What a placeholder can set for its icon; the group around the shapes hands it on to them. */
const PAINT = ['fill', 'fill-opacity', 'stroke', 'stroke-opacity', 'stroke-width'] as const;

/** The paint of an icon's group. Without a `stroke`, `fill` is the colour of an outline icon's lines. */
function paintOf(placeholder: Attribute[], isOutline: boolean): Map<string, string> {
  const paint = new Map<string, string>([['fill', isOutline ? 'none' : '#000000']]);
  const meansLines = isOutline && propertyOf(placeholder, 'stroke') === undefined;
  if (meansLines) paint.set('stroke', '#000000');
  for (const name of PAINT) {
    const value = propertyOf(placeholder, name);
    if (value !== undefined) paint.set(meansLines ? name.replace('fill', 'stroke') : name, value);
  }
  return paint;
}

/**
 * Whether a shape's own attribute gives way to the group's. Its colour does where it is the icon's only one or no colour
 * at all.
 */
function isReplaced({ name, value }: Attribute, paint: ReadonlyMap<string, string>): boolean {
  if (name === 'fill' || name === 'stroke') return /^(?:currentColor|none|#[\da-f]{3,6})$/i.test(value);
  return paint.has(name);
}

function extractShapeElements(icon: string, paint: ReadonlyMap<string, string>, opacity?: string): string[] {
  return [...tagsOf(icon)]
    .filter(({ name, kind }) => kind !== 'end' && SHAPES.has(name))
    .map(({ name, start, end }) => {
      const own = attributesOf(icon.slice(start, end)).filter((attribute) => !isReplaced(attribute, paint));
      // on a group it would get lost in some programs
      const shown = opacity === undefined ? own : withAttribute(own, newAttribute('opacity', opacity));
      return `<${name}${writeAttributes(shown)}/>`;
    });
}

function transformOf(x: number, y: number, scaleX: number, scaleY: number): string {
  const isSame = (a: number, b: number) => Math.abs(a - b) < 0.000001;
  const place = `translate(${x}, ${y})`;
  if (isSame(scaleX, 1) && isSame(scaleY, 1)) return place;
  return isSame(scaleX, scaleY) ? `${place} scale(${scaleX})` : `${place} scale(${scaleX}, ${scaleY})`;
}

/** The drawing that takes a placeholder's place; nothing when the icon can't be drawn there. */
function drawIcon(placeholder: Attribute[], iconFolder: string): string | undefined {
  const iconName = attributeValue(placeholder, 'data-icon');
  const found = iconName && resolveIconPath(iconName, iconFolder);
  if (!found || !existsSync(found.path)) return undefined;
  const icon = readFileSync(found.path, 'utf8');
  const isOutline = icon.includes('stroke="currentColor"') && icon.includes('fill="none"');
  const paint = paintOf(placeholder, isOutline);
  const shapes = extractShapeElements(icon, paint, propertyOf(placeholder, 'opacity'));
  if (!shapes.length) return undefined;

  const baseSize = Number(/viewBox=["']0 0 ([\d.]+)/.exec(icon)?.[1]) || found.baseSize;
  const length = (name: string, absent: number) => parseFirstNum(attributeValue(placeholder, name)) ?? absent;
  const place = [length('x', 0), length('y', 0)] as const;
  const scale = [length('width', baseSize) / baseSize, length('height', baseSize) / baseSize] as const;
  if ([...place, ...scale].some(Number.isNaN)) return undefined;

  const transform = [attributeValue(placeholder, 'transform') ?? '', transformOf(...place, ...scale)].join(' ').trim();
  const group = [['transform', transform], ...paint].map(([name = '', value = '']) => newAttribute(name, value));
  return [
    `<!-- icon: ${iconName.replace(/--+/g, '-')} -->`, // two hyphens would end the comment
    `  <g${writeAttributes(group)}>`,
    ...shapes.map((shape) => `    ${shape}`),
    '  </g>',
  ].join('\n');
}

/** Replaces a page's icon placeholders by their drawings. */
export function embedIconsInFile(page: string, iconFolder: string): Edit[] {
  const edits: Edit[] = [];
  for (const { name, kind, start, end } of tagsOf(page)) {
    if (name !== 'use' || kind !== 'empty') continue;
    const text = drawIcon(attributesOf(page.slice(start, end)), iconFolder);
    if (text) edits.push({ start, end, text });
  }
  return edits;
}
