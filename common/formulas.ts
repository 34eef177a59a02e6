// Formulas and powers in one line, as people type them: 10^6, v^2/r, √(L/g).

/** In brackets, unless it is one number or sign, or in brackets already. */
const bracket = (text: string) => (/^[-−–]?(?:[\d.]+|.|\([^()]*\))$/u.test(text) ? text : `(${text})`);

/** In brackets when it is a sum or the like: a product needs none before the sign that follows. */
function bracketSum(text: string): string {
  const isSum = /[-+−±=×·*/,\s]/.test(text.replace(/\([^()]*\)/g, ''));
  return isSum ? bracket(text) : text;
}

/** Primes, degrees and accents are no exponents. */
const raise = (text: string) => (/^[′″'*°∘^~˜¯‾→˙¨]*$/.test(text) ? text : `^${bracket(text)}`);
const lower = (text: string) => text && `_${bracket(text)}`;

/** Raised text within a line. Numbers, letters and what is reckoned from them are powers; "[1]", "th" and "2+" are not. */
export function writeRaised(text: string): string {
  const power = text.trimEnd(); // a blank behind it is often raised, too
  const isPower = /^[-+−–]?[\da-zα-ω.]+(?:[-+−–×·*/][\da-zα-ω.]+)*$/i.test(power) && !/^[a-z]{2,}$/i.test(power);
  return isPower ? raise(power) + text.slice(power.length) : text;
}

/** Parts in a row. A blank ends a fraction or an exponent, or the next part would belong to it. */
const join = (parts: string[]) =>
  parts
    .filter(Boolean)
    .map((part, index, row) => {
      const wouldBelong = /[/^_][^-+−±=×·*/^_\s]+$/.test(row[index - 1] ?? '') && /^[\p{L}\d(√]/u.test(part);
      return (wouldBelong ? ' ' : '') + part;
    })
    .join('');

type Signs = Record<string, string>;
/** Writes an element from the texts of those in it and the signs that Word names in its properties. */
type Writer = (parts: string[], signs: Signs) => string;

const fraction: Writer = ([above = '', below = '']) => `${bracketSum(above)}/${bracket(below)}`;
const raised: Writer = ([text = '', above = '']) => bracketSum(text) + raise(above);
const lowered: Writer = ([text = '', below = '']) => text + lower(below);
const both: Writer = ([text = '', below = '', above = '']) => text + lower(below) + raise(above);
const root = (text: string, degree = '') => (degree ? `${bracket(text)}^(1/${bracket(degree)})` : `√${bracket(text)}`);
const row: Writer = (cells) => cells.join(', ');
const rows: Writer = (lines) => lines.join('; ');

/** The elements of Word's formulas and, behind them, those of web pages. Any other is its parts in a row. */
const WRITERS = new Map<string, Writer>(
  Object.entries({
    f: (parts, { type }) => (type === 'noBar' ? rows(parts, {}) : fraction(parts, {})),
    sSup: raised,
    sSub: lowered,
    sSubSup: both,
    limLow: lowered,
    limUpp: raised,
    rad: ([degree, text = '']) => root(text, degree),
    nary: ([below = '', above = '', text = ''], { chr = '∫' }) => `${both([chr, below, above], {})} ${text}`,
    func: ([name, text]) => `${name} ${text}`,
    acc: ([text = ''], { chr = '\u0302' }) => text + chr,
    bar: ([text = '']) => `${text}\u0305`,
    d: (parts, { begChr = '(', sepChr = '|', endChr = ')' }) => begChr + parts.join(sepChr) + endChr,
    mr: row,
    m: rows,
    eqArr: rows,
    br: () => '\n',

    mfrac: fraction,
    msup: raised,
    msub: lowered,
    msubsup: both,
    mover: raised,
    munder: lowered,
    munderover: both,
    msqrt: (parts) => root(join(parts)),
    mroot: ([text = '', degree]) => root(text, degree),
    mtr: row,
    mtable: rows,
    annotation: () => '',
    'annotation-xml': () => '',
  }),
);

const TAG_OR_TEXT = /<(\/?)(?:\w+:)?([\w-]+)(?![\w-])([^<>]*?)(\/?)>|[^<]+/g;

/** A formula in the markup of Word or of a web page as one line, in which character references stay as they are. */
export function writeFormula(markup: string): string {
  return writeElement('', markup.matchAll(TAG_OR_TEXT), {});
}

/** Writes an element that has begun. What its properties name goes to the element that they belong to. */
function writeElement(name: string, rest: Iterator<RegExpMatchArray>, ownersSigns: Signs): string {
  const isProperties = name.endsWith('Pr');
  const signs = isProperties ? ownersSigns : {};
  const parts: string[] = [];
  for (let next = rest.next(); !next.done; next = rest.next()) {
    const [text, isEnd, child, attributes = '', isEmpty] = next.value;
    if (isEnd) break;
    if (!child) {
      if (text.trim()) parts.push(text);
      continue;
    }
    const written = writeElement(child, isEmpty ? [].values() : rest, signs);
    if (isProperties) signs[child] = /val="([^"]*)"/.exec(attributes)?.[1] ?? '';
    else if (!child.endsWith('Pr')) parts.push(written);
  }
  return (WRITERS.get(name) ?? join)(parts, signs);
}
