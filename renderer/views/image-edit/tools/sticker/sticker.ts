/*
 * Places stickers on the canvas and changes the selected one. Placing waits for its turn in the
 * editor, since the image must be decoded first. Blending, opacity, flipping, copying and stacking
 * run at once through `change`, which does nothing unless a sticker is active and otherwise ends
 * with a history record. `selected` is a copy of the sticker's values for the panel, refreshed on
 * selection events and after such changes.
 */
import { FabricImage, type FabricObject } from 'fabric';
import { shallowRef } from 'vue';
import { decodeImage } from '#shell/pictures/images';
import { toastFailure } from '#shell/tellFailure';
import type { Editor } from '../../editor/editor';
import { recordObject, reviveObject } from '../../editor/objects';
import { STICKER_FAILED } from './stickerLibrary';

/** Of the canvas's shorter side */
const START_SIZE = 0.3;
/** New stickers fan out, so that none hides the one before. */
const FAN_STEP = 24;
/**
 * The offsets run 0, 24, 48, 72, 96, and the sixth sticker starts at 0 again.
 */
const FAN_PLACES = 5;
const COPY_OFFSET = 16;

export function useSticker(editor: Editor) {
  const { canvas } = editor;
  /** What the panel shows of the selected sticker; the opacity in per cent */
  const selected = shallowRef<{ blendMode: GlobalCompositeOperation; opacity: number }>();
  // Goes up only once an image has been decoded, so a failed one leaves no gap in the fan.
  let added = 0;

  function activeSticker() {
    const object = canvas.getActiveObject();
    // With several objects selected, Fabric's active object is the selection around them and not a
    // sticker, so the panel shows nothing.
    return object?.data?.role === 'sticker' ? object : undefined;
  }

  function syncStickerStateFromSelection() {
    const sticker = activeSticker();
    selected.value = sticker && {
      blendMode: sticker.globalCompositeOperation,
      opacity: Math.round(sticker.opacity * 100),
    };
  }
  // Fabric reports a switch from one object to another as an update, not as a new selection, so
  // all three events are needed.
  for (const event of ['selection:created', 'selection:updated', 'selection:cleared'] as const) {
    canvas.on(event, syncStickerStateFromSelection);
  }

  async function place(dataUri: string) {
    const image = await decodeImage(dataUri);
    // Scales the image's shorter side to 0.3 of the canvas's: on 800 by 600 that is 180, so an
    // image of 300 by 500 gets 0.6. An image that reports no size counts as 100, which avoids
    // dividing by zero.
    const scale = (START_SIZE * Math.min(canvas.width, canvas.height)) / (Math.min(image.width, image.height) || 100);
    const offset = (added++ % FAN_PLACES) * FAN_STEP;
    const centre = { left: canvas.width / 2 + offset, top: canvas.height / 2 + offset };
    editor.addSelected(new FabricImage(image, { ...centre, scaleX: scale, scaleY: scale }), 'sticker');
    editor.saveHistory();
  }

  function change(action: (sticker: FabricObject) => unknown, record = editor.saveHistory) {
    const sticker = activeSticker();
    if (!sticker) return;
    action(sticker);
    // Setting a property fires no selection event, so the panel's copy is refreshed by hand.
    syncStickerStateFromSelection();
    editor.repaint();
    record();
  }

  function duplicate(sticker: FabricObject) {
    const copy = reviveObject(recordObject(sticker));
    editor.addSelected(copy.set({ left: sticker.left + COPY_OFFSET, top: sticker.top + COPY_OFFSET }), 'sticker');
  }

  return {
    selected,
    /** Several arrive in the order of their calls. */
    addSticker: (dataUri: string) => editor.inTurn(() => place(dataUri)).catch(toastFailure(STICKER_FAILED)),
    updateStickerBlendMode: (mode: GlobalCompositeOperation) =>
      change((sticker) => sticker.set('globalCompositeOperation', mode)),
    // The panel counts in per cent, Fabric from 0 to 1. Recording is debounced, as the value may
    // change many times in a row.
    updateStickerOpacity: (percent: number) =>
      change((sticker) => sticker.set('opacity', percent / 100), editor.saveHistoryDebounced),
    flipSticker: (axis: 'x' | 'y') => change((sticker) => sticker.toggle(axis === 'x' ? 'flipX' : 'flipY')),
    duplicateSticker: () => change(duplicate),
    bringStickerForward: () => change((sticker) => canvas.bringObjectForward(sticker)),
    sendStickerBackward: () => change((sticker) => canvas.sendObjectBackwards(sticker)),
    deleteSelectedSticker: editor.deleteActiveObject,
  };
}
