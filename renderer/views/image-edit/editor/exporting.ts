// The scene at the picture's own resolution, painted apart from the screen: no zoom, handle or helper can reach it.
import type { FabricObject, TMat2D } from 'fabric';
import { createSurface, type Region, type Size } from '#shell/pictures/surface';
import type { Editor } from './editor';
import { paintFiltered } from './filters';
import { type Placement, toPixels } from './geometry';
import { isLayer } from './objects';

/** A turn or flip: how large the result is, and where the picture's pixels go in it */
export type Orientation = (size: Size) => { size: Size; matrix: TMat2D };

interface Export {
  /** In scene units; the whole picture unless given */
  region?: Region;
  withLayers?: boolean;
  orientation?: Orientation;
}

/** Paints objects of the scene into a context whose units are the picture's pixels. */
export function paintObjects(
  context: OffscreenCanvasRenderingContext2D,
  objects: FabricObject[],
  { region, displayScale }: Placement,
) {
  context.direction = 'ltr'; // or the library, to draw a text, would set an attribute on a canvas that has none
  context.scale(1 / displayScale, 1 / displayScale);
  context.translate(-region.left, -region.top);
  for (const object of objects) object.render(context as unknown as CanvasRenderingContext2D);
}

/** Only within the editor's turn. The caller closes the picture. */
export async function flattenToImage(editor: Editor, { region, withLayers = true, orientation }: Export = {}) {
  const base = editor.base.value;
  const picture = await base.original.load();
  editor.deselect();
  const cut = toPixels(region ?? base.region, base);
  const turned = orientation?.(cut);
  const context = createSurface(turned?.size ?? cut);
  if (turned) context.setTransform(...turned.matrix);

  context.imageSmoothingEnabled = false; // pixel for pixel
  const box = { left: -cut.left, top: -cut.top, ...base.size };
  paintFiltered(context, { picture, box, visible: cut, filters: editor.filters.value });

  context.imageSmoothingEnabled = true;
  context.translate(box.left, box.top);
  if (withLayers) paintObjects(context, editor.objectsWhere(isLayer), base);
  return context.canvas.transferToImageBitmap();
}
