// Markdown as replies use it, to HTML that is not yet safe.
import { Lexer, Marked, Parser, type Tokens } from 'marked';
import { CHINESE_STOPS } from './jumpLinks';
import { createTagReader, foreignNames, readSoleTags } from './placeholders';

const escapeHtml = (text: string) =>
  text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;').replaceAll('"', '&quot;');

/** The first word behind the opening fence */
const languageIn = (info = '') => /^\S*/.exec(info)?.[0] ?? '';

const { defaults } = new Marked({
  gfm: true,
  breaks: true,
  // One tilde is a range in Chinese: "3~5天". False leaves the text to the parser's own rule.
  tokenizer: { del: (source) => (source.startsWith('~~') ? false : undefined) },
  renderer: {
    code: ({ text, lang }) => `<pre lang="${escapeHtml(languageIn(lang))}"><code>${escapeHtml(text)}</code></pre>`,
  },
});

const CJK = '[\\p{sc=Han}\\p{sc=Hiragana}\\p{sc=Katakana}\\p{sc=Hangul}]';
const PUNCTUATION = '(?!\\*)[\\p{P}\\p{S}]';
const ENDING_STARS = new RegExp(`(?<=${PUNCTUATION})\\*+(?=${CJK})`, 'gu');
const OPENING_STARS = new RegExp(`(?<=${CJK})\\*+(?=${PUNCTUATION})`, 'gu');
/** A punctuation mark that no text uses. It is taken out again at the end. */
const GAP = '\u2e5d';

