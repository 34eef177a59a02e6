import { expect, test } from 'vitest';
import { lineDiff } from './lineDiff';

const shown = (before: string, after: string) => lineDiff(before, after).map(({ sigil, text }) => sigil + text);

test.each([
  { why: 'a changed line', before: 'a\nb\nc', after: 'a\nB\nc', lines: [' a', '-b', '+B', ' c'] },
  { why: 'the removed line first', before: 'x', after: 'y', lines: ['-x', '+y'] },
  { why: 'an appended line', before: 'a\nb\n', after: 'a\nb\nc\n', lines: [' a', ' b', '+c', ' '] },
  { why: 'a joined last line', before: 'a\nb', after: 'a\nbc', lines: [' a', '-b', '+bc'] },
  { why: 'other line ends', before: 'a\r\nb', after: 'a\nb', lines: ['-a\r', '+a', ' b'] },
])('shows $why', ({ before, after, lines }) => {
  expect(shown(before, after)).toEqual(lines);
});

test('compares no more than the first 1200 lines', () => {
  const lines = Array.from({ length: 5000 }, (_, index) => `line ${index}`);
  const changed = lines.with(1300, 'changed');
  expect(new Set(lineDiff(lines.join('\n'), changed.join('\n')).map(({ sigil }) => sigil))).toEqual(new Set([' ']));
});
