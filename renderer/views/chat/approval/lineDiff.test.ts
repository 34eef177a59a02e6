/*
 * Checks the line comparison and the folding of unchanged lines, with each result line written as
 * its sigil followed by its text. Short pairs pin the exact order of lines, and one long text goes
 * through splitting and folding together.
 */
import { expect, test } from 'vitest';
import { foldUnchanged, lineDiff } from './lineDiff';

const shown = (before: string, after: string) => lineDiff(before, after).map(({ sigil, text }) => sigil + text);

// A text that ends in a line feed has an empty last line, hence the lone ' '.
test.each([
  { why: 'a changed line', before: 'a\nb\nc', after: 'a\nB\nc', lines: [' a', '-b', '+B', ' c'] },
  { why: 'the removed line first', before: 'x', after: 'y', lines: ['-x', '+y'] },
  { why: 'an appended line', before: 'a\nb\n', after: 'a\nb\nc\n', lines: [' a', ' b', '+c', ' '] },
  { why: 'a joined last line', before: 'a\nb', after: 'a\nbc', lines: [' a', '-b', '+bc'] },
  { why: 'other line ends', before: 'a\r\nb', after: 'a\nb', lines: ['-a\r', '+a', ' b'] },
])('shows $why', ({ before, after, lines }) => {
  expect(shown(before, after)).toEqual(lines);
});

test('changes are found and shown wherever they lie in a long text', () => {
  // More than the 1200 lines that are compared directly, so the split at a unique line is used.
  const lines = Array.from({ length: 5000 }, (_, index) => `line ${index}`);
  const changed = [...lines.with(700, 'changed'), 'appended'];
  const folded = foldUnchanged(lineDiff(lines.join('\n'), changed.join('\n'))).map(({ sigil, text }) => sigil + text);
  // Three lines stay beside each change: 700 - 3 = 697 are folded before the first, and 4299 - 6 =
  // 4293 between the two.
  expect(folded.filter((line) => !line.startsWith(' line'))).toEqual([
    ' … 697 行未改动',
    '-line 700',
    '+changed',
    ' … 4293 行未改动',
    '+appended',
  ]);
});
