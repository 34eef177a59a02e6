import { xmlEsc } from '../pptx/xml';
import type { Edit } from './edits';
import { mergeStyles, propertyOf } from './styles';
import { type Attribute, newAttribute, without, writeAttributes } from './svg';
import { isBlank, type Line, linesOf, type Piece, piecesOf } from './textLines';
import { type Context, contextWithin, textsOf } from './texts';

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

/** A text's lines as text elements of their own; nothing when it has to stay one element. */
function flattenText(text: Attribute[], content: string, context: Context): string | undefined {
  const pieces = piecesOf(content.replace(/<!--[\s\S]*?-->/g, ''));
  const isSpreadOut = text.some(
    ({ name, value }) => name === 'textLength' || (/^d[xy]$/.test(name) && /\d[\s,]+\S/.test(value)),
  );
  const lines = pieces && !isSpreadOut && linesOf(text, pieces);
  if (!lines) return undefined;
  return lines
    .map((line, index) => {
      const { anchor, keepsBlanks } = contextWithin(context, line.pieces[0]?.attributes ?? []);
      const countsBlank = index < lines.length - 1 && anchor !== 'start' && !keepsBlanks;
      return writeLine({ ...line, pieces: endLine(line.pieces, countsBlank) }, text);
    })
    .join('\n');
}

/** Blanks at the beginning of a text or behind a tag, which are those outside of tags in a run of tags and blanks. */
const BLANKS = /(?<=^|>)[ \t\r\n]+/;

/**
 * Writes the blank beside a tspan as a no-break space, since some programs drop it at the ends of an element. What has a
 * place of its own, as every line has, needs none before it.
 */
function holdBlanks(texts: string): string {
  return texts.replace(/(?:<[^!>][^>]*>|[ \t\r\n])+/g, (run, start: number) => {
    const isInside = start > 0 && start + run.length < texts.length;
    const blank = run.search(BLANKS);
    if (!isInside || !run.includes('<') || blank < 0 || /\s[xy]\s*=/.test(run)) return run;
    return `${run.slice(0, blank)}&#160;${run.slice(blank).replace(new RegExp(BLANKS, 'g'), '')}`;
  });
}

/** Part of a page without CDATA sections, in which a "<" would pass for the start of a tag. */
function withoutSections(text: string): string {
  return text.replace(/<!\[CDATA\[(.*?)\]\]>/gs, (_, characters: string) => xmlEsc(characters));
}

/** Turns texts whose lines are positioned tspans into one text element for each line. */
export function flattenTspanInSvg(page: string): Edit[] {
  const edits: Edit[] = [];
  for (const { start, contentStart, contentEnd, end, attributes, context } of textsOf(page)) {
    const drawn = page.slice(start, end);
    const content = withoutSections(page.slice(contentStart, contentEnd));
    const flat = flattenText(attributes, content, context) ?? withoutSections(drawn);
    const text = context.keepsBlanks ? flat : holdBlanks(flat);
    if (text !== drawn) edits.push({ start, end, text });
  }
  return edits;
}
