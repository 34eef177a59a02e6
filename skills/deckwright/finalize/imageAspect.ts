/*
 * Compares the box of each `image` tag with the proportions read from the picture's own header and
 * returns an edit where they differ. `fixImageAspectInSvg` walks the tags, `fittedAttributes`
 * decides whether a tag needs new attributes, and `calcFitted` does the geometry. The page itself
 * is not changed here; the caller receives the edits.
 */
import { type ImageSize, readImageSize } from '../shared/imageHeader';
import type { Edit } from './edits';
import { type Box, boxOf, readPicture, referenceOf } from './picture';
import {
  type Attribute,
  attributesOf,
  attributeValue,
  newAttribute,
  rewriteTag,
  tagsOf,
  withAttribute,
  without,
} from './svg';

type Fit = 'meet' | 'slice';

/** The box that a picture fills when it keeps its ratio and lies centred in the old one. */
function calcFitted(image: ImageSize, box: Box, fit: Fit): Box {
  const ratio = image.width / image.height;
  const isWider = ratio > box.width / box.height;
  // For a 1600 by 900 picture in a 400 by 400 box, `meet` fills the width and gives 400 by 225,
  // moved down by 87.5. `slice` fills the height and gives about 711 by 400, reaching some 156
  // beyond the box on either side.
  const fillsWidth = fit === 'meet' ? isWider : !isWider;
  const width = fillsWidth ? box.width : box.height * ratio;
  const height = fillsWidth ? box.width / ratio : box.height;
  return { x: box.x + (box.width - width) / 2, y: box.y + (box.height - height) / 2, width, height };
}

function fittedAttributes(attributes: Attribute[], pagePath: string): Attribute[] | undefined {
  const reference = referenceOf(attributes);
  const box = boxOf(attributes);
  if (!reference || !box) return undefined;
  const [alignment, mode] = (attributeValue(attributes, 'preserveAspectRatio') ?? '').trim().split(/\s+/);
  // `none` asks for stretching, so such a picture keeps its box.
  if (alignment === 'none') return undefined;

  const bytes = readPicture(pagePath, reference);
  const image = bytes && readImageSize(bytes);
  // A missing or zero size would leave no usable ratio to divide by.
  if (!image?.width || !image.height) return undefined;
  const fitted = calcFitted(image, box, mode === 'slice' ? 'slice' : 'meet');
  if (Math.abs(fitted.width - box.width) < 0.5 && Math.abs(fitted.height - box.height) < 0.5) return undefined;
  // `preserveAspectRatio` can go, since the new box already has the picture's ratio.
  return (['x', 'y', 'width', 'height'] as const).reduce(
    (changed, name) => withAttribute(changed, newAttribute(name, fitted[name].toFixed(1))),
    without(attributes, new Set(['preserveAspectRatio'])),
  );
}

/** Fits the boxes of a page's pictures to the pictures' own ratios, since not every program that reads them does. */
export function fixImageAspectInSvg(page: string, pagePath: string): Edit[] {
  const edits: Edit[] = [];
  for (const { name, kind, start, end } of tagsOf(page)) {
    if (name !== 'image' || kind === 'end') continue;
    const tag = page.slice(start, end);
    const attributes = attributesOf(tag);
    const fitted = fittedAttributes(attributes, pagePath);
    if (fitted) edits.push({ start, end, text: rewriteTag(tag, attributes, fitted) });
  }
  return edits;
}
