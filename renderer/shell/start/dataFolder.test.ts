/*
 * Checks the data folder derived from a picked one, for both separators, for roots, and for a name
 * that merely ends alike.
 */
import { expect, test } from 'vitest';
import { dataFolderIn } from './dataFolder';

test.each([
  ['D:\\Work', 'D:\\Work\\trellisk'],
  ['D:\\Work\\trellisk', 'D:\\Work\\trellisk'],
  ['E:\\', 'E:\\trellisk'],
  ['/Users/me/', '/Users/me/trellisk'],
  ['/Users/my-trellisk', '/Users/my-trellisk/trellisk'],
  ['/', '/trellisk'],
])('data for %s lie in %s', (picked, folder) => {
  expect(dataFolderIn(picked)).toBe(folder);
});
