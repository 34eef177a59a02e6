/*
 * Walks a page's tags once and keeps a stack of the sizes of the open svg elements, so that an
 * image is measured against the innermost one around it. An image whose tag changes by this gives
 * an edit, and the page text itself stays untouched.
 */
import type { Edit } from './edits';
import { type Attribute, attributesOf, attributeValue, newAttribute, rewriteTag, tagsOf, withAttribute } from './svg';

/** Width and height of what an `svg` element shows */
const sizeOf = (svg: Attribute[]) =>
  (attributeValue(svg, 'viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .slice(2)
    .map(Number);

function inPixels(image: Attribute[], [width = Number.NaN, height = Number.NaN]: number[]): Attribute[] {
  let placed = image;
  for (const [name, whole] of Object.entries({ x: width, y: height, width, height })) {
    const [, percent] = /^\s*([-+.\d]+)%\s*$/.exec(attributeValue(image, name) ?? '') ?? [];
    // With a width of 1280, x="10%" becomes 128. A value without a percent sign, or an unknown
    // size, makes this NaN, and the attribute stays as written.
    const pixels = (Number(percent) / 100) * whole;
    if (Number.isFinite(pixels)) placed = withAttribute(placed, newAttribute(name, String(pixels)));
  }
  return placed;
}

/** Gives in pixels where pictures lie that a page places in percent of itself, such as backgrounds. */
export function resolvePercentages(page: string): Edit[] {
  const edits: Edit[] = [];
  const sizes: number[][] = [];
  for (const { name, kind, start, end } of tagsOf(page)) {
    if (name !== 'svg' && name !== 'image') continue;
    const tag = page.slice(start, end);
    const attributes = attributesOf(tag);
    // An empty svg tag is not pushed, since no end tag would pop it.
    if (name === 'svg' && kind === 'start') sizes.push(sizeOf(attributes));
    else if (name === 'svg' && kind === 'end') sizes.pop();
    else if (name === 'image' && kind !== 'end') {
      const text = rewriteTag(tag, attributes, inPixels(attributes, sizes.at(-1) ?? []));
      if (text !== tag) edits.push({ start, end, text });
    }
  }
  return edits;
}
