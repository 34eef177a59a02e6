/*
 * Pins the geometry of the collage: slot sizes for each template, the two reasons why a layout is
 * refused, and how pictures are fitted, moved and zoomed inside their slots. The expected numbers
 * follow from the shared settings in `usual`, which single tests override.
 */
import { expect, test } from 'vitest';
import { type Collage, collageScene, computeLayout, layoutProblem, UNADJUSTED, zoomed } from './layout';

const usual: Collage = {
  template: 'vertical',
  gap: 8,
  padding: 16,
  radius: 8,
  outputWidth: 1600,
  bgColor: '#fff',
  cropToFill: true,
};
const pictures = (count: number, width: number, height: number) =>
  Array.from({ length: count }, () => ({ width, height, bytes: new Blob() }));

// Vertical: cells are 1600 - 2 * 16 = 1568 wide and 1568 * 300 / 400 = 1176 high, so the third
// starts at 16 + 2 * (1176 + 8) = 2384. Horizontal takes the smallest height over width, 0.5, for
// both cells: 780 by 390.
test.each([
  { template: 'vertical', of: pictures(3, 300, 400), height: 3576, count: 3, last: [16, 2384, 1568, 1176] },
  {
    template: 'horizontal',
    of: [...pictures(1, 1000, 500), ...pictures(1, 500, 1000)],
    height: 422,
    count: 2,
    last: [804, 16, 780, 390],
  },
  { template: 'grid2x2', of: pictures(2, 4, 3), height: 1600, count: 4, last: [804, 804, 780, 780] },
  { template: 'grid3x3', of: pictures(2, 4, 3), height: 1600, count: 9, last: [1067, 1067, 517, 517] },
  { template: 'mosaic', of: pictures(9, 4, 3), height: 1600, count: 6, last: [1067, 1067, 517, 517] },
] as const)('the $template template', ({ template, of, height, count, last }) => {
  const layout = computeLayout(of, { ...usual, template });
  expect([layout.width, layout.height, layout.slots.length]).toEqual([1600, height, count]);
  expect(Object.values(layout.slots.at(-1) ?? {}).map(Math.round)).toEqual(last);
  expect(layoutProblem(layout)).toBeUndefined();
});

test('a layout that cannot be painted says what to change', () => {
  expect(layoutProblem(computeLayout(pictures(9, 5000, 1000), usual))).toContain('65535');
  // Sixteen gaps of 40 and two paddings of 80 use up all 800 pixels, so the cells are 0 wide.
  const crowded = { template: 'horizontal', gap: 40, padding: 80, outputWidth: 800 } as const;
  expect(layoutProblem(computeLayout(pictures(17, 4, 3), crowded))).toContain('不足 1 像素');
});

test('pictures cover their slots or lie inside them, moved and zoomed within bounds', () => {
  const grid = { ...usual, template: 'grid2x2', gap: 0, padding: 0, outputWidth: 800 } as const;
  const places = (collage: Collage) =>
    collageScene(pictures(5, 200, 100), collage, [undefined, { offsetX: 10, offsetY: -20, scale: 2 }]).layers.map(
      ({ place }) => Object.values(place),
    );
  // Covering a 400 square takes 800 by 400, centred at x = -200. The second picture doubles that
  // to 1600 by 800, centred at -200, -200 before its offsets.
  expect(places(grid).slice(0, 2)).toEqual([
    [-200, 0, 800, 400],
    [-190, -220, 1600, 800],
  ]);
  expect(places({ ...grid, cropToFill: false })[3]).toEqual([400, 500, 400, 200]);
  // The fifth picture has no slot and is not painted.
  expect(places(grid)).toHaveLength(4);
  expect([-9000, 100, 9000].map((delta) => zoomed(UNADJUSTED, delta).scale)).toEqual([6, expect.closeTo(0.905), 0.3]);
});
