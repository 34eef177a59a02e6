import { propertyOf } from './styles';
import {
  type Attribute,
  attributesOf,
  attributeValue,
  closingIndex,
  parseFirstNum,
  type Tag,
  tagsOf,
  without,
} from './svg';

/** A tspan, or text that stands directly in the text element and has no attributes of its own. */
export interface Piece {
  attributes?: Attribute[];
  content: string;
}

export interface Line {
  x: number;
  y: number;
  pieces: Piece[];
}

/** Whether only white space of the markup is there: a no-break or an ideographic space is a character that shows. */
export function isBlank(text: string): boolean {
  return !/[^ \t\r\n]/.test(text);
}

/** A text's tspans and what stands between them; nothing when it holds other elements. */
export function piecesOf(content: string): Piece[] | undefined {
  const tags = [...tagsOf(content)];
  const pieces: Piece[] = [];
  let position = 0;
  for (let index = 0; index < tags.length; index += 1) {
    const { name, start, end } = tags[index] as Tag;
    const closingAt = closingIndex(tags, index);
    if (name !== 'tspan' || closingAt === undefined) return undefined;
    const closing = tags[closingAt] as Tag;
    pieces.push({ content: content.slice(position, start) });
    pieces.push({ attributes: attributesOf(content.slice(start, end)), content: content.slice(end, closing.start) });
    position = closing.end;
    index = closingAt;
  }
  return [...pieces, { content: content.slice(position) }];
}

/** The baseline behind the start of an element that is reached at `y`. */
function baselineAfter(y: number, attributes: Attribute[], textSize?: number): number {
  const ownY = attributeValue(attributes, 'y');
  if (ownY !== undefined) return parseFirstNum(ownY) ?? y;
  const size = parseFirstNum(propertyOf(attributes, 'font-size')) ?? textSize;
  return y + (parseFirstNum(attributeValue(attributes, 'dy'), size) ?? 0);
}

/** Puts a text's pieces into lines; nothing when none of them starts a line or a position can't be told in pixels. */
export function linesOf(text: Attribute[], pieces: Piece[]): Line[] | undefined {
  const textSize = parseFirstNum(propertyOf(text, 'font-size'));
  const lines: Line[] = [];
  let line: Line | undefined;
  let startsLine = false;
  let x = parseFirstNum(attributeValue(text, 'x')) ?? 0;
  let y = parseFirstNum(attributeValue(text, 'y')) ?? 0;

  for (const piece of pieces) {
    const { attributes = [], content } = piece;
    const has = (name: string) => attributeValue(attributes, name) !== undefined;
    const nextY = baselineAfter(y, attributes, textSize);
    // raised and lowered characters go on behind the text before them; only a step down by a whole line breaks it
    const isShift = line !== undefined && !has('x') && nextY - line.y < (textSize || 16);
    if ((has('x') || has('y') || nextY !== y) && !isShift) {
      startsLine = true;
      line = undefined;
      x = parseFirstNum(attributeValue(attributes, 'x')) ?? x;
    }
    y = nextY;
    if (!line) {
      if (isBlank(content)) continue;
      // the text's own offsets move its first character alone, unless that brings offsets itself
      const isFirst = lines.length === 0;
      if (isFirst && !has('dy')) y = baselineAfter(y, without(text, new Set(['y'])));
      const dx = attributeValue(attributes, 'dx') ?? (isFirst ? attributeValue(text, 'dx') : undefined);
      line = { x: x + (parseFirstNum(dx) ?? 0), y, pieces: [] };
      lines.push(line);
    }
    if (content) line.pieces.push(piece);
    for (const { kind, start, end } of tagsOf(content)) {
      if (kind !== 'end') y = baselineAfter(y, attributesOf(content.slice(start, end)), textSize);
    }
  }
  const isKnown = lines.every((found) => Number.isFinite(found.x) && Number.isFinite(found.y));
  return startsLine && isKnown ? lines : undefined;
}
