/** A tag and its place in the page's text. */
export interface Tag {
  name: string;
  kind: 'start' | 'end' | 'empty';
  start: number;
  end: number;
}

export interface Attribute {
  name: string;
  /** The value as written, character references included. */
  value: string;
  /** The value with the quotes around it, for taking it over into another tag. */
  quoted: string;
  /** The whole attribute as written, with the white space before it. */
  text: string;
}

/** Where a run of text that begins at `from` and closes with `closing` ends; the end of the text when it never closes. */
function endOf(text: string, closing: string, from: number): number {
  const found = text.indexOf(closing, from);
  return found < 0 ? text.length : found + closing.length;
}

/** Values hold many megabytes where a picture is embedded, so they are jumped over from quote to quote. */
function endOfTag(text: string, from: number): number {
  const next = /[>"']/g;
  next.lastIndex = from;
  for (let found = next.exec(text); found; found = next.exec(text)) {
    if (found[0] === '>') return next.lastIndex;
    next.lastIndex = endOf(text, found[0], next.lastIndex);
  }
  return text.length;
}

const TAG_START = /<(\/?)([^\s/>!?<]+)/y;

/** The tags of a page in their order; comments, CDATA sections and declarations are no tags and hide what they hold. */
export function* tagsOf(page: string): Generator<Tag> {
  let start = page.indexOf('<');
  while (start >= 0) {
    let end = start + 1;
    if (page.startsWith('<!--', start)) end = endOf(page, '-->', start + 4);
    else if (page.startsWith('<![CDATA[', start)) end = endOf(page, ']]>', start);
    else {
      TAG_START.lastIndex = start;
      const [, slash, name] = TAG_START.exec(page) ?? [];
      if (name) {
        end = endOfTag(page, start + 1);
        yield { name, kind: slash ? 'end' : page[end - 2] === '/' ? 'empty' : 'start', start, end };
      }
    }
    start = page.indexOf('<', end);
  }
}

/** The place of the end tag that closes the start tag at `index`; nothing when it is missing. */
export function closingIndex(tags: Tag[], index: number): number | undefined {
  const { name } = tags[index] as Tag;
  let depth = 0;
  for (let at = index; at < tags.length; at += 1) {
    const tag = tags[at] as Tag;
    if (tag.name !== name) continue;
    if (tag.kind === 'start') depth += 1;
    else if (tag.kind === 'end') depth -= 1;
    if (depth === 0) return at;
  }
  return undefined;
}

/** The attributes of a tag's text, in their order. */
export function attributesOf(tag: string): Attribute[] {
  const attributes: Attribute[] = [];
  const opening = /([^\s=<>"'/]+)\s*=\s*(["'])/g;
  let end = tag.search(/[\s/>]/);
  opening.lastIndex = end;
  for (let found = opening.exec(tag); found; found = opening.exec(tag)) {
    const [, name, quote] = found as unknown as [string, string, string];
    const valueStart = opening.lastIndex;
    const next = endOf(tag, quote, valueStart);
    attributes.push({
      name,
      value: tag.slice(valueStart, next - 1),
      quoted: tag.slice(valueStart - 1, next),
      text: tag.slice(end, next),
    });
    end = next;
    opening.lastIndex = next;
  }
  return attributes;
}

export function attributeValue(attributes: Attribute[], name: string): string | undefined {
  return attributes.find((attribute) => attribute.name === name)?.value;
}

/** An attribute with the given text, in which what XML reserves is written as character references. */
export function newAttribute(name: string, text: string): Attribute {
  const value = text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('"', '&quot;');
  const quoted = `"${value}"`;
  return { name, value, quoted, text: ` ${name}=${quoted}` };
}

/** The attributes with one of them given a new value in its place, or added at the end. */
export function withAttribute(attributes: Attribute[], added: Attribute): Attribute[] {
  const index = attributes.findIndex(({ name }) => name === added.name);
  if (index < 0) return [...attributes, added];
  const { text, quoted } = attributes[index] as Attribute;
  const replaced = { ...added, text: text.slice(0, -quoted.length) + added.quoted };
  return [...attributes.slice(0, index), replaced, ...attributes.slice(index + 1)];
}

export function without(attributes: Attribute[], names: ReadonlySet<string>): Attribute[] {
  return attributes.filter(({ name }) => !names.has(name));
}

export function writeAttributes(attributes: Attribute[]): string {
  return attributes.map(({ text }) => text).join('');
}

/** A tag's text with changed attributes; what stands before and behind them stays as it was written. */
export function rewriteTag(tag: string, before: Attribute[], after: Attribute[]): string {
  const start = tag.search(/[\s/>]/);
  const end = before.reduce((position, { text }) => position + text.length, start);
  return tag.slice(0, start) + writeAttributes(after) + tag.slice(end);
}

/**
 * The leading number of an attribute's value in pixels: nothing when there is none, NaN when its unit is neither a
 * pixel nor an "em" of a known size, so that whatever is reckoned from it is NaN as well.
 */
export function parseFirstNum(value: string | undefined, emSize = Number.NaN): number | undefined {
  const [, digits, unit] = /^[\s,]*([+-]?(?:\d+(?:\.\d*)?|\.\d+))([^\s,]*)/.exec(value ?? '') ?? [];
  if (!digits) return undefined;
  if (unit === '' || unit === 'px') return Number(digits);
  return unit === 'em' ? Number(digits) * emSize : Number.NaN;
}
