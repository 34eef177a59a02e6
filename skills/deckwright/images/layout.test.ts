/*
 * Runs sample pictures through computeLayout and classifyRatio on both canvases and compares the
 * rounded sizes and the class names. A second test settles which class a ratio on a bound gets.
 */
import { expect, test } from 'vitest';
import { CONTENT_AREAS, classifyRatio, computeLayout } from './layout';

// In the first row the ratio is 1.78: at the full width of 1160 the picture would be over 650 high
// where 600 are free, so it takes 70 percent of the width, 812x457, and leaves 328 beside it.
test.each([
  { size: [1920, 1080], canvas: 'ppt169', image: '812x457', text: '328x600', hint: 'Wide landscape' },
  { size: [3000, 1000], canvas: 'ppt169', image: '1160x387', text: '1160x193', hint: 'Ultra-wide' },
  { size: [1000, 1000], canvas: 'ppt169', image: '600x600', text: '540x600', hint: 'Near square' },
  { size: [800, 1200], canvas: 'ppt169', image: '400x600', text: '740x600', hint: 'Portrait' },
  { size: [1000, 1000], canvas: 'ppt43', image: '647x647', text: '280x668', hint: 'Near square' },
  { size: [3000, 1000], canvas: 'ppt43', image: '924x308', text: '924x340', hint: 'Ultra-wide' },
])('proposes areas for $size on $canvas', ({ size, canvas, image, text, hint }) => {
  const ratio = (size[0] as number) / (size[1] as number);
  const area = CONTENT_AREAS.get(canvas) as { width: number; height: number };
  const layout = computeLayout(ratio, area.width, area.height);
  expect(`${layout.imageWidth}x${layout.imageHeight}`).toBe(image);
  expect(`${layout.textWidth}x${layout.textHeight}`).toBe(text);
  expect(classifyRatio(ratio)).toBe(hint);
});

// The bounds are compared with ">", so exactly 2 is no longer ultra-wide.
test('puts a ratio on a bound into the lower class', () => {
  const classes = [2, 1.5, 1.2, 0.8].map(classifyRatio);
  expect(classes).toEqual(['Wide landscape', 'Standard landscape', 'Near square', 'Portrait']);
});
