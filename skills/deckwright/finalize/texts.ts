import { propertyOf } from './styles';
import { type Attribute, attributesOf, attributeValue, closingIndex, type Tag, tagsOf } from './svg';

/** What a text takes over from the elements around it and decides how its lines are written. */
export interface Context {
  anchor: string;
  keepsBlanks: boolean;
}

/** A text element, whose content lies between the places `contentStart` and `contentEnd` of the page. */
interface TextElement {
  start: number;
  contentStart: number;
  contentEnd: number;
  end: number;
  attributes: Attribute[];
  context: Context;
}

export function contextWithin(outer: Context, attributes: Attribute[]): Context {
  const blanks = propertyOf(attributes, 'white-space') ?? attributeValue(attributes, 'xml:space');
  return {
    anchor: propertyOf(attributes, 'text-anchor') ?? outer.anchor,
    keepsBlanks: blanks === undefined ? outer.keepsBlanks : /^(?:pre|break)/.test(blanks),
  };
}

/** The text elements of a page in their order. */
export function* textsOf(page: string): Generator<TextElement> {
  const tags = [...tagsOf(page)];
  const contexts: Context[] = [{ anchor: 'start', keepsBlanks: false }];
  for (let index = 0; index < tags.length; index += 1) {
    const { name, kind, start, end } = tags[index] as Tag;
    if (kind === 'end' && contexts.length > 1) contexts.pop();
    if (kind !== 'start') continue;
    const attributes = attributesOf(page.slice(start, end));
    const context = contextWithin(contexts[contexts.length - 1] as Context, attributes);
    const closingAt = name === 'text' ? closingIndex(tags, index) : undefined;
    if (closingAt === undefined) {
      contexts.push(context);
      continue;
    }
    const closing = tags[closingAt] as Tag;
    yield { start, contentStart: end, contentEnd: closing.start, end: closing.end, attributes, context };
    index = closingAt;
  }
}
