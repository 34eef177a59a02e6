/*
 * Checks pageNumbers against rows of current page, last page and expected strip, with each null
 * drawn as an ellipsis.
 */
import { expect, test } from 'vitest';
import { pageNumbers } from './pageNumbers';

test.each([
  [4, 7, '1 2 3 4 5 6 7'],
  [1, 10, '1 2 … 10'],
  [3, 10, '1 2 3 4 … 10'],
  [4, 10, '1 … 3 4 5 … 10'],
  [8, 10, '1 … 7 8 9 10'],
  [10, 10, '1 … 9 10'],
])('page %i of %i offers %s', (current, last, offered) => {
  const pages = pageNumbers(current, last);
  expect(pages.map((page) => page ?? '…').join(' ')).toBe(offered);
});
