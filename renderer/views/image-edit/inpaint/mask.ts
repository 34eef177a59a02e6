// The region that is to be repainted: objects on the canvas, with a history of their own.

import { Rect } from 'fabric';
import { readonly, ref, watch } from 'vue';
import { clamp } from '#common/numbers';
import { showToast } from '#shell/controls/overlays/toast';
import type { Brush, BrushStyle } from '../editor/brush';
import type { Editor } from '../editor/editor';
import { isMask, type MaskRole, type ObjectRecord, TOP_LEFT } from '../editor/objects';
import { createSteps } from '../editor/steps';
import { generateMaskImage } from './maskImage';
import { addShapeListeners, MASK_COLOR } from './maskShapes';

type MaskShape = 'brush' | 'eraser' | 'rect' | 'ellipse';

export const MASK_BRUSH = { min: 5, max: 100 };
const MOST_STEPS = 30;

/**
 * The role decides how a stroke counts in the finished mask: maskImage.ts paints roles that end in
 * "erase" black and the others white. The colours here serve only the view on the canvas.
 */
const STROKES = {
  brush: { role: 'mask', color: MASK_COLOR, ringColor: '#f97316' },
  eraser: { role: 'mask-erase', color: 'rgba(80, 80, 80, 0.55)', ringColor: '#888888' },
} as const;

/**
 * Each role and its opposite point at each other, so inverting twice gives every object its first
 * role back.
 */
const INVERSE: Record<MaskRole, MaskRole> = {
  mask: 'mask-erase',
  'mask-erase': 'mask',
  'mask-shape': 'mask-shape-erase',
  'mask-shape-erase': 'mask-shape',
};

export type Mask = ReturnType<typeof useMask>;

export function useMask(editor: Editor, brush: Brush) {
  const { canvas } = editor;
  const maskShape = ref<MaskShape>('brush');
  const maskBrushSize = ref(30);
  const maskFeather = ref(3);

  const steps = createSteps<ObjectRecord[]>([], MOST_STEPS);
  // History, undo and the final mask work on records of the mask objects alone; other objects on
  // the canvas stay out of them.
  const recordMask = () => editor.recordObjects(isMask);
  const pushMaskHistory = () => steps.push(recordMask());
  const hasAnyMask = () => canvas.getObjects().some(isMask);
  // Steps that were painted on another picture would land in the wrong place.
  watch(editor.base, () => steps.restart(recordMask()), { flush: 'sync' });

  let removeShapeListeners: (() => void) | undefined;

  // Does no harm when no shape listeners are set, so it can run before each change of mode as well
  // as when the tool is left.
  function leaveMode() {
    brush.putDown();
    removeShapeListeners?.();
    removeShapeListeners = undefined;
  }

  function applyMaskShapeMode() {
    leaveMode();
    const shape = maskShape.value;
    // Rectangles and ellipses need pointer listeners of their own, while brush and eraser share
    // the editor's brush. The style is passed as a function, so the width is read from
    // maskBrushSize when the brush asks for it.
    if (shape === 'rect' || shape === 'ellipse')
      removeShapeListeners = addShapeListeners(editor, shape, pushMaskHistory);
    else brush.pickUp((): BrushStyle => ({ ...STROKES[shape], width: maskBrushSize.value, onStroke: pushMaskHistory }));
  }

  // With another tool active the choice is only stored; entering the inpaint tool applies it.
  function setMaskShape(shape: MaskShape) {
    maskShape.value = shape;
    if (editor.activeTool.value === 'inpaint') applyMaskShapeMode();
  }

  // The result stays within MASK_BRUSH: 30 and a step of 5 give 35, while 8 and a step of -5 give
  // 5, not 3.
  function resizeBrush(by: number) {
    maskBrushSize.value = clamp(maskBrushSize.value + by, MASK_BRUSH.min, MASK_BRUSH.max);
  }

  function undoMaskStroke() {
    const records = steps.move(-1);
    if (records) editor.replaceObjects(isMask, records);
  }

  // The history restarts from the empty mask, so clearing is not pushed as one more step.
  function clearMask() {
    editor.replaceObjects(isMask, []);
    steps.restart([]);
  }

  /** Painting and erasing change places, on a ground that is all painted, or no longer is. */
  function invertMask() {
    const objects = editor.objectsWhere(isMask);
    const [lowest] = objects;
    if (!lowest) return showToast('请先涂抹区域再反转', { kind: 'warning' });
    // A ground on the canvas means that the mask is inverted now. One painted stroke, inverted,
    // becomes an erasing stroke over a full ground; inverted again, it paints once more and the
    // ground goes.
    const ground = objects.find(({ data }) => data?.invertFull);
    for (const object of objects) editor.dress(object, INVERSE[object.data?.role as MaskRole]);
    if (ground) canvas.remove(ground);
    else canvas.insertAt(canvas.getObjects().indexOf(lowest), createGround());
    // Pushed once, after roles and ground have both changed, so one undo takes back the whole
    // inversion.
    pushMaskHistory();
  }

  function createGround() {
    const { width, height } = canvas;
    const ground = new Rect({ ...TOP_LEFT, left: 0, top: 0, width, height, fill: MASK_COLOR, strokeWidth: 0 });
    ground.data = { role: 'mask-shape', invertFull: true };
    return editor.dress(ground);
  }

  editor.defineTool('inpaint', { enter: applyMaskShapeMode, leave: leaveMode });

  return {
    maskShape: readonly(maskShape),
    maskBrushSize,
    maskFeather,
    canUndoMask: steps.canUndo,
    hasAnyMask,
    setMaskShape,
    resizeBrush,
    undoMaskStroke,
    clearMask,
    invertMask,
    generateMask: () => generateMaskImage(recordMask(), editor.base.value, maskFeather.value),
  };
}
