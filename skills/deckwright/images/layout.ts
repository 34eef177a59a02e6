/** Lengths in pixels of the canvas. */
const LAYOUT_GAP = 20;
const MIN_TEXT_HEIGHT = 150;
const MIN_TEXT_WIDTH = 280;

/** The size of the area inside the margins, for each canvas that gets a layout proposal. */
export const CONTENT_AREAS: ReadonlyMap<string, { width: number; height: number }> = new Map([
  ['ppt169', { width: 1160, height: 600 }],
  ['ppt43', { width: 924, height: 668 }],
]);

export interface Layout {
  imageWidth: number;
  imageHeight: number;
  textWidth: number;
  textHeight: number;
}

export function classifyRatio(ratio: number): string {
  if (ratio > 2) return 'Ultra-wide';
  if (ratio > 1.5) return 'Wide landscape';
  if (ratio > 1.2) return 'Standard landscape';
  return ratio > 0.8 ? 'Near square' : 'Portrait';
}

/** Proposes where a picture and its text fit: wide ones above the text, all others beside it. */
export function computeLayout(ratio: number, width: number, height: number): Layout {
  if (ratio > 1.5) {
    const imageHeight = Math.round(width / ratio);
    const textHeight = height - imageHeight - LAYOUT_GAP;
    if (textHeight >= MIN_TEXT_HEIGHT) return { imageWidth: width, imageHeight, textWidth: width, textHeight };
  } else {
    const imageWidth = Math.round(height * ratio);
    const textWidth = width - imageWidth - LAYOUT_GAP;
    if (textWidth >= MIN_TEXT_WIDTH) return { imageWidth, imageHeight: height, textWidth, textHeight: height };
  }
  const imageWidth = Math.round(width * 0.7);
  return {
    imageWidth,
    imageHeight: Math.min(Math.round(imageWidth / ratio), height),
    textWidth: Math.max(width - imageWidth - LAYOUT_GAP, MIN_TEXT_WIDTH),
    textHeight: height,
  };
}
