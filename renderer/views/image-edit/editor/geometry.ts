// Where the picture lies on the canvas. Scene units are screen pixels of the unzoomed canvas.
import type { Region, Size } from '#shell/pictures/surface';

export interface Placement {
  canvasSize: Size;
  /** Scene units for each pixel of the picture, at most 1 */
  displayScale: number;
  /** The picture, in scene units */
  region: Region;
}

const AREA_PADDING = 24;
const SMALLEST_CANVAS = 240;
const PICTURE_MARGIN = 64;

/** The canvas fills its area, and the picture stands in its middle: shrunk to fit, never enlarged. */
export function computeFitSize(picture: Size, area: Size): Placement {
  const sideIn = (length: number) => Math.max(Math.round(length - AREA_PADDING), SMALLEST_CANVAS);
  const roomIn = (side: number) => Math.max(side - PICTURE_MARGIN, 0.9 * side);
  const canvasSize = { width: sideIn(area.width), height: sideIn(area.height) };
  const displayScale = Math.min(
    roomIn(canvasSize.width) / picture.width,
    roomIn(canvasSize.height) / picture.height,
    1,
  );
  const width = picture.width * displayScale;
  const height = picture.height * displayScale;
  const left = Math.round((canvasSize.width - width) / 2);
  const top = Math.round((canvasSize.height - height) / 2);
  return { canvasSize, displayScale, region: { left, top, width, height } };
}

export function scaleSize({ width, height }: Size, factor: number): Size {
  return { width: Math.max(1, Math.round(width * factor)), height: Math.max(1, Math.round(height * factor)) };
}

/** A region of the scene in the picture's own pixels. They are whole ones: a cut between two would soften them all. */
export function toPixels(cut: Region, { region, displayScale }: Placement): Region {
  return {
    left: Math.round((cut.left - region.left) / displayScale),
    top: Math.round((cut.top - region.top) / displayScale),
    ...scaleSize(cut, 1 / displayScale),
  };
}

/** The box that a drag has spanned, in whatever direction */
export function regionBetween(from: { x: number; y: number }, to: { x: number; y: number }): Region {
  return {
    left: Math.min(from.x, to.x),
    top: Math.min(from.y, to.y),
    width: Math.abs(to.x - from.x),
    height: Math.abs(to.y - from.y),
  };
}
