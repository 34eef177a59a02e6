/*
 * Gives an edit that puts a path in place of a rect with a positive radius and area. The numbers
 * are read and checked first, then the outline is drawn clockwise from the top left; a rect that
 * fails a check gets no edit.
 */
import type { Edit } from './edits';
import { attributesOf, attributeValue, newAttribute, parseFirstNum, tagsOf, without, writeAttributes } from './svg';

const REPLACED: ReadonlySet<string> = new Set(['x', 'y', 'width', 'height', 'rx', 'ry', 'd']);

function rectToRoundedPath(x: number, y: number, width: number, height: number, rx: number, ry: number): string {
  // Radii stop at half a side, so opposite corners never overlap: 100 by 40 with radii of 30 gives
  // 30 and 20, and the upright sides shrink to nothing.
  const radiusX = Math.min(rx, width / 2);
  const radiusY = Math.min(ry, height / 2);
  const number = (value: number) => value.toFixed(2).replace(/\.00$/, '');
  const arcTo = (toX: number, toY: number) =>
    `A${number(radiusX)},${number(radiusY)} 0 0 1 ${number(toX)},${number(toY)}`;
  const [left, right] = [x + radiusX, x + width - radiusX];
  const [top, bottom] = [y + radiusY, y + height - radiusY];
  return [
    `M${number(left)},${number(y)}`,
    `H${number(right)}`,
    arcTo(x + width, top),
    `V${number(bottom)}`,
    arcTo(right, y + height),
    `H${number(left)}`,
    arcTo(x, bottom),
    `V${number(top)}`,
    arcTo(left, y),
    'Z',
  ].join(' ');
}

function toPath(rect: string): string | undefined {
  const attributes = attributesOf(rect);
  const length = (name: string) => parseFirstNum(attributeValue(attributes, name)) ?? 0;
  const [rx, ry] = [length('rx'), length('ry')];
  // A radius that is missing or not positive takes the other's value, so rx="8" alone rounds by 8
  // both ways.
  const radii = [rx <= 0 ? ry : rx, ry <= 0 ? rx : ry] as const;
  const [x, y, width, height] = [length('x'), length('y'), length('width'), length('height')];
  // NaN marks a unit other than pixels. It needs its own test, as the comparisons below are false
  // for NaN and would let it pass.
  if ([x, y, width, height, ...radii].some(Number.isNaN)) return undefined;
  if (Math.max(...radii) <= 0 || width <= 0 || height <= 0) return undefined;
  const path = [newAttribute('d', rectToRoundedPath(x, y, width, height, ...radii)), ...without(attributes, REPLACED)];
  return `<path${writeAttributes(path)}/>`;
}

/** Turns a page's rounded rectangles into paths, whose corners survive when a program takes the drawing apart. */
export function processRoundedRects(page: string): Edit[] {
  const edits: Edit[] = [];
  for (const { name, kind, start, end } of tagsOf(page)) {
    if (name !== 'rect' || kind === 'end') continue;
    // A start tag counts only with its end tag directly behind it, so a rect that holds anything,
    // even white space, stays.
    const closing = kind === 'empty' ? '' : /^<\/rect\s*>/.exec(page.slice(end, end + 20))?.[0];
    const text = closing === undefined ? undefined : toPath(page.slice(start, end));
    if (text) edits.push({ start, end: end + (closing ?? '').length, text });
  }
  return edits;
}
