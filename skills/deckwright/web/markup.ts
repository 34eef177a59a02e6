// Pages are read as text, never as a tree: an element is an opening tag through the first closing tag of its name.
// No search runs to the end of a page more than once in vain, so that unclosed tags cost no more than closed ones.

export interface Element {
  /** The opening tag as written. */
  tag: string;
  /** The element's name in lower case. */
  name: string;
  content: string;
  start: number;
  end: number;
}

interface Wanted {
  /** Leaves out elements by their opening tags; the elements in them are then looked at as well. */
  accepts?: (tag: string) => boolean;
  /** A pattern of what ends the content, where that is not the closing tag of the same name. */
  closing?: string;
  /** The closing tags that belong to opening ones, by the places of those; they go before the first closing tag. */
  pairs?: Map<number, Span>;
}

interface Span {
  start: number;
  end: number;
}

/** Finds the next match from a place that never moves back. */
function searchForward(text: string, pattern: RegExp): (from: number) => Span | undefined {
  let found: Span | undefined = { start: -1, end: 0 };
  return (from) => {
    if (found && found.start < from) {
      pattern.lastIndex = from;
      const match = pattern.exec(text);
      found = match ? { start: match.index, end: pattern.lastIndex } : undefined;
    }
    return found;
  };
}

/** The elements of the given names ("em|i"), from left to right, none within another. */
export function* elementsOf(
  markup: string,
  names: string,
  { accepts, closing, pairs }: Wanted = {},
): Generator<Element> {
  const opening = new RegExp(`<(${names})(?=[\\s/>])`, 'gi');
  const closings = new Map<string, (from: number) => Span | undefined>();
  for (let found = opening.exec(markup); found; found = opening.exec(markup)) {
    const contentStart = markup.indexOf('>', opening.lastIndex) + 1;
    if (!contentStart) return;
    opening.lastIndex = contentStart;
    const tag = markup.slice(found.index, contentStart);
    if (accepts && !accepts(tag)) continue;
    const name = (found[1] as string).toLowerCase();
    let findClosing = closings.get(name);
    if (!findClosing) {
      findClosing = searchForward(markup, new RegExp(closing ?? `</${name}\\s*>`, 'gi'));
      closings.set(name, findClosing);
    }
    const closed = pairs?.get(found.index) ?? findClosing(contentStart);
    if (!closed) continue;
    yield { tag, name, content: markup.slice(contentStart, closed.start), start: found.index, end: closed.end };
    opening.lastIndex = closed.end;
  }
}

/** Which closing tag belongs to each opening tag of a name, as far as one does. */
export function pairTags(markup: string, name: string): Map<number, Span> {
  const pairs = new Map<number, Span>();
  const open: number[] = [];
  for (const { 0: tag, index = 0 } of markup.matchAll(new RegExp(`<${name}(?=[\\s/>])|</${name}\\s*>`, 'gi'))) {
    if (tag[1] !== '/') open.push(index);
    else if (open.length) pairs.set(open.pop() as number, { start: index, end: index + tag.length });
  }
  return pairs;
}

export function firstElement(markup: string, name: string): Element | undefined {
  for (const element of elementsOf(markup, name)) return element;
  return undefined;
}

/** The markup with every element of the given names replaced. */
export function replaceElements(
  markup: string,
  names: string,
  replace: (element: Element) => string,
  wanted?: Wanted,
): string {
  const pieces: string[] = [];
  let position = 0;
  for (const element of elementsOf(markup, names, wanted)) {
    pieces.push(markup.slice(position, element.start), replace(element));
    position = element.end;
  }
  return pieces.length ? pieces.join('') + markup.slice(position) : markup;
}

const ANY_TAG = '[a-z/!?][^\\s/>]*';

/** Makes each pattern once, since a page asks for few of them many thousand times. */
function patternsBy(sourceOf: (names: string) => string): (names: string) => RegExp {
  const patterns = new Map<string, RegExp>();
  return (names) => {
    const pattern = patterns.get(names) ?? new RegExp(sourceOf(names), 'gi');
    patterns.set(names, pattern);
    return pattern;
  };
}

const tagPattern = patternsBy((names) => `<(${names})(?=[\\s/>])[^>]*>`);
const valuePattern = patternsBy((names) => `(?:${names})=(?:"([^"]+)"|'([^']+)')`);
// behind the last ">" there is no tag, but every "<" there would be followed to the end of the page
const endOfTags = (markup: string) => markup.lastIndexOf('>') + 1;

/** The tags of the given names ("img", "ul|/ul") as written. */
export function findTags(markup: string, names: string): string[] {
  return markup.slice(0, endOfTags(markup)).match(tagPattern(names)) ?? [];
}

/** The markup with the tags of the given names replaced; a function gets each tag and the name in it. */
export function replaceTags(
  markup: string,
  names: string,
  by: string | ((tag: string, name: string) => string),
): string {
  const end = endOfTags(markup);
  const pattern = tagPattern(names);
  const tags = markup.slice(0, end);
  return (typeof by === 'string' ? tags.replace(pattern, by) : tags.replace(pattern, by)) + markup.slice(end);
}

export function removeTags(markup: string): string {
  return replaceTags(markup, ANY_TAG, '');
}

function removeComments(markup: string): string {
  let kept = '';
  let position = 0;
  for (;;) {
    const start = markup.indexOf('<!--', position);
    const end = start < 0 ? -1 : markup.indexOf('-->', start + 4);
    if (end < 0) return kept + markup.slice(position);
    kept += markup.slice(position, start);
    position = end + 3;
  }
}

/** The markup without the elements of the given names, and without comments. */
export function removeElements(markup: string, names: string[]): string {
  return removeComments(names.reduce((rest, name) => replaceElements(rest, name, () => ''), markup));
}

/** The text of some markup on one line: a blank for each tag and for each run of white space. */
export function stripTags(markup: string): string {
  return replaceTags(markup, ANY_TAG, ' ').replace(/\s+/g, ' ');
}

/** The quoted values that follow an attribute's name in a tag, also where that name is the end of a longer one. */
export function quotedValues(tag: string, name: string): string[] {
  const values: string[] = [];
  const pattern = valuePattern(name);
  pattern.lastIndex = 0;
  for (let found = pattern.exec(tag); found; found = pattern.exec(tag)) values.push(found[1] ?? (found[2] as string));
  return values;
}
