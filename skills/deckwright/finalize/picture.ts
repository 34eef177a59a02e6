import { readFileSync } from 'node:fs';
import { dirname, resolve } from 'node:path';
import { decode } from 'html-entities';
import { type Attribute, attributeValue, parseFirstNum } from './svg';

/** Where a picture is drawn, in pixels. */
export interface Box {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The value under which an `image` names its picture. */
export function referenceOf(image: Attribute[]): string | undefined {
  return attributeValue(image, 'xlink:href') ?? attributeValue(image, 'href');
}

/** Reads a picture that a page holds or names by its path; nothing when there is none to read. */
export function readPicture(pagePath: string, reference: string): Buffer | undefined {
  const head = /^data:image\/\w+;base64,/.exec(reference)?.[0];
  if (head) return Buffer.from(reference.slice(head.length), 'base64');
  if (reference.startsWith('data:')) return undefined;
  try {
    return readFileSync(resolve(dirname(pagePath), decode(reference, { scope: 'attribute' })));
  } catch {
    return undefined;
  }
}

/** An image's box; nothing when it has no area or is not given in pixels. */
export function boxOf(image: Attribute[]): Box | undefined {
  const length = (name: string) => parseFirstNum(attributeValue(image, name)) ?? 0;
  const box = { x: length('x'), y: length('y'), width: length('width'), height: length('height') };
  return Object.values(box).some(Number.isNaN) || box.width <= 0 || box.height <= 0 ? undefined : box;
}
