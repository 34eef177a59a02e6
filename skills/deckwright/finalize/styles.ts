import { decode } from 'html-entities';
import { type Attribute, attributeValue } from './svg';

/** An element's own style; a reference such as "&quot;" would be cut at its semicolon, so they are decoded first. */
function declarationsOf(attributes: Attribute[]): Map<string, string> {
  const style = decode(attributeValue(attributes, 'style'), { scope: 'attribute' });
  const declarations = new Map<string, string>();
  for (const piece of style.split(';')) {
    const colon = piece.indexOf(':');
    if (colon > 0) declarations.set(piece.slice(0, colon).trim(), piece.slice(colon + 1).trim());
  }
  return declarations;
}

/** A text's style with that of its tspan laid over it; what the tspan sets by an attribute is no longer the text's. */
export function mergeStyles(text: Attribute[], tspan: Attribute[], setByAttribute: string[]): string {
  const merged = declarationsOf(text);
  for (const name of setByAttribute) merged.delete(name);
  for (const [name, value] of declarationsOf(tspan)) merged.set(name, value);
  return [...merged].map(([name, value]) => `${name}:${value}`).join(';');
}

/** What an element itself sets for a property: its style goes before its attribute. */
export function propertyOf(attributes: Attribute[], name: string): string | undefined {
  return declarationsOf(attributes).get(name) ?? attributeValue(attributes, name);
}
