/*
 * Checks where watermark text lands on an 800 by 600 picture, once for a single anchored text and
 * once for the tiled grid. Only the placement functions are called, so no canvas is needed.
 */
import { expect, test } from 'vitest';
import { anchorPlace, DEFAULT_WATERMARK, tilePlaces } from './watermark';

const size = { width: 800, height: 600 };

test.each([
  { position: 'br', place: { x: 780, y: 562, align: 'right' } },
  { position: 'tl', place: { x: 20, y: 38, align: 'left' } },
  { position: 'cc', place: { x: 400, y: 300, align: 'center' } },
] as const)('the text at $position', ({ position, place }) => {
  expect(anchorPlace(size, { ...DEFAULT_WATERMARK, position })).toEqual(place);
});

test('tiles form a grid that reaches the corners at any angle, never closer than 50 pixels', () => {
  const places = (tileGap: number, textWidth = 100) => tilePlaces(size, { ...DEFAULT_WATERMARK, tileGap }, textWidth);
  // The diagonal is 1000, so columns start at -1000 and go on by 180 + 100; the reach of 1000 / 2
  // + 2 * 36 = 572 drops those too far out on either side.
  expect(
    places(180)
      .filter(({ y }) => y === 80)
      .map(({ x }) => x),
  ).toEqual([-440, -160, 120, 400]);
  expect([...new Set(places(180).map(({ y }) => y))]).toEqual([-460, -280, -100, 80, 260, 440]);
  expect(places(40)).toEqual(places(50));
  expect(places(180, 3000)).toContainEqual({ x: -1000, y: 80 }); // begins and ends outside, and crosses the picture
});
