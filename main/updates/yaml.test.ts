/*
 * Runs one description that mixes plain, quoted, literal and folded texts through the parser and
 * compares the whole tree.
 */
import { expect, test } from 'vitest';
import { parseYaml } from './yaml';

test('reads a release description however its texts are written', () => {
  // The doubled backslashes reach the parser as single ones, so decoding the quoted path is left
  // to it.
  const description = `# made by the release build
version: 1.2.0
files:
  - url: Setup%201.2.0.exe
    sha512: q/w+e==
    size: 1048576   # bytes
  - url: 'it''s.exe'

releaseNotes:
- version: 1.2.0
  note: |-
    # 标题
    第一行：a #1

      - 缩进
- version: 1.1.0
  note: >
    folded
    text

    again
# between keys
path: "tab\\t\\u00e9"
empty:
last: 'a: b'
`;
  expect(parseYaml(description)).toEqual({
    version: '1.2.0',
    files: [{ url: 'Setup%201.2.0.exe', sha512: 'q/w+e==', size: '1048576' }, { url: "it's.exe" }],
    releaseNotes: [
      { version: '1.2.0', note: '# 标题\n第一行：a #1\n\n  - 缩进' },
      { version: '1.1.0', note: 'folded text\nagain' },
    ],
    path: 'tab\té',
    empty: '',
    last: 'a: b',
  });
  // The quote keeps the second item from being read as a key with a value.
  expect(parseYaml('- one\n- "two: 2"')).toEqual(['one', 'two: 2']);
});
