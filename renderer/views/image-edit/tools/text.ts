/*
 * Adds texts in the size and colour set in the panel, and turns the scaling of a text into a
 * change of its font size. The scaling listener stays on the canvas and serves every IText there,
 * whichever way it was added.
 */
import { IText, type Transform } from 'fabric';
import { ref } from 'vue';
import type { Editor } from '../editor/editor';
import { TOP_LEFT } from '../editor/objects';

const SMALLEST_FONT = 8;

/** A text grows by its font and is never stretched. The side opposite the handle stays where it is. */
function turnScaleIntoFontSize(text: IText, { originX, originY }: Transform) {
  // Read before the change, because a new font size alters the box. The same point is put back in
  // its place afterwards.
  const anchor = text.getPositionByOrigin(originX, originY);
  // A size of 32 scaled by 1.5 becomes 48 at scale 1; scaled by 0.1 it would be 3 and is held at
  // 8.
  text.set({ fontSize: Math.max(SMALLEST_FONT, Math.round(text.fontSize * text.scaleX)), scaleX: 1, scaleY: 1 });
  text.setPositionByOrigin(anchor, originX, originY);
}

export function useText(editor: Editor) {
  const { canvas } = editor;
  const textContent = ref('文字');
  const textFontSize = ref(32);
  const textColor = ref('#ffffff');

  function addText() {
    const text = new IText(textContent.value, {
      ...TOP_LEFT,
      left: canvas.width / 2 - 50,
      top: canvas.height / 2 - 20,
      fontSize: textFontSize.value,
      fill: textColor.value,
      fontFamily: 'sans-serif',
    });
    editor.addSelected(text, 'text');
    editor.saveHistory();
  }

  canvas.on('object:scaling', ({ target, transform }) => {
    if (target instanceof IText) turnScaleIntoFontSize(target, transform);
  });

  return { textContent, textFontSize, textColor, addText };
}
