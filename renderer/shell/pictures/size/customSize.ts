// The rules of the editor in which a ratio or a size in pixels is typed.

import { clamp } from '#common/numbers';
import {
  isWithinCustomAspectRatioRange,
  parsePixels,
  parseRatio,
  resolveSizeToPixelsDetailed,
  type SizeTarget,
} from '#common/pictures/imageSize';

export type Direction = 'square' | 'landscape' | 'portrait';

/** An emptied field holds a text. */
type TypedSides = Record<'w' | 'h', number | string>;

export interface SizeDraft {
  tab: 'ratio' | 'pixels';
  ratio: TypedSides;
  pixels: TypedSides;
}

const OUT_OF_RANGE = '自定义尺寸范围为 1:3 到 3:1';
const USUAL_RATIOS = { square: { w: 1, h: 1 }, landscape: { w: 3, h: 2 }, portrait: { w: 2, h: 3 } };

export const newDraft = (): SizeDraft => ({ tab: 'ratio', ratio: { w: 1, h: 1 }, pixels: { w: 1024, h: 1024 } });

export function directionForValue(value: string): Direction {
  const sides = parseRatio(value) ?? parsePixels(value);
  if (!sides || sides.w === sides.h) return 'square';
  return sides.w > sides.h ? 'landscape' : 'portrait';
}

/** What the editor opens with: the chosen size, unless the user is looking at another direction. */
export function draftFor(last: SizeDraft, value: string, shown?: Direction): SizeDraft {
  if (shown && (!value || directionForValue(value) !== shown)) {
    return { ...last, tab: 'ratio', ratio: { ...USUAL_RATIOS[shown] } };
  }
  const pixels = parsePixels(value);
  if (pixels) return { ...last, tab: 'pixels', pixels };
  const ratio = parseRatio(value);
  return ratio ? { ...last, tab: 'ratio', ratio } : last;
}

interface DraftOutcome {
  /** What confirming chooses; none while the fields are wrong. */
  value?: string;
  /** The pixels that would be sent, or what is wrong */
  preview: string;
  note?: string;
}

export function judgeDraft(draft: SizeDraft, target: SizeTarget): DraftOutcome {
  const w = Number(draft[draft.tab].w);
  const h = Number(draft[draft.tab].h);
  if (!isWithinCustomAspectRatioRange(w, h)) return { preview: OUT_OF_RANGE, note: OUT_OF_RANGE };

  const isRatio = draft.tab === 'ratio';
  const typed = isRatio ? `${w}:${h}` : `${w}x${h}`;
  const sent = resolveSizeToPixelsDetailed(typed, target);
  if (!sent) return { preview: '格式非法' };

  const isOnlySnapped = !isRatio && sent.w === w - (w % 16) && sent.h === h - (h % 16);
  const adjustment = isOnlySnapped ? '已自动调整为 16 的倍数' : '已按模型能力域自动调整';
  return { value: isRatio ? typed : sent.pixels, preview: sent.pixels, note: sent.clamped ? adjustment : undefined };
}

const MARGIN = 8;

type Box = { width: number; height: number };

/** Below the anchor where there is room, otherwise above it, and never outside the window */
export function placeBeside(anchor: { left: number; top: number; bottom: number }, editor: Box, window: Box) {
  const fitsBelow = anchor.bottom + MARGIN + editor.height <= window.height - MARGIN;
  const top = fitsBelow ? anchor.bottom + MARGIN : anchor.top - MARGIN - editor.height;
  return {
    left: clamp(anchor.left, MARGIN, window.width - MARGIN - editor.width),
    top: clamp(top, MARGIN, window.height - MARGIN - editor.height),
  };
}
