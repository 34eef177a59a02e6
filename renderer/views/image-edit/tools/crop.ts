/*
 * Crops the picture to a rectangle that the user moves and resizes over it. Entering the tool puts
 * the rectangle up, leaving takes it away, and a restore puts up a new one. While it exists,
 * painting shades the rest of the picture. Applying flattens the scene within the rectangle and
 * makes the result the new base image.
 */
import { Rect } from 'fabric';
import { showToast } from '#shell/controls/overlays/toast';
import type { Region } from '#shell/pictures/surface';
import { toastFailure } from '#shell/tellFailure';
import type { Editor } from '../editor/editor';
import { flattenToImage } from '../editor/exporting';
import { HANDLES } from '../editor/handles';
import { TOP_LEFT } from '../editor/objects';

/**
 * Share of each side left free at the start: in a picture shown 1000 wide the rectangle begins 100
 * in and is 800 wide.
 */
const INSET = 0.1;
const LINE = 2;

/** What the middle of the rectangle's line encloses */
function getObjectRegion(rect: Rect): Region {
  const { x, y } = rect.getCenterPoint();
  // Fabric's width leaves out the stroke, so width times scale measures from the middle of one
  // line to the middle of the other.
  const width = rect.width * rect.scaleX;
  const height = rect.height * rect.scaleY;
  return { left: x - width / 2, top: y - height / 2, width, height };
}

/** A dashed line alone is lost on a busy photo. */
function shadeAround(context: CanvasRenderingContext2D, kept: Region, picture: Region) {
  const pathOf = ({ left, top, width, height }: Region) => `M${left} ${top}h${width}v${height}h${-width}z`;
  context.save();
  // Where the rectangle reaches beyond the picture it lies in one path only, and the even-odd fill
  // would shade it there. The clip keeps the shade on the picture.
  context.clip(new Path2D(pathOf(picture)));
  context.fillStyle = 'rgba(0, 0, 0, 0.45)';
  context.fill(new Path2D(pathOf(picture) + pathOf(kept)), 'evenodd');
  context.restore();
}

export function useCrop(editor: Editor) {
  const { canvas } = editor;
  let cropRect: Rect | undefined;

  function initCrop() {
    const { left, top, width, height } = editor.base.value.region;
    // A top left position counts from the outer edge of the stroke. Half the line is taken off so
    // that its middle falls on the inset.
    cropRect = new Rect({
      ...TOP_LEFT,
      left: left + width * INSET - LINE / 2,
      top: top + height * INSET - LINE / 2,
      width: width * (1 - 2 * INSET),
      height: height * (1 - 2 * INSET),
      fill: 'transparent',
      stroke: HANDLES.borderColor,
      strokeWidth: LINE,
      strokeDashArray: [5, 5],
      strokeUniform: true,
      hasBorders: false,
      lockRotation: true,
      lockSkewingX: true,
      lockSkewingY: true,
    });
    cropRect.setControlVisible('mtr', false);
    // Lets the corner handles change width and height independently. It holds for the whole
    // canvas, so removeCropRect sets it back.
    canvas.uniformScaling = false;
    canvas.selection = false; // together with other objects it could be turned after all
    editor.addSelected(cropRect, 'crop-rect');
  }

  function removeCropRect() {
    if (cropRect) canvas.remove(...editor.objectsWhere((object) => object === cropRect));
    cropRect = undefined;
    canvas.uniformScaling = true;
  }

  async function crop() {
    // Fabric sets `canvas` on an object only while it is on one, so a rectangle that is gone crops
    // nothing.
    if (!cropRect?.canvas) return;
    editor.deselect();
    editor.replaceBaseImage({ pixels: await flattenToImage(editor, { region: getObjectRegion(cropRect) }) });
    // Leaving the tool removes the rectangle before the new state is recorded.
    editor.selectTool('select');
    editor.saveHistory();
    showToast('裁剪已应用', { kind: 'success' });
  }

  editor.defineTool('crop', {
    enter: initCrop,
    leave: removeCropRect,
    afterRestore: initCrop,
    paint(context, paintScene) {
      paintScene();
      if (cropRect) shadeAround(context, getObjectRegion(cropRect), editor.base.value.region);
    },
  });

  return {
    applyCrop: () => editor.changeScene(crop).catch(toastFailure('裁剪失败: ')),
    cancelCrop: () => editor.selectTool('select'),
  };
}
