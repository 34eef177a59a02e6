// Every mode cuts each axis at some positions; the slices are what lies between them. All of it in whole pixels.
import { clamp } from '#common/numbers';
import type { Size } from '#shell/pictures/surface';
import type { Rect } from '../painting/scene';

/** A stretch of one axis */
export interface Span {
  start: number;
  end: number;
}

export interface Slice extends Rect {
  row: number;
  col: number;
}

export type Trim = Record<'top' | 'right' | 'bottom' | 'left', number>;

/** Between two free lines, and between one and the edge */
const MIN_FREE_SLICE_SIZE = 20;

const ascending = (positions: number[]) => positions.toSorted((a, b) => a - b);
const between = (parts: number, at: (index: number) => number) =>
  Array.from({ length: parts - 1 }, (_, index) => at(index + 1));

export const mostTrim = (side: number) => Math.floor(0.45 * side);

/** What is left of each axis */
export function trimmed({ width, height }: Size, trim?: Trim) {
  function span(side: number, before = 0, after = 0): Span {
    const within = (margin: number) => clamp(margin, 0, mostTrim(side));
    return { start: within(before), end: side - within(after) };
  }
  return { x: span(width, trim?.left, trim?.right), y: span(height, trim?.top, trim?.bottom) };
}

/** The last part takes the remainder. */
export function evenCuts({ start, end }: Span, parts: number) {
  return between(parts, (index) => start + index * Math.floor((end - start) / parts));
}

export function fixedCuts({ start, end }: Span, size: number) {
  const step = Math.max(1, size);
  return between(Math.ceil((end - start) / step), (index) => start + index * step);
}

/** The free lines that a grid suggests: unlike its own cuts, at the nearest pixel */
export function seededCuts({ start, end }: Span, parts: number) {
  return between(parts, (index) => Math.round(start + ((end - start) * index) / parts));
}

/** Stored lines as they can be used within the span. Of two that are too close, the one stored first stays. */
export function normalizedFreeCuts({ start, end }: Span, stored: readonly number[]) {
  const [lowest, highest] = [start + MIN_FREE_SLICE_SIZE, end - MIN_FREE_SLICE_SIZE];
  if (highest <= lowest) return [];
  const kept: number[] = [];
  for (const position of stored) {
    const cut = Math.round(clamp(position, lowest, highest));
    if (kept.every((other) => Math.abs(other - cut) >= MIN_FREE_SLICE_SIZE)) kept.push(cut);
  }
  return ascending(kept);
}

function partsOf({ start, end }: Span, cuts: number[]): Span[] {
  return [start, ...cuts].map((from, index) => ({ start: from, end: cuts[index] ?? end }));
}

/** With one more line in the middle of the widest gap; none when there is no room. */
export function withAddedCut(span: Span, cuts: number[]) {
  const width = ({ start, end }: Span) => end - start;
  const widest = partsOf(span, cuts).reduce((best, part) => (width(part) > width(best) ? part : best));
  if (width(widest) < 2 * MIN_FREE_SLICE_SIZE) return undefined;
  return ascending([...cuts, Math.round((widest.start + widest.end) / 2)]);
}

/** A line stops short of its neighbours. */
export function withMovedCut(span: Span, cuts: number[], index: number, position: number) {
  const lowest = (cuts[index - 1] ?? span.start) + MIN_FREE_SLICE_SIZE;
  const highest = (cuts[index + 1] ?? span.end) - MIN_FREE_SLICE_SIZE;
  return cuts.with(index, Math.round(clamp(position, lowest, highest)));
}

/** Row by row, without those that have no pixel */
export function slicesOf(area: Record<'x' | 'y', Span>, cuts: Record<'x' | 'y', number[]>): Slice[] {
  const [columns = [], rows = []] = (['x', 'y'] as const).map((axis) =>
    partsOf(area[axis], cuts[axis]).filter(({ start, end }) => end > start),
  );
  return rows.flatMap(({ start: y, end: bottom }, row) =>
    columns.map(({ start: x, end: right }, col) => ({ x, y, w: right - x, h: bottom - y, row, col })),
  );
}
