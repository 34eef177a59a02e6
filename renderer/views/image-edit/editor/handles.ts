/*
 * Gives selected objects their look and a handle that deletes them. The handle draws itself on the
 * canvas, and when the mouse is released on it, it passes its object to the callback; the removal
 * itself is the caller's part.
 */
import { Control, type FabricObject, util } from 'fabric';

const BLUE = '#3b82f6';

/** The frame and handles of whatever is selected */
export const HANDLES = { borderColor: BLUE, cornerColor: BLUE, cornerSize: 8, transparentCorners: false };

/**
 * A diameter: the disc is drawn with radius 11, and the area that takes the pointer is 22 by 22.
 */
const DISC = 22;
const ARM = 5;

function renderDeleteIcon(context: CanvasRenderingContext2D, x: number, y: number, _: unknown, object: FabricObject) {
  context.save();
  context.translate(x, y);
  context.rotate(util.degreesToRadians(object.angle));
  context.fillStyle = '#ef4444';
  context.beginPath();
  context.arc(0, 0, DISC / 2, 0, 2 * Math.PI);
  context.fill();
  Object.assign(context, { strokeStyle: '#fff', lineWidth: 2, lineCap: 'round' });
  context.stroke(new Path2D(`M${-ARM} ${-ARM}L${ARM} ${ARM}M${ARM} ${-ARM}L${-ARM} ${ARM}`));
  context.restore();
}

/** The red cross at the upper right of a stroke, text or sticker */
export function createDeleteControl(remove: (object: FabricObject) => void) {
  return new Control({
    x: 0.5,
    y: -0.5,
    offsetX: 16,
    offsetY: -16,
    sizeX: DISC,
    sizeY: DISC,
    cursorStyle: 'pointer',
    render: renderDeleteIcon,
    mouseUpHandler(_event, { target }) {
      // An object that has already left its canvas is not handed to `remove` again.
      if (!target.canvas) return false;
      remove(target);
      return true;
    },
  });
}
