import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Edit } from './edits';
import {
  type Attribute,
  attributesOf,
  attributeValue,
  newAttribute,
  parseFirstNum,
  tagsOf,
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

/** The group gives the colour, so a shape's own paint goes where it is the icon's only one or no paint at all. */
function isReplacedPaint({ name, value }: Attribute): boolean {
  return (name === 'fill' || name === 'stroke') && /^(?:currentColor|none|#[\da-f]{3,6})$/i.test(value);
}

function extractShapeElements(icon: string): string[] {
  return [...tagsOf(icon)]
    .filter(({ name, kind }) => kind !== 'end' && SHAPES.has(name))
    .map(({ name, start, end }) => {
      const attributes = attributesOf(icon.slice(start, end)).filter((attribute) => !isReplacedPaint(attribute));
      return `<${name}${writeAttributes(attributes)}/>`;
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
  const shapes = extractShapeElements(icon);
  if (!shapes.length) return undefined;

  const baseSize = Number(/viewBox=["']0 0 ([\d.]+)/.exec(icon)?.[1]) || found.baseSize;
  const length = (name: string, absent: number) => parseFirstNum(attributeValue(placeholder, name)) ?? absent;
  const place = [length('x', 0), length('y', 0)] as const;
  const scale = [length('width', baseSize) / baseSize, length('height', baseSize) / baseSize] as const;
  if ([...place, ...scale].some(Number.isNaN)) return undefined;

  const colour = placeholder.find(({ name }) => name === 'fill')?.quoted ?? '"#000000"';
  const isStroked = icon.includes('stroke="currentColor"') && icon.includes('fill="none"');
  const paint = isStroked ? `fill="none" stroke=${colour}` : `fill=${colour}`;
  const transform = writeAttributes([newAttribute('transform', transformOf(...place, ...scale))]);
  return [
    `<!-- icon: ${iconName.replace(/--+/g, '-')} -->`, // two hyphens would end the comment
    `  <g${transform} ${paint}>`,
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
