import { basename } from 'node:path';
import { findOrientation, mediaTypeOf } from '../shared/imageHeader';
import type { Edit } from './edits';
import { boxOf, readPicture, referenceOf } from './picture';
import {
  type Attribute,
  attributesOf,
  closingIndex,
  newAttribute,
  rewriteTag,
  tagsOf,
  withAttribute,
  without,
  writeAttributes,
} from './svg';

/** A deck with a few pictures above it is too large for a mail. */
const LARGE_PICTURE_BYTES = 2 * 1024 * 1024;

const PLACE: ReadonlySet<string> = new Set(['x', 'y', 'width', 'height']);
const PLAIN_REFERENCE: ReadonlySet<string> = new Set(['href']);
/** What stays with a turned picture; the group around it takes all else, such as its clip, which is not turned. */
const OF_PICTURE: ReadonlySet<string> = new Set([...PLACE, 'preserveAspectRatio', 'href', 'xlink:href']);

/** The first four numbers of the matrix that puts a photo's pixels upright, by its orientation. */
const TURNS: ReadonlyMap<number, [number, number, number, number]> = new Map([
  [2, [-1, 0, 0, 1]],
  [3, [-1, 0, 0, -1]],
  [4, [1, 0, 0, -1]],
  [5, [0, 1, 1, 0]],
  [6, [0, 1, -1, 0]],
  [7, [0, -1, -1, 0]],
  [8, [0, -1, 1, 0]],
]);

/** An image's attributes for pixels that have to be turned to stand upright in its box. */
function turn(image: Attribute[], orientation: number): Attribute[] | undefined {
  const turns = TURNS.get(orientation);
  const box = boxOf(image);
  if (!turns || !box) return undefined;
  const [a, b, c, d] = turns;
  const [width, height] = a ? [box.width, box.height] : [box.height, box.width];
  const left = a + c < 0 ? box.x + box.width : box.x;
  const top = b + d < 0 ? box.y + box.height : box.y;
  return [
    ...image.filter(({ name }) => OF_PICTURE.has(name) && !PLACE.has(name)),
    newAttribute('width', String(width)),
    newAttribute('height', String(height)),
    newAttribute('transform', `matrix(${[...turns, left, top].join(' ')})`),
  ];
}

interface HeldPicture {
  tag: string;
  /** What the group around a turned picture carries. */
  group?: Attribute[];
  notice?: string;
}

/** An image's tag with the picture in it that it names; nothing when that can't be read. */
function holdPicture(tag: string, pagePath: string): HeldPicture | undefined {
  const image = attributesOf(tag);
  const reference = referenceOf(image) ?? '';
  const bytes = readPicture(pagePath, reference);
  const type = bytes && mediaTypeOf(bytes);
  if (!type) return undefined;

  const orientation = findOrientation(bytes);
  const turned = orientation && turn(image, orientation.value);
  if (turned) bytes[orientation.at] = 1;
  const data = `data:${type};base64,${bytes.toString('base64')}`;
  const held = withAttribute(without(turned ?? image, PLAIN_REFERENCE), newAttribute('xlink:href', data));
  const isLarge = bytes.length > LARGE_PICTURE_BYTES && !reference.startsWith('data:');
  return {
    tag: rewriteTag(tag, image, held),
    group: turned && without(image, OF_PICTURE),
    notice: isLarge ? `Large picture: ${basename(reference)} (${(bytes.length / 2 ** 20).toFixed(1)} MB)` : undefined,
  };
}

/**
 * Puts the pictures that a page names into the page, so that it stands alone. Readers of SVG 1.1 look for them under
 * `xlink:href` only, and few programs besides browsers heed how a camera was held.
 */
export function embedImagesInSvg(page: string, pagePath: string): Edit[] {
  const edits: Edit[] = [];
  const tags = [...tagsOf(page)];
  for (const [index, { name, kind, start, end }] of tags.entries()) {
    if (name !== 'image' || kind === 'end') continue;
    const { tag, group, notice } = holdPicture(page.slice(start, end), pagePath) ?? {};
    if (!tag || tag === page.slice(start, end)) continue;
    if (!group) {
      edits.push({ start, end, text: tag, notice });
      continue;
    }
    const last = (kind === 'start' && tags[closingIndex(tags, index) ?? index]?.end) || end;
    const text = `<g${writeAttributes(group)}>${tag}${page.slice(end, last)}</g>`;
    edits.push({ start, end: last, text, notice });
  }
  return edits;
}

/** Declares the prefix of `xlink:href` on the root of a page that needs it. */
export function declareXlink(page: string): string {
  if (!page.includes(' xlink:href=')) return page;
  for (const { name, kind, start, end } of tagsOf(page)) {
    if (name !== 'svg' || kind === 'end') continue;
    const root = page.slice(start, end);
    const attributes = attributesOf(root);
    const declared = withAttribute(attributes, newAttribute('xmlns:xlink', 'http://www.w3.org/1999/xlink'));
    return page.slice(0, start) + rewriteTag(root, attributes, declared) + page.slice(end);
  }
  return page;
}
