import type { Edit } from './edits';
import { mergeStyles, propertyOf } from './styles';
import {
  type Attribute,
  attributesOf,
  attributeValue,
  closingIndex,
  newAttribute,
  type Tag,
  tagsOf,
  without,
  writeAttributes,
} from './svg';
import { isBlank, type Line, linesOf, type Piece, piecesOf } from './textLines';

/** What a line made of one tspan takes over from it. */
const TEXT_STYLE_ATTRS = [
  'font-family',
  'font-size',
  'font-weight',
  'font-style',
  'font-variant',
  'font-stretch',
  'letter-spacing',
  'word-spacing',
  'kerning',
  'text-anchor',
  'text-decoration',
  'dominant-baseline',
  'writing-mode',
  'direction',
  'fill',
  'fill-opacity',
  'stroke',
  'stroke-width',
  'stroke-opacity',
  'opacity',
  'paint-order',
  'transform',
  'clip-path',
  'filter',
];

const POSITION: ReadonlySet<string> = new Set(['x', 'y', 'dx', 'dy']);

/** What a text takes over from the elements around it and decides how its lines are written. */
interface Context {
  anchor: string;
  keepsBlanks: boolean;
}

function contextWithin(outer: Context, attributes: Attribute[]): Context {
  const blanks = propertyOf(attributes, 'white-space') ?? attributeValue(attributes, 'xml:space');
  return {
    anchor: propertyOf(attributes, 'text-anchor') ?? outer.anchor,
    keepsBlanks: blanks === undefined ? outer.keepsBlanks : /^(?:pre|break)/.test(blanks),
  };
}

/** A position with up to six decimals. */
function fmtNum(value: number): string {
  const whole = Math.round(value);
  return String(Math.abs(value - whole) < 0.000001 ? whole : Number(value.toFixed(6)));
}

/** Whether a tspan has what means something else, or nothing, on a text element. */
function needsItsText(tspan: Attribute[], text: Attribute[]): boolean {
  const hasRelativeSize = /(?:em|%|er)$/.test(propertyOf(tspan, 'font-size') ?? '');
  const multipliesOpacity = [tspan, text].every((attributes) => propertyOf(attributes, 'opacity') !== undefined);
  const isOfTspansOnly = ({ name }: Attribute) => /^(?:xml:space|textLength|rotate|baseline-shift)$/.test(name);
  return hasRelativeSize || multipliesOpacity || tspan.some(isOfTspansOnly);
}

/** The attributes of a text element that stands for its one tspan as well. */
function mergeAttributes(text: Attribute[], tspan: Attribute[]): Attribute[] {
  const taken = TEXT_STYLE_ATTRS.flatMap((name) => tspan.find((attribute) => attribute.name === name) ?? []);
  const names = taken.map(({ name }) => name);
  const style = mergeStyles(text, tspan, names);
  const kept = without(text, new Set([...POSITION, 'style', ...names]));
  return [...kept, ...(style ? [newAttribute('style', style)] : []), ...taken];
}

/**
 * Ends a line behind its last character that shows. White space before the next line counts for the place of a centred
 * or right-aligned line, so there it stays as a no-break space, in the font that it had.
 */
function endLine(pieces: Piece[], countsBlank: boolean): Piece[] {
  let last = pieces.length - 1;
  while (last > 0 && isBlank((pieces[last] as Piece).content)) last -= 1;
  const shown = pieces.slice(0, last);
  const final = pieces[last] as Piece;
  const content = final.content.replace(/[ \t\r\n]+$/, '');
  const hasBlank = last < pieces.length - 1 || content !== final.content;
  if (!countsBlank || !hasBlank) return [...shown, final];
  const isOtherFont = final.attributes?.some(({ name }) => /^(?:font|letter|word|style$)/.test(name));
  if (isOtherFont) return [...shown, { ...final, content }, { content: '&#160;' }];
  return [...shown, { ...final, content: `${content}&#160;` }];
}

function writeLine({ x, y, pieces }: Line, text: Attribute[]): string {
  const place = [newAttribute('x', fmtNum(x)), newAttribute('y', fmtNum(y))];
  const [first, ...others] = pieces;
  if (first?.attributes && !others.length && !needsItsText(first.attributes, text)) {
    return `<text${writeAttributes([...place, ...mergeAttributes(text, first.attributes)])}>${first.content}</text>`;
  }
  const written = pieces.map(({ attributes, content }, index) => {
    if (!attributes) return content;
    return `<tspan${writeAttributes(index ? attributes : without(attributes, POSITION))}>${content}</tspan>`;
  });
  return `<text${writeAttributes([...place, ...without(text, POSITION)])}>${written.join('')}</text>`;
}

/** A text's lines as text elements of their own; nothing when it has to stay as it is. */
function flattenText(text: Attribute[], content: string, outer: Context): string | undefined {
  const pieces = piecesOf(content.replace(/<!--[\s\S]*?-->/g, ''));
  const isSpreadOut = text.some(
    ({ name, value }) => name === 'textLength' || (/^d[xy]$/.test(name) && /\d[\s,]+\S/.test(value)),
  );
  const lines = pieces && !isSpreadOut && linesOf(text, pieces);
  if (!lines) return undefined;
  const context = contextWithin(outer, text);
  return lines
    .map((line, index) => {
      const { anchor, keepsBlanks } = contextWithin(context, line.pieces[0]?.attributes ?? []);
      const countsBlank = index < lines.length - 1 && anchor !== 'start' && !keepsBlanks;
      return writeLine({ ...line, pieces: endLine(line.pieces, countsBlank) }, text);
    })
    .join('\n');
}

/** Turns texts whose lines are positioned tspans into one text element for each line. */
export function flattenTspanInSvg(page: string): Edit[] {
  const edits: Edit[] = [];
  const tags = [...tagsOf(page)];
  const contexts: Context[] = [{ anchor: 'start', keepsBlanks: false }];
  for (let index = 0; index < tags.length; index += 1) {
    const { name, kind, start, end } = tags[index] as Tag;
    const context = contexts[contexts.length - 1] as Context;
    const closingAt = name === 'text' && kind === 'start' ? closingIndex(tags, index) : undefined;
    if (closingAt !== undefined) {
      const closing = tags[closingAt] as Tag;
      const text = flattenText(attributesOf(page.slice(start, end)), page.slice(end, closing.start), context);
      if (text !== undefined) edits.push({ start, end: closing.end, text });
      index = closingAt;
    } else if (kind === 'start') {
      contexts.push(contextWithin(context, attributesOf(page.slice(start, end))));
    } else if (kind === 'end' && contexts.length > 1) {
      contexts.pop();
    }
  }
  return edits;
}
