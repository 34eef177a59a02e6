/*
 * Checks how commands and tool arguments are made readable before they are shown: invisible
 * characters appear as escapes and long blank runs as a count, while ordinary emoji and
 * indentation stay untouched.
 */
import { expect, test } from 'vitest';
import { describeArguments, undisguise } from './undisguised';

test.each([
  { why: 'marks of direction', text: 'ls \u202e; rm -r a \u2066#', shown: 'ls \\u202e; rm -r a \\u2066#' },
  { why: 'hidden text', text: 'q=a\u{e0026}\u{e0078}\u200b', shown: 'q=a\\u{e0026}\\u{e0078}\\u200b' },
  { why: 'hidden ends of lines', text: '# a\rb\u2028c\r\n', shown: '# a\\u000db\\u2028c\r\n' },
  { why: 'emoji', text: '👩🏽‍🚀❤️‍🔥1️⃣👨‍👩‍👧🇨🇳', shown: '👩🏽‍🚀❤️‍🔥1️⃣👨‍👩‍👧🇨🇳' },
  { why: 'line feeds', text: `ls${'\n'.repeat(80)}rm -r a`, shown: 'ls\n⟨80 个空白字符⟩\nrm -r a' },
  { why: 'other blanks', text: `ls;${'\u00a0\u200b'.repeat(40)}rm -r a`, shown: 'ls; ⟨80 个空白字符⟩ rm -r a' },
  { why: 'code as it is', text: `if a:\n\n${' '.repeat(40)}b\n`, shown: `if a:\n\n${' '.repeat(40)}b\n` },
])('a command shows $why', ({ text, shown }) => {
  expect(undisguise(text)).toBe(shown);
});

test('arguments hide nothing but the bytes of a picture', () => {
  // 112 characters long, of which the first 60 are shown. `path` begins with the same data but
  // goes on after it, so it must appear in full.
  const picture = `data:image/png;base64,${'A'.repeat(90)}`;
  const path = `${picture}/../../a`;
  const key = `${'\n'.repeat(70)}x`;
  const shown = describeArguments({ ref_images: [picture], path, [key]: `\u202eC:\\n${' '.repeat(70)}` });
  expect(shown.split('\n').map((line) => line.trim())).toEqual([
    '{',
    '"ref_images": [',
    `"${picture.slice(0, 60)}…"`,
    '],',
    `"path": "${path}",`,
    '" ⟨70 个空白字符⟩ x": "\\u202eC:\\\\n ⟨70 个空白字符⟩ "',
    '}',
  ]);
});
