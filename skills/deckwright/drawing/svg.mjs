// Shapes as plain records, and their text. A model learns from the result, so it is written as a person would.

export const SANS = 'Microsoft YaHei, PingFang SC, Arial, sans-serif';

const INHERITED = ['font-size', 'font-weight', 'text-anchor', 'fill', 'fill-opacity', 'stroke', 'stroke-width'];

const round = (number) => Math.round(number * 10) / 10;
const pairs = (points) => points.map((point) => point.map(round).join(',')).join(' ');

export const rect = (x, y, width, height, fill, more) => ({ name: 'rect', x, y, width, height, fill, ...more });
export const circle = (cx, cy, r, fill, more) => ({ name: 'circle', cx, cy, r, fill, ...more });
export const line = (x1, y1, x2, y2, stroke, more) => ({ name: 'line', x1, y1, x2, y2, stroke, ...more });
export const polygon = (points, fill, more) => ({ name: 'polygon', points: pairs(points), fill, ...more });

export const outline = (stroke, width = 1) => ({ stroke, 'stroke-width': width });
export const tint = (opacity) => ({ 'fill-opacity': String(opacity) });
export const DASHED = { 'stroke-dasharray': '6 6' };

export function polyline(points, stroke, width = 3, more = {}) {
  return { name: 'polyline', points: pairs(points), fill: 'none', ...outline(stroke, width), ...more };
}

/** `steps` are the letters and numbers of the path, in lists of any depth. */
export function path(steps, fill, more) {
  const words = steps.flat(2).map((step) => (typeof step === 'number' ? round(step) : step));
  return { name: 'path', d: words.join(' '), fill, ...more };
}

export function icon(name, x, y, size, fill) {
  return { name: 'use', 'data-icon': `tabler-outline/${name}`, x, y, width: size, height: size, fill };
}

export function text(x, y, content, { size, fill, bold, anchor, family }) {
  const font = { 'font-family': family, 'font-size': size, 'font-weight': bold ? 'bold' : undefined };
  return { name: 'text', x, y, ...font, 'text-anchor': anchor, fill, content };
}

/** One text for each line, the first on the given baseline. */
export function lines(x, y, contents, style) {
  return contents.map((content, index) => text(x, y + index * style.size * 1.5, content, style));
}

/** Shapes under a comment; what all of them share is written once, on the group. */
export function group(comment, ...shapes) {
  const children = shapes.flat(4).filter(Boolean);
  const [first] = children;
  // an icon's placeholder takes its colour from nobody
  const isShared = (key) => children.every((child) => child.name !== 'use' && child[key] === first[key]);
  const shared = INHERITED.filter(isShared);
  const cleared = Object.fromEntries(shared.map((key) => [key, undefined]));
  return {
    name: 'g',
    comment,
    ...Object.fromEntries(shared.map((key) => [key, first[key]])),
    children: children.map((child) => ({ ...child, ...cleared })),
  };
}

function write({ name, comment, content, children, ...attributes }, indent) {
  const written = Object.entries(attributes)
    .filter(([, value]) => value !== undefined)
    .map(([key, value]) => ` ${key}="${typeof value === 'number' ? round(value) : value}"`);
  const start = `${comment ? `${indent}<!-- ${comment} -->\n` : ''}${indent}<${name}${written.join('')}`;
  if (children)
    return `${start}>\n${children.map((child) => write(child, `${indent}  `)).join('')}${indent}</${name}>\n`;
  return content === undefined ? `${start}/>\n` : `${start}>${content}</${name}>\n`;
}

export function writePage(ground, ...shapes) {
  const root = { xmlns: 'http://www.w3.org/2000/svg', width: 1280, height: 720, viewBox: '0 0 1280 720' };
  const children = [rect(0, 0, 1280, 720, ground), ...shapes.flat(4).filter(Boolean)];
  return write({ name: 'svg', ...root, 'font-family': SANS, children }, '');
}
