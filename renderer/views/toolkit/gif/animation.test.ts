/*
 * Checks the size a GIF takes from its first frame, and where a frame of another shape is placed.
 */
import { expect, test } from 'vitest';
import { frameScene, gifSize } from './animation';

// 900 × 500 / 1600 is 281.25, which ends as the even 280; 301 by 201 already fits and only loses
// its odd pixels.
test.each([
  [1600, 900, 500, 280],
  [900, 1600, 280, 500],
  [301, 201, 300, 200],
  [1600, 2, 500, 1],
])('a first frame of %i by %i makes a GIF of %i by %i', (firstWidth, firstHeight, width, height) => {
  expect(gifSize({ width: firstWidth, height: firstHeight }, 500)).toEqual({ width, height });
});

test('a frame of another shape stands between bands', () => {
  const { layers } = frameScene({ width: 900, height: 1600, bytes: new Blob() }, { width: 500, height: 280 });
  // The width is 900 × 280 / 1600 = 157.5, leaving (500 − 157.5) / 2 = 171.25 on each side.
  expect(layers[0]?.place).toEqual({ x: 171.25, y: 0, w: 157.5, h: 280 });
});
