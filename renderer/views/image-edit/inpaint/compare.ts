// The candidates of a run, until one is applied or all are let go.
import { onScopeDispose, ref, shallowRef } from 'vue';
import { showToast } from '#shell/controls/overlays/toast';
import type { Editor } from '../editor/editor';
import { whileBusy } from '../editor/failures';
import { makeThumbnail } from '../editor/pictures';
import type { InpaintForm } from './form';
import { blendWithMask } from './maskImage';

/**
 * Whoever clears the comparison also closes these bitmaps, so nothing may keep one of them beyond
 * that.
 */
export interface Comparison {
  before: ImageBitmap;
  mask: ImageBitmap;
  candidates: ImageBitmap[];
}

export interface AppliedResult {
  thumbnail: string;
  prompt: string;
  timestamp: number;
}

const MOST_RESULTS = 12;
const THUMBNAIL_SIDE = 64;

export type Compare = ReturnType<typeof useCompare>;

export function useCompare(editor: Editor, { inpaintPrompt, compositeBlend, keepEditLayers }: InpaintForm) {
  const comparison = shallowRef<Comparison>();
  const applying = ref(false);
  /** The newest first */
  const inpaintHistory = shallowRef<AppliedResult[]>([]);

  function exitCompareMode() {
    const { before, mask, candidates = [] } = comparison.value ?? {};
    // Cleared before the bitmaps are closed, so that nobody who reads the comparison finds closed
    // pictures. With no comparison open, this does nothing.
    comparison.value = undefined;
    for (const picture of [before, mask, ...candidates]) picture?.close();
  }
  // Waits its turn, because an apply that is still running reads these bitmaps.
  onScopeDispose(() => editor.inTurn(exitCompareMode));

  /** Asked before the picture is used, which has no part of the candidates that the user sees; tells what to do first. */
  function isDecided() {
    if (comparison.value) showToast('请先确认或取消当前对比', { kind: 'warning' });
    return !comparison.value;
  }

  function cancelCompare() {
    // While a result is being applied its pictures are in use, so cancelling is ignored.
    if (!comparison.value || applying.value) return;
    exitCompareMode();
    showToast('已取消应用');
  }

  async function apply({ before, mask }: Comparison, candidate: ImageBitmap) {
    // Without blending the candidate is copied: `exitCompareMode` closes the candidate itself,
    // while the base image goes on using `pixels`.
    const pixels = compositeBlend.value ? blendWithMask(before, candidate, mask) : await createImageBitmap(candidate);
    const thumbnail = await makeThumbnail(pixels, THUMBNAIL_SIDE);
    // Everything that can fail while being awaited is done by now, so such a failure leaves scene
    // and comparison as they were. `replaceBaseImage` records no step itself, hence the save right
    // after it.
    editor.replaceBaseImage({ pixels }, { keepLayers: keepEditLayers.value });
    editor.saveHistory();
    editor.selectTool(editor.activeTool.value); // what it had on the canvas has gone
    const result = { thumbnail, prompt: inpaintPrompt.value, timestamp: Date.now() };
    // A thirteenth result pushes out the oldest.
    inpaintHistory.value = [result, ...inpaintHistory.value].slice(0, MOST_RESULTS);
    exitCompareMode();
    showToast('已应用重绘结果', { kind: 'success' });
  }

  async function applyCompareResult(index: number) {
    const open = comparison.value;
    const candidate = open?.candidates[index];
    // An index without a candidate, or no open comparison, does nothing.
    if (open && candidate)
      await whileBusy(applying, '应用失败：', () => editor.changeScene(() => apply(open, candidate)));
  }

  return { comparison, applying, inpaintHistory, applyCompareResult, cancelCompare, isDecided };
}
