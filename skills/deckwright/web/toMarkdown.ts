/*
 * Turns a page's HTML into Markdown by running one string through an ordered list of passes, each
 * taking the previous one's output. Formulas, headings, links, pictures and lists are rewritten
 * while their tags still exist, and the tags left over are then removed. Entities are decoded in
 * the whole text only after that, so an escaped &lt;b&gt; ends up as visible text instead of being
 * dropped as a tag. The last passes tidy line ends, blank lines and stray characters.
 */
import { decode } from 'html-entities';
import { writeFormula, writeRaised } from '#common/formulas';
import { imageAddress } from './images';
import {
  type Element,
  elementsOf,
  pairTags,
  quotedValues,
  removeElements,
  removeTags,
  replaceElements,
  replaceTags,
} from './markup';
import { closeOmitted } from './omittedTags';

type Pass = (text: string, images: ReadonlyMap<string, string>) => string;

const plainText = (markup: string) => removeTags(markup).trim();

/** Wraps the content of elements in marks, which around nothing would be noise. */
function mark(text: string, names: string, marks: string): string {
  // The test uses the text without tags, so an element holding only a picture tag or spaces gets
  // no marks, yet its content is kept.
  return replaceElements(text, names, ({ content }) => (plainText(content) ? marks + content + marks : content));
}

function writeLink({ tag, content }: Element): string {
  const text = plainText(content);
  const address = quotedValues(tag, 'href').pop() ?? '';
  // Script addresses are dropped and their text stays; a link without text disappears.
  return !text || address.startsWith('javascript:') ? text : `[${text}](${address})`;
}

/** A power; a note's number is a link and stays one. */
function writeSup({ content }: Element): string {
  const text = decode(plainText(content));
  const written = /<a\s/i.test(content) ? text : writeRaised(text);
  // If raising changed nothing, the original content goes back with its inner tags, which later
  // passes still need to turn a note's link into Markdown.
  return written === text ? content : written;
}

/** Formulas, which some pages hold a second time as pieces with places of their own. */
function writeFormulas(text: string): string {
  const isCopy = (tag: string) => /\bkatex-html\b/.test(tag);
  // The copy must go before the math elements are written, or its pieces would stay in the text
  // beside the formula.
  const rest = replaceElements(text, 'span', () => '', { accepts: isCopy, pairs: pairTags(text, 'span') });
  return replaceElements(rest, 'math', ({ content }) => writeFormula(content));
}

function writeTable({ content }: Element): string {
  const rows = Array.from(elementsOf(content, 'tr'), (row) =>
    // a line break in a cell would end the table
    Array.from(elementsOf(row.content, 'th|td', { closing: '</t[hd]\\s*>' }), (cell) =>
      plainText(cell.content).replace(/\s+/g, ' '),
    ),
  );
  const line = (cells: string[]) => (cells.length ? `| ${cells.join(' | ')} |\n` : '');
  // The first row serves as the header: cells a and b give "| a | b |" followed by "| --- | ---
  // |". A row without cells adds nothing.
  return `\n${rows.map((cells, row) => line(cells) + (row ? '' : line(cells.map(() => '---')))).join('')}`;
}

function trimBlanks(line: string): string {
  let [start, end] = [0, line.length];
  const isBlank = (index: number) => line[index] === ' ' || line[index] === '\t';
  while (start < end && isBlank(start)) start += 1;
  while (end > start && isBlank(end - 1)) end -= 1;
  return line.slice(start, end);
}

/** The passes over a page's main content; their order decides the result. */
const PASSES: Pass[] = [
  (text) => removeElements(text, ['script', 'style', 'nav', 'header', 'footer']),
  writeFormulas,
  (text) => replaceElements(text, 'sup', writeSup),
  closeOmitted,
  (text) =>
    // a line break before the heading's text would part it from its mark
    replaceElements(text, 'h[1-6]', ({ name, content }) => {
      // The level is the digit in the tag name, so h2 gives "## ".
      return `\n${'#'.repeat(Number(name[1]))} ${content.replace(/^\s*\n\s*/, '')}\n`;
    }),
  (text) => {
    const blocks = ['p', 'div'].reduce(
      (rest, name) => replaceElements(rest, name, ({ content }) => `\n${content}\n`),
      text,
    );
    return blocks.replace(/<br\s*\/?>/gi, '\n').replace(/<hr\s*\/?>/gi, '\n---\n');
  },
  (text) => {
    // Strong runs before emphasis, so bold around italic x becomes ***x***.
    const strong = mark(text, 'strong|b', '**');
    const emphasised = mark(strong, 'em|i', '*');
    const underlined = replaceElements(emphasised, 'u', ({ content }) => content);
    const deleted = mark(underlined, 'del|s', '~~');
    return replaceElements(deleted, 'span', ({ content }) => content);
  },
  (text) => replaceElements(text, 'a', writeLink, { accepts: (tag) => quotedValues(tag, 'href').length > 0 }),
  (text, images) =>
    replaceTags(text, 'img', (tag) => {
      const address = imageAddress(tag);
      // A picture that was not downloaded keeps its own address; one without an address keeps its
      // tag until removeTags drops it.
      return address ? `![${quotedValues(tag, 'alt').pop() ?? ''}](${images.get(address) ?? address})` : tag;
    }),
  (text) => {
    // Links and pictures inside an item are already Markdown here, so plainText doesn't lose them.
    const items = replaceElements(text, 'li', ({ content }) => `- ${plainText(content)}\n`);
    return replaceTags(items, '/?[uo]l', '\n');
  },
  (text) => replaceElements(text, 'code', ({ content }) => `\`${content}\``),
  (text) => replaceElements(text, 'pre', ({ content }) => `\n\`\`\`\n${content}\n\`\`\`\n`),
  (text) =>
    replaceElements(text, 'blockquote', ({ content }) => {
      const lines = removeTags(content)
        .split('\n')
        .map((line) => line.trim());
      // Empty lines are left out, which keeps the quote in one block.
      return `\n${lines
        .filter(Boolean)
        .map((line) => `> ${line}`)
        .join('\n')}\n`;
    }),
  (text) => replaceElements(text, 'table', writeTable),
  removeTags,
  (text) => decode(text),
  (text) =>
    text
      .replace(/\r\n/g, '\n')
      .replace(/\n{3,}/g, '\n\n')
      .split('\n')
      .map(trimBlanks)
      .join('\n'),
  (text) => {
    // A line of one character is dropped unless Markdown could use it: "x" goes, "|" stays, and
    // empty lines stay too.
    const isNoise = (line: string) => line.trim().length === 1 && !'-#>*|'.includes(line.trim());
    return text
      .split('\n')
      .filter((line) => !isNoise(line))
      .join('\n');
  },
  (text) => text.trim(),
];

/** Converts the main content of a page; downloaded pictures are named by their local paths. */
export function htmlToMarkdown(markup: string, images: ReadonlyMap<string, string>): string {
  return PASSES.reduce((text, pass) => pass(text, images), markup);
}
