// Decoding, drawing and encoding without a document, so that workers can do it.

export interface Size {
  width: number;
  height: number;
}

export interface Region extends Size {
  left: number;
  top: number;
}

export type Corner = 'topLeft' | 'topRight' | 'bottomRight' | 'bottomLeft';

export interface Limits {
  /** Longest side in pixels */
  maxSize: number;
  /** Of a JPEG, 0 to 1 */
  quality: number;
}

export type PictureType = 'image/png' | 'image/jpeg' | 'image/webp';

/** Never larger than it was, and never thinner than a pixel */
export function fitWithin({ width, height }: Size, maxSize: number): Size {
  const scale = Math.min(1, maxSize / width, maxSize / height);
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

/** The longest side of the picture when it is scaled to so many pixels */
export function sideAt({ width, height }: Size, pixels: number): number {
  return Math.max(width, height) * Math.sqrt(pixels / (width * height));
}

/** Kept in main memory: its pixels are made to be read, and a graphics card limits the size. */
export function createSurface({ width, height }: Size, background?: string) {
  const context = new OffscreenCanvas(width, height).getContext('2d', { willReadFrequently: true });
  if (!context) throw new Error('Failed to load image for sizing');
  context.imageSmoothingQuality = 'high';
  if (background) {
    context.fillStyle = background;
    context.fillRect(0, 0, width, height);
  }
  return context;
}

export function drawCopy(picture: CanvasImageSource, size: Size, background?: string) {
  const context = createSurface(size, background);
  context.drawImage(picture, 0, 0, size.width, size.height);
  return context.canvas;
}

/** Lends the upright picture to `use`, and frees its pixels afterwards. */
export async function withDecoded<Result>(
  source: Blob | ImageBitmap,
  use: (picture: ImageBitmap) => Result | Promise<Result>,
  failure = 'Image load failed',
) {
  const decoding = source instanceof Blob ? createImageBitmap(source) : Promise.resolve(source);
  const picture = await decoding.catch((cause) => {
    throw new Error(failure, { cause });
  });
  try {
    return await use(picture);
  } finally {
    picture.close();
  }
}

/** Uses the surface up: left to the collector, the pixels of a few dozen photos would pile up. */
export async function encodeSurface(surface: OffscreenCanvas, type: PictureType, quality?: number) {
  try {
    return await surface.convertToBlob({ type, quality });
  } finally {
    surface.width = 0;
  }
}

/** No corner takes more than half a side. */
export function roundedRectPath({ left, top, width, height }: Region, radiusOf: (corner: Corner) => number) {
  const radius = (corner: Corner) => Math.min(radiusOf(corner), width / 2, height / 2);
  const right = left + width;
  const bottom = top + height;
  const path = new Path2D();
  path.moveTo(left + radius('topLeft'), top);
  path.lineTo(right - radius('topRight'), top);
  path.quadraticCurveTo(right, top, right, top + radius('topRight'));
  path.lineTo(right, bottom - radius('bottomRight'));
  path.quadraticCurveTo(right, bottom, right - radius('bottomRight'), bottom);
  path.lineTo(left + radius('bottomLeft'), bottom);
  path.quadraticCurveTo(left, bottom, left, bottom - radius('bottomLeft'));
  path.lineTo(left, top + radius('topLeft'));
  path.quadraticCurveTo(left, top, left + radius('topLeft'), top);
  path.closePath();
  return path;
}
