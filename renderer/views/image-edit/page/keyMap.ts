/*
 * Maps key presses on the editor page to commands of the workbench. A press is first checked for
 * belonging to a text field, a dialog or an input method; then commandOf picks a function without
 * running it. Only if there is one is the browser's default suppressed and the function called, so
 * unused keys keep their usual effect.
 */
import type { Workbench } from './workbench';

const BRUSH_STEP = 5;

/** Keys belong to the field that has the focus, and to any dialog that is open. */
function isForOthers({ target, isComposing }: KeyboardEvent, canvas: Element) {
  if (isComposing || canvas.closest('[inert]')) return true;
  if (!(target instanceof HTMLElement)) return false;
  return target.isContentEditable || Boolean(target.closest('input, textarea, [role="dialog"]'));
}

function maskCommand(key: string, { mask }: Workbench) {
  if (key === '[') return () => mask.resizeBrush(-BRUSH_STEP);
  if (key === ']') return () => mask.resizeBrush(BRUSH_STEP);
  // Any shape but the eraser switches to the eraser, so pressing the key twice from a rectangle
  // ends at the brush.
  if (key === 'e') return () => mask.setMaskShape(mask.maskShape.value === 'eraser' ? 'brush' : 'eraser');
  // The check keeps the key silent on an empty mask, where invertMask would show a warning.
  if (key === 'i') return () => mask.hasAnyMask() && mask.invertMask();
}

function commandOf(event: KeyboardEvent, workbench: Workbench): (() => unknown) | undefined {
  const { editor, mask, compare } = workbench;
  const key = event.key.toLowerCase();
  const isMasking = editor.activeTool.value === 'inpaint';
  if (key === 'delete' || key === 'backspace') return editor.deleteActiveObject;
  if (key === 'escape') return compare.comparison.value && compare.cancelCompare;
  // Mask letters count only without Ctrl or Meta, which leaves combinations such as Ctrl+E to the
  // browser.
  if (!event.ctrlKey && !event.metaKey) return isMasking ? maskCommand(key, workbench) : undefined;
  if (key === 'y' || (key === 'z' && event.shiftKey)) return editor.redo;
  // While masking, undo takes back mask steps first and reaches the picture's own history once
  // they are used up.
  if (key === 'z') return isMasking && mask.canUndoMask.value ? mask.undoMaskStroke : editor.undo;
}

export function handleKeyDown(event: KeyboardEvent, workbench: Workbench) {
  if (isForOthers(event, workbench.editor.canvas.getElement())) return;
  const command = commandOf(event, workbench);
  if (!command) return;
  event.preventDefault();
  command();
}
