/*
 * Checks the editor's pure rules without a canvas: fitting a picture, converting back to its
 * pixels, stepping through history and building the filter string.
 */
import { expect, test } from 'vitest';
import { buildFilterPipeline, NO_FILTERS } from './filters';
import { computeFitSize, toPixels } from './geometry';
import { createSteps } from './steps';

const AREA = { width: 1224, height: 824 };

test('a picture is shrunk into the middle of the canvas and never enlarged', () => {
  // The padding of 24 leaves 1200 by 800, and the margin of 64 leaves room for 1136 by 736. Height
  // is the tighter side: 736 / 3000 is less than 1136 / 4000.
  expect(computeFitSize({ width: 4000, height: 3000 }, AREA)).toEqual({
    canvasSize: { width: 1200, height: 800 },
    displayScale: 736 / 3000,
    region: { left: 109, top: 32, width: expect.closeTo(981.33), height: 736 },
  });
  expect(computeFitSize({ width: 200, height: 100 }, { width: 0, height: 100 })).toMatchObject({
    canvasSize: { width: 240, height: 240 },
    displayScale: 1,
  });
});

test('no size of picture loses a row or a column on its way through the scene', () => {
  for (let width = 1; width < 6000; width += 7) {
    const placement = computeFitSize({ width, height: 6001 - width }, AREA);
    expect(toPixels(placement.region, placement)).toEqual({ left: 0, top: 0, width, height: 6001 - width });
  }
});

test('the history forgets its oldest steps, and what could be redone once a new one comes', () => {
  const steps = createSteps('opened', 3);
  for (const state of ['a', 'b', 'c']) steps.push(state);
  // With a limit of 3 the third push drops 'opened', leaving a, b, c. A move past either end
  // answers undefined and stays put, so 'd' is then pushed after 'a'.
  expect([steps.move(1), steps.move(-1), steps.move(-1), steps.move(-1)]).toEqual([undefined, 'b', 'a', undefined]);
  steps.push('d');
  expect([steps.canRedo.value, steps.move(-1), steps.canUndo.value]).toEqual([false, 'a', false]);
});

test('sliders come before presets, and the blur grows with the picture', () => {
  const filters = { ...NO_FILTERS, saturation: 30, blur: 50, presets: ['invert', 'sepia', 'invert'] as const };
  const presets = 'invert(1) sepia(1) invert(1)';
  // Levels at 0 are left out. Blur 50 is half of 2% of the longer side: 8 of 800, 40 of 4000.
  expect(buildFilterPipeline(filters, { width: 800, height: 600 })).toBe(`saturate(130%) blur(8px) ${presets}`);
  expect(buildFilterPipeline(filters, { width: 3000, height: 4000 })).toBe(`saturate(130%) blur(40px) ${presets}`);
});
