/*
 * Turns or mirrors the picture by flattening the scene through a matrix and making the result the
 * new base image.
 */
import { toastFailure } from '#shell/tellFailure';
import type { Editor } from '../editor/editor';
import { flattenToImage, type Orientation } from '../editor/exporting';

/**
 * A point (x, y) goes to (y, width - x), so the top right corner becomes the top left.
 */
const LEFT: Orientation = ({ width, height }) => ({
  size: { width: height, height: width },
  matrix: [0, -1, 1, 0, 0, width],
});
/**
 * A point goes to (height - y, x), so the bottom left corner becomes the top left.
 */
const RIGHT: Orientation = ({ width, height }) => ({
  size: { width: height, height: width },
  matrix: [0, 1, -1, 0, height, 0],
});
/**
 * Mirroring alone would put the picture at negative x; the shift by its width brings it back into
 * the frame.
 */
const ACROSS: Orientation = (size) => ({ size, matrix: [-1, 0, 0, 1, size.width, 0] });
const UPSIDE_DOWN: Orientation = (size) => ({ size, matrix: [1, 0, 0, -1, 0, size.height] });

export function useRotate(editor: Editor) {
  function orient(orientation: Orientation) {
    return editor.changeScene(async () => {
      editor.replaceBaseImage({ pixels: await flattenToImage(editor, { orientation }) });
      editor.saveHistory();
    });
  }

  return {
    rotateImage: (degrees: -90 | 90) => orient(degrees > 0 ? RIGHT : LEFT).catch(toastFailure('旋转失败: ')),
    flipImage: (direction: 'h' | 'v') =>
      orient(direction === 'h' ? ACROSS : UPSIDE_DOWN).catch(toastFailure('翻转失败: ')),
  };
}
