/*
 * Ties the changelog to the version in package.json, so that raising one without the other fails,
 * and checks how foreign release notes of uncertain shape become plain lines.
 */
import { expect, test } from 'vitest';
import { version } from '../../package.json';
import { CHANGELOG, getReleaseNotes, parseUpstreamReleaseNotes } from './releaseNotes';

test('the newest notes belong to the running version', () => {
  expect(CHANGELOG[0]?.version).toBe(version);
  expect(getReleaseNotes(version)).toBe(CHANGELOG[0]?.notes);
  expect(getReleaseNotes(`v${version}`)).toBeUndefined();
});

// An empty `note` still wins over `notes`, because `??` passes over null and undefined alone; so 戊
// is missing from the second result.
test.each([
  { why: 'a Markdown text', raw: '- 甲\r\n* 乙\n\n## 丙\n> 丁\n1. 戊', lines: ['甲', '乙', '丙', '丁', '1. 戊'] },
  {
    why: 'a list of texts and records',
    raw: ['甲', { note: '乙' }, { notes: '丙\n- 丁' }, 5, null, { note: '', notes: '戊' }, { notes: ['己'] }],
    lines: ['甲', '乙', '丙', '丁', '己'],
  },
  { why: 'a record outside a list', raw: { note: '甲' }, lines: [] },
  { why: 'nothing', raw: null, lines: [] },
])('reads $why', ({ raw, lines }) => {
  expect(parseUpstreamReleaseNotes(raw)).toEqual(lines);
});
