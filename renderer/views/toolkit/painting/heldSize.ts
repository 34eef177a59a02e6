import { fitWithin, type Limits, type Size, sideAt } from '#shell/pictures/surface';

export interface ToolLimits extends Limits {
  /** Photos are held like long pictures, too. */
  keepsPhotos?: boolean;
}

const KEPT_PIXELS = 24_000_000;
/** A JPEG is cut off there. */
const LONGEST_SIDE = 65_500;

/** Such as a screenshot of a whole chat. A photo is looked at, but this is read, and reduced it no longer could be. */
const isLong = ({ width, height }: Size) => Math.max(width, height) > 3 * Math.min(width, height);

/** The size in which a tool holds a picture */
export function heldSize(picture: Size, { maxSize, keepsPhotos }: Pick<ToolLimits, 'maxSize' | 'keepsPhotos'>): Size {
  const isKept = keepsPhotos || isLong(picture);
  const keptSide = Math.min(LONGEST_SIDE, sideAt(picture, KEPT_PIXELS));
  return fitWithin(picture, isKept ? Math.max(maxSize, keptSide) : maxSize);
}
