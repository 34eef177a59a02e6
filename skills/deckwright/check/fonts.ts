import { decode } from 'html-entities';

/** Families that every computer with PowerPoint shows, or replaces by one that looks alike. */
const PPT_SAFE_FONTS: ReadonlySet<string> = new Set([
  ...['microsoft yahei', 'simhei', 'simsun', 'kaiti', 'fangsong', 'pingfang sc', 'heiti sc', 'songti sc', 'stsong'],
  ...[
    'arial',
    'arial black',
    'calibri',
    'segoe ui',
    'verdana',
    'helvetica',
    'helvetica neue',
    'tahoma',
    'trebuchet ms',
  ],
  ...['times new roman', 'times', 'georgia', 'cambria', 'palatino'],
  ...['consolas', 'courier new', 'menlo', 'monaco', 'impact'],
]);

const GENERIC_FAMILIES: ReadonlySet<string> = new Set([
  'sans-serif',
  'serif',
  'monospace',
  'cursive',
  'fantasy',
  'system-ui',
]);

const CSS_SOURCES = /(?<![\w:-])(font-family|style)\s*=\s*(?:"([^"]*)"|'([^']*)')|<style[^>]*>([^<]*)/gi;
// a character reference holds a semicolon that does not end the declaration
const DECLARATION = /(?<![\w-])font-family\s*:\s*((?:"[^"]*"|'[^']*'|&#?\w+;|[^;}"'])*)/gi;

/** Every font stack of a page as it is written there, in the order of appearance. */
function* fontStacks(page: string): Generator<string> {
  for (const [, name, double, single, styleSheet] of page.matchAll(CSS_SOURCES)) {
    const text = double ?? single ?? styleSheet ?? '';
    if (name?.toLowerCase() === 'font-family') yield text;
    else for (const [, stack = ''] of text.matchAll(DECLARATION)) yield stack.trim();
  }
}

/** The first font stack of a page whose last family is not safe in a presentation. */
export function findUnsafeStack(page: string): string | undefined {
  for (const stack of fontStacks(page)) {
    const families = decode(stack)
      .split(',')
      .map((family) =>
        family
          .trim()
          .replace(/^["']|["']$/g, '')
          .toLowerCase(),
      )
      .filter((family) => family && !GENERIC_FAMILIES.has(family));
    const last = families.pop();
    if (last !== undefined && !PPT_SAFE_FONTS.has(last)) return stack;
  }
  return undefined;
}
