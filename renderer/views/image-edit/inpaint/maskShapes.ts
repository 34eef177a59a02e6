// Rectangles and ellipses of the mask, dragged out with the pointer.
import { Ellipse, type FabricObject, type Point, Rect } from 'fabric';
import type { Editor } from '../editor/editor';
import { regionBetween } from '../editor/geometry';
import { TOP_LEFT } from '../editor/objects';

export const MASK_COLOR = 'rgba(255, 0, 0, 0.4)';
/**
 * In scene units, and the shorter side counts: a drag of 40 by 3 leaves nothing, nor does a plain
 * click, whose shape has no extent.
 */
const SMALLEST_SIDE = 4;

/** Drags make shapes of that kind until the answered function is called. */
export function addShapeListeners({ canvas, dress }: Editor, kind: 'rect' | 'ellipse', onShape: () => void) {
  let drag: { start: Point; preview: FabricObject } | undefined;

  function begin(start: Point) {
    const look = { ...TOP_LEFT, left: start.x, top: start.y, fill: MASK_COLOR, stroke: '#ef4444', strokeWidth: 1 };
    // A drag whose release never arrived would otherwise leave its preview on the canvas.
    dropPreview();
    drag = { start, preview: dress(kind === 'rect' ? new Rect(look) : new Ellipse(look), 'mask-shape-preview') };
    canvas.add(drag.preview);
  }

  function follow(pointer: Point) {
    if (!drag) return;
    const box = regionBetween(drag.start, pointer);
    // An ellipse takes its extent from its radii, so a box of 60 by 40 also gives rx 30 and ry 20.
    drag.preview.set(kind === 'rect' ? box : { ...box, rx: box.width / 2, ry: box.height / 2 }).setCoords();
    canvas.requestRenderAll();
  }

  function finish() {
    const shape = drag?.preview;
    // An undo during the drag has taken it off the canvas.
    if (!shape?.canvas || Math.min(shape.width, shape.height) < SMALLEST_SIDE) return dropPreview();
    // Forgotten before anything else happens to it, because the preview itself becomes the mask
    // shape. A later dropPreview would otherwise take the finished shape off the canvas.
    drag = undefined;
    dress(shape.set({ stroke: null, strokeWidth: 0 }), 'mask-shape').setCoords();
    canvas.requestRenderAll();
    // Called last, so that the history records the shape with its final role and without its
    // outline.
    onShape();
  }

  function dropPreview() {
    if (drag) canvas.remove(drag.preview);
    drag = undefined;
  }

  const listeners = [
    canvas.on('mouse:down', ({ scenePoint }) => begin(scenePoint)),
    canvas.on('mouse:move', ({ scenePoint }) => follow(scenePoint)),
    canvas.on('mouse:up', finish),
  ];
  canvas.defaultCursor = 'crosshair';

  // Also discards a shape that is still being dragged, so a change of tool leaves no preview
  // behind.
  return function removeShapeListeners() {
    for (const remove of listeners) remove();
    dropPreview();
    canvas.defaultCursor = 'default';
  };
}
