/*
 * Connects the draw tool to the brush, which is picked up on entering and put down on leaving. The
 * style is passed as a function, so size and colour can be read anew instead of being fixed on
 * entry.
 */
import { ref } from 'vue';
import type { Brush, BrushStyle } from '../editor/brush';
import type { Editor } from '../editor/editor';

export function useDraw(editor: Editor, brush: Brush) {
  const drawBrushSize = ref(5);
  const drawColor = ref('#ff0000');

  const style = (): BrushStyle => ({
    width: drawBrushSize.value,
    color: drawColor.value,
    ringColor: drawColor.value,
    role: 'draw',
    onStroke: editor.saveHistory,
  });
  editor.defineTool('draw', { enter: () => brush.pickUp(style), leave: brush.putDown });

  return { drawBrushSize, drawColor };
}
