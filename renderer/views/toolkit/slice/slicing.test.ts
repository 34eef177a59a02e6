/*
 * Runs the slicing state without a component and compares the exact pixels of slices and free
 * lines. It covers the modes, the editing of lines, a change of picture and the trim.
 */
import { expect, test } from 'vitest';
import { nextTick, shallowRef } from 'vue';
import type { Size } from '#shell/pictures/surface';
import { normalizedFreeCuts } from './slices';
import { type Mode, useSlicing } from './slicing';

/**
 * The picture arrives after `useSlicing` is called because its watcher reacts only to a change,
 * and `nextTick` lets that watcher run.
 */
async function slicingOf(width: number, height: number) {
  const image = shallowRef<Size>();
  const slicing = useSlicing(() => image.value);
  async function load(size: Size) {
    image.value = size;
    await nextTick();
  }
  await load({ width, height });
  return { ...slicing, load };
}

// With three columns and four rows, the grid rounds 750 / 4 down to 187 and leaves 189 for the
// last row, while free lines round each position: 188, 375, 563. A width of 2 in three columns
// gives steps of 0, and the empty columns are dropped.
test.each<{ mode: Mode; size: [number, number]; widths: number[]; heights: number[] }>([
  { mode: 'grid', size: [1000, 750], widths: [333, 333, 334], heights: [187, 187, 187, 189] },
  { mode: 'free', size: [1000, 750], widths: [333, 334, 333], heights: [188, 187, 188, 187] },
  { mode: 'horizontal', size: [1000, 750], widths: [1000], heights: [187, 187, 187, 189] },
  { mode: 'vertical', size: [1000, 750], widths: [333, 333, 334], heights: [750] },
  { mode: 'fixed', size: [1700, 600], widths: [500, 500, 500, 200], heights: [200, 200, 200] },
  { mode: 'fixed', size: [2, 1], widths: [1, 1], heights: [1] },
  { mode: 'grid', size: [2, 4], widths: [2], heights: [1, 1, 1, 1] },
])('$mode cuts $size without a gap, an overlap or an empty slice', async ({ mode, size, widths, heights }) => {
  const { settings, setMode, slices } = await slicingOf(...size);
  // Comes before `setMode`, which seeds the free lines from the parts of that moment.
  settings.parts.y = 4;
  setMode(mode);
  const before = (sides: number[], index: number) => sides.slice(0, index).reduce((sum, side) => sum + side, 0);
  expect(slices.value).toEqual(
    heights.flatMap((h, row) =>
      widths.map((w, col) => ({ x: before(widths, col), y: before(heights, row), w, h, row, col })),
    ),
  );
});

test('lines keep their distance from the edges and from each other', () => {
  // 995 and 10 are pushed to the limits 980 and 20; 500 is dropped, being only 10 from the earlier
  // 510.
  expect(normalizedFreeCuts({ start: 0, end: 1000 }, [995, 510, 500, 10])).toEqual([20, 510, 980]);
  expect(normalizedFreeCuts({ start: 100, end: 140 }, [120])).toEqual([]);
});

test('lines are added into the widest gap, stop at their neighbours, and stay cleared', async () => {
  const { setMode, clearFreeCuts, addCut, moveCut, removeCut, freeCuts, load } = await slicingOf(1000, 39);
  setMode('free');
  clearFreeCuts();
  setMode('grid');
  setMode('free');
  // The lines land at 500, 250, 750 and 125, the first of equal gaps being split. A height of 39
  // has no room for two slices of 20.
  for (const axis of ['x', 'x', 'x', 'x', 'y'] as const) addCut(axis);
  expect(freeCuts.value).toEqual({ x: [125, 250, 500, 750], y: [] });
  moveCut('x', 0, 5);
  moveCut('x', 1, 900);
  removeCut('x', 3);
  expect(freeCuts.value.x).toEqual([20, 480, 500]);
  await load({ width: 300, height: 600 });
  expect(freeCuts.value).toEqual({ x: [100, 200], y: [200, 400] });
});

test('a trim takes at most 45 % of a side, and pushes lines aside only until one is edited', async () => {
  const { settings, setMode, moveCut, freeCuts, slices } = await slicingOf(1000, 800);
  setMode('free');
  Object.assign(settings, { trimEnabled: true, trim: { top: 0, right: 50, bottom: 0, left: 900 } });
  // The left trim of 900 is held to 450, so the line at 333 moves to 470, 20 from the new edge.
  expect(slices.value.slice(0, 3).map(({ x, w }) => [x, w])).toEqual([
    [450, 20],
    [470, 197],
    [667, 283],
  ]);
  settings.trimEnabled = false;
  expect(freeCuts.value.x).toEqual([333, 667]);
  settings.trimEnabled = true;
  // Moving one line stores both as they are shown, so the pushed 470 outlasts the trim.
  moveCut('x', 1, 700);
  settings.trimEnabled = false;
  expect(freeCuts.value.x).toEqual([470, 700]);
});
