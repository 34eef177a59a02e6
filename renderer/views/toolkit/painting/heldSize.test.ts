/*
 * Checks which pictures a tool holds unreduced and how far the others shrink, with a usual limit
 * of 4096 for the longer side.
 */
import { expect, test } from 'vitest';
import { heldSize } from './heldSize';

// 1200 by 80,000 has 96 million pixels, four times what is kept, so each side is halved.
test.each([
  { why: 'a screenshot of a chat as it is', picture: [1080, 12_000], held: [1080, 12_000] },
  { why: 'a timeline as it is', picture: [12_000, 1080], held: [12_000, 1080] },
  { why: 'a longer one with as many pixels as it may have', picture: [1200, 80_000], held: [600, 40_000] },
  { why: 'a strip no longer than a JPEG can be', picture: [300, 70_000], held: [281, 65_500] },
  { why: 'a photo reduced', picture: [6000, 4000], held: [4096, 2731] },
  { why: 'a photo as it is, where the tool wants that', picture: [6000, 4000], held: [6000, 4000], keepsPhotos: true },
  { why: 'a larger one reduced', picture: [9000, 9000], held: [4899, 4899], keepsPhotos: true },
])('tools hold $why', ({ picture: [width = 0, height = 0], held, keepsPhotos }) => {
  expect(Object.values(heldSize({ width, height }, { maxSize: 4096, keepsPhotos }))).toEqual(held);
});
