import { propertyOf } from '../finalize/styles';
import { type Attribute, attributesOf, attributeValue, parseFirstNum, tagsOf } from '../finalize/svg';
import { contextWithin, textsOf } from '../finalize/texts';

/** Whether a tspan begins a line of its own, or a column. */
function hasOwnPlace(tspan: Attribute[], textSize: number): boolean {
  const has = (name: string) => attributeValue(tspan, name) !== undefined;
  return has('x') || has('y') || (parseFirstNum(attributeValue(tspan, 'dy'), textSize) ?? 0) >= textSize;
}

/** Whether a centred or right-aligned line has several parts. Some programs align each of them alone, one over the other. */
export function hasCentredParts(page: string): boolean {
  for (const { contentStart, contentEnd, attributes, context } of textsOf(page)) {
    const content = page.slice(contentStart, contentEnd).replace(/<!--[\s\S]*?-->/g, '');
    const textSize = parseFirstNum(propertyOf(attributes, 'font-size')) || 16;
    let { anchor } = context;
    let parts = 0;
    let position = 0;
    for (const { kind, start, end } of [...tagsOf(content), { kind: 'end', start: content.length, end: 0 }]) {
      if (/[^ \t\r\n]/.test(content.slice(position, start))) parts += 1;
      if (parts > 1 && anchor !== 'start') return true;
      position = end;
      const tspan = kind === 'start' ? attributesOf(content.slice(start, end)) : [];
      if (!hasOwnPlace(tspan, textSize)) continue;
      parts = 0;
      anchor = contextWithin(context, tspan).anchor;
    }
  }
  return false;
}
