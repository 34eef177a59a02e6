// The picture beneath all objects. It is no object of the canvas, so nothing can select, move or serialise it.
import { drawCopy, type Region, type Size } from '#shell/pictures/surface';
import { type Filters, paintFiltered } from './filters';
import { computeFitSize, type Placement, scaleSize } from './geometry';
import { keepPicture, type Picture, sizeOf } from './pictures';

export interface BaseImage extends Placement {
  /** In its own pixels */
  size: Size;
  /** As large as it shows. It stays decoded, so that undo and redo never wait for a picture. */
  preview: ImageBitmap;
  original: ReturnType<typeof keepPicture>;
}

export function createBaseImage(picture: Picture, area: Size): BaseImage {
  const size = sizeOf(picture.pixels);
  const placement = computeFitSize(size, area);
  const shown = scaleSize(size, Math.min(1, placement.displayScale * devicePixelRatio));
  const preview = drawCopy(picture.pixels, shown).transferToImageBitmap();
  return { ...placement, size, preview, original: keepPicture(picture) };
}

function onScreen({ left, top, width, height }: Region, { a, d, e, f }: DOMMatrix): Region {
  return {
    left: Math.round(left * a + e),
    top: Math.round(top * d + f),
    width: Math.max(1, Math.round(width * a)),
    height: Math.max(1, Math.round(height * d)),
  };
}

/** Paints the filtered picture from a layer of the canvas's size, which is made anew only when its look changes. */
export function createBasePainter(requestRepaint: () => void) {
  const layer = new OffscreenCanvas(1, 1);
  const layerContext = layer.getContext('2d') as OffscreenCanvasRenderingContext2D;
  let painted: unknown[] = [];

  /** Zoomed in, the preview stands in until the picture itself is decoded. */
  function sharpestFor(box: Region, { preview, original, size }: BaseImage) {
    if (Math.min(box.width, size.width) <= preview.width + 1) return preview;
    if (!original.peek()) original.load().then(requestRepaint, console.error);
    return original.peek() ?? preview;
  }

  return function paintBase(context: CanvasRenderingContext2D, base: BaseImage, filters: Filters) {
    const box = onScreen(base.region, context.getTransform());
    const visible = sizeOf(context.canvas);
    const picture = sharpestFor(box, base);
    const look = [picture, filters, ...Object.values(box), ...Object.values(visible)];
    if (look.some((part, index) => part !== painted[index])) {
      if (layer.width !== visible.width || layer.height !== visible.height) Object.assign(layer, visible);
      layerContext.reset();
      layerContext.imageSmoothingQuality = 'medium';
      paintFiltered(layerContext, { picture, box, visible, filters });
      painted = look;
    }
    context.save();
    context.resetTransform();
    context.drawImage(layer, 0, 0);
    context.restore();
  };
}