/** What keeps its characters: code, tags, and the addresses of links */
const LITERAL = /(`+)[^`][\s\S]*?\1|(?<!\\)<\/?[a-z][\w-]*(?:\s[^<>]*)?\/?>|<https?:[^<>\s]*>|\]\(https?:[^\s)]*/;
const DRIVE_PATH = /\b[a-z]:\\[^\s<"']+/;
/** A bare web address that a Chinese sentence goes on behind */
const ENDED_ADDRESS = new RegExp(`(?:https?://|www\\.)[^\\s<${CHINESE_STOPS}]+(?=[${CHINESE_STOPS}])`);
const SPECIAL = new RegExp([LITERAL, DRIVE_PATH, ENDED_ADDRESS].map(({ source }) => source).join('|'), 'gi');

function prepareSpecial(text: string): string {
  if (/^[a-z]:/i.test(text)) return text.replace(/[\\_]/g, '\\$&'); // in C:\me\.a\__b__.py nothing is a mark
  return /^[hw]/i.test(text) ? `${text}<!---->` : text; // the comment ends the link
}

/** Markdown has English in mind. */
function prepareInline(source: string, readTag: (tag: string) => string): string {
  return source
    .replace(/ {2,}/g, ' ') // a model that repeats itself writes thousands, and the parser looks at each again and again
    .replace(ENDING_STARS, (stars) => stars + GAP) // in "**一句。**下一句" it misses the space that ends bold type
    .replace(OPENING_STARS, (stars) => GAP + stars)
    .replace(SPECIAL, (text) => readTag(prepareSpecial(text)));
}

/** Code that fills a whole text or block */
interface SoleCode {
  language: string;
  code: string;
}

/** A block as HTML that is not yet safe, or its code when there is nothing else. */
export function toHtml(block: string): string | SoleCode {
  const readTag = createTagReader(block);
  const markdown = readSoleTags(block, readTag).replace(/^ {0,3}\[\^/, '\\[^'); // a footnote is text, not the address of a link
  const lexer = new Lexer(defaults);
  try {
    lexer.blockTokens(markdown, lexer.tokens);
    const [first, ...others] = lexer.tokens.filter(({ type }) => type !== 'space');
    if (first?.type === 'code' && !others.length) return { language: languageIn(first.lang), code: first.text };
    for (const text of lexer.inlineQueue) text.src = prepareInline(text.src, readTag);
    return Parser.parse(lexer.lex(''), defaults).replaceAll(GAP, '');
  } catch {
    return { language: '', code: markdown }; // quotations in quotations without end
  }
}

const VOID = /^(?:area|br|col|embed|hr|img|input|link|meta|source|track|wbr)$/i;

/** How many elements a piece of HTML leaves open. */
function openElements(html: string): number {
  let open = 0;
  for (const [tag, slash, name = ''] of html.matchAll(/<(\/?)([a-z][\w-]*)[^<>]*>/gi)) {
    if (slash) open--;
    else if (!VOID.test(name) && !tag.endsWith('/>')) open++;
  }
  return open;
}

/** Items of a list that are drawn as one block */
const ITEMS = 20;

/** A long list in pieces, which together look like one. */
function splitList({ raw, items, ordered, start }: Tokens.List): string[] {
  const pieces: string[] = [];
  let [from, end] = [0, 0];
  for (const [index, item] of items.entries()) {
    const isInOrder = !ordered || Number.parseInt(item.raw, 10) === Number(start) + index;
    if (index && index % ITEMS === 0 && isInOrder) {
      pieces.push(raw.slice(from, end));
      from = end;
    }
    end += item.raw.length;
  }
  return [...pieces, raw.slice(from)];
}

function readBlocks(text: string): { type: string; raw: string }[] {
  try {
    return new Lexer(defaults)
      .blockTokens(text)
      .flatMap((token) =>
        token.type === 'list'
          ? splitList(token as Tokens.List).map((raw) => ({ type: 'list', raw }))
          : { type: token.type, raw: token.raw },
      );
  } catch {
    return [{ type: 'text', raw: text }];
  }
}

/**
 * Cuts a text into blocks that can be drawn one by one. Of a text that grows only the end is read again: `known` are
 * the blocks it had before.
 */
export function splitBlocks(reply: string, known: string[] = []): string[] {
  const text = reply.replaceAll('\r\n', '\n');
  const settled = known.slice(0, -2); // a list before the last block may still take it in
  const start = settled.join('');
  const isGrown = text.startsWith(start);
  const blocks = isGrown ? settled : [];
  const first = blocks.length;
  let open = 0; // HTML that is opened in one block and closed in another belongs together
  for (const { type, raw } of readBlocks(isGrown ? text.slice(start.length) : text)) {
    if (blocks.length > first && (type === 'space' || open > 0)) blocks[blocks.length - 1] += raw;
    else blocks.push(raw);
    if (type === 'html') open = Math.max(0, open + openElements(raw));
  }
  return blocks;
}

/** Lines such as `[1]: https://…` name addresses for links anywhere in the text. */
export function definitionsIn(blocks: string[]): string {
  return blocks.filter((block) => /^ {0,3}\[[^\]^]+\]:/.test(block) && readBlocks(block)[0]?.type === 'def').join('\n');
}

/**
 * Gives each block what it needs to know of the others: where their links lead, and which of its tags those close. Of a
 * reply that grows only the new blocks are read.
 */
export function createContext() {
  let known: ({ block: string } & ReturnType<typeof foreignNames>)[] = [];
  return (blocks: string[], isGrowing: boolean): string[] => {
    const definitions = definitionsIn(blocks);
    known = blocks.map((block, index) => {
      const before = known[index];
      return before?.block === block ? before : { block, ...foreignNames(block) };
    });
    const closedInReply = new Set(known.flatMap(({ closed }) => [...closed]));
    const [, envelope = ''] = /^\s*<([a-z][\w-]*)/i.exec(blocks[0] ?? '') ?? [];
    if (isGrowing) closedInReply.add(envelope.toLowerCase()); // the end of an <answer> is still to come
    return known.map(({ block, opened, closed }) => {
      const closings = [...opened].filter((name) => closedInReply.has(name) && !closed.has(name));
      const context = [...closings.map((name) => `</${name}>`), ...(block.includes('[') ? [definitions] : [])];
      return [...context.filter(Boolean), block].join('\n\n');
    });
  };
}

/** A picture with its name and its address, which may hold parentheses in pairs */
const PICTURE = /!\[([^\]]*)\]\(([^()\n]*(?:\([^()\n]*\)[^()\n]*)*)\)/;
const PICTURES = new RegExp(PICTURE, 'g');
const PICTURES_WITH_LINES = new RegExp(`^[ \\t]*${PICTURE.source}[ \\t]*\\n*|${PICTURE.source}`, 'gm');

/** A reply as a prompt: without its pictures, or their names where it says nothing else. */
export function promptOf(reply: string): string {
  const names = () => [...reply.matchAll(PICTURES)].map(([, name = '']) => name.trim()).filter(Boolean);
  return reply.replace(PICTURES_WITH_LINES, '').trim() || [...new Set(names())].join('\n');
}

/** The paths of the pictures in a text, as far as they are files of this machine. */
export function extractImagePathsFromMarkdown(text: string): string[] {
  return [...text.matchAll(PICTURES)].flatMap(([, , address = '']) => {
    const path = storedPath(address.trim());
    return path ? [path] : [];
  });
}

function storedPath(address: string): string | null {
  if (!address.startsWith('local-file://')) return /^(?:[a-z]:[\\/]|\/)/i.test(address) ? address : null;
  const named = URL.canParse(address) ? new URL(address).searchParams : undefined;
  return named?.get('p') || named?.get('rel') || null;
}
