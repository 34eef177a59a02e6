// Every tool says what its result looks like as a scene. Previews and saved files are painted from the same one.
import { createSurface, fitWithin, roundedRectPath, type Size } from '#shell/pictures/surface';
import { paintWatermark, type Watermark } from '../watermark/watermark';

export interface Point {
  x: number;
  y: number;
}

export interface Rect extends Point {
  w: number;
  h: number;
}

/** An encoded picture, with the size it has when it stands upright */
export interface Source extends Size {
  bytes: Blob;
}

interface Layer {
  bytes: Blob;
  place: Rect;
  /** Nothing is painted outside it. */
  clip?: Rect & { radius: number };
}

export interface Scene extends Size {
  background?: string;
  layers: Layer[];
  watermark?: Watermark;
}

/** Lends the pixels of a layer's picture, in whatever resolution the painter's caller can afford. */
type Lend = (bytes: Blob, draw: (picture: ImageBitmap) => void) => unknown;

/** The picture alone */
export function sceneOf(source: Source, maxSize = Infinity): Scene {
  const size = fitWithin(source, maxSize);
  return { ...size, layers: [{ bytes: source.bytes, place: { x: 0, y: 0, w: size.width, h: size.height } }] };
}

/** Centred in the area with its proportions kept: covering all of it, or lying wholly inside */
export function fitInto({ width, height }: Size, area: Rect, mode: 'cover' | 'contain', zoom = 1): Rect {
  const scale = (mode === 'cover' ? Math.max : Math.min)(area.w / width, area.h / height) * zoom;
  const [w, h] = [width * scale, height * scale];
  return { x: area.x + (area.w - w) / 2, y: area.y + (area.h - h) / 2, w, h };
}

/** On a new surface, which is smaller than the scene where `maxSize` demands it. A draft scales pictures roughly. */
export async function paintScene(scene: Scene, lend: Lend, { maxSize = Infinity, isDraft = false } = {}) {
  const size = fitWithin(scene, maxSize);
  const context = createSurface(size, scene.background);
  if (isDraft) context.imageSmoothingQuality = 'low';
  context.scale(size.width / scene.width, size.height / scene.height);
  for (const { bytes, place, clip } of scene.layers) {
    context.save();
    if (clip)
      context.clip(roundedRectPath({ left: clip.x, top: clip.y, width: clip.w, height: clip.h }, () => clip.radius));
    await lend(bytes, (picture) => context.drawImage(picture, place.x, place.y, place.w, place.h));
    context.restore();
  }
  if (scene.watermark) paintWatermark(context, scene, scene.watermark);
  return context;
}
