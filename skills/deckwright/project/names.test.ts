/*
 * Checks how project folder names are taken apart, with and without a known format or a date,
 * through a table of names and expected parts.
 */
import { expect, test } from 'vitest';
import { parseProjectName } from './names';

// The two wechat rows differ in one character: the hyphen keeps the alias in one piece, while the
// underscore splits it and leaves no known format.
test.each([
  { folder: '季度汇报_ppt169_20260301', name: '季度汇报', format: 'ppt169', date: '2026-03-01' },
  { folder: 'Deck_XHS_20260301', name: 'Deck', format: 'xiaohongshu', date: '2026-03-01' },
  { folder: 'deck_wechat-moment_20260301', name: 'deck', format: 'moments', date: '2026-03-01' },
  { folder: 'deck_wechat_moment_20260301', name: 'deck_wechat_moment', format: 'unknown', date: '2026-03-01' },
  { folder: 'Deck_PPT169', name: 'Deck', format: 'ppt169', date: 'Unknown date' },
  { folder: 'report_final_20260301', name: 'report_final', format: 'unknown', date: '2026-03-01' },
  { folder: 'my_banner_ppt169_20260301', name: 'my_banner', format: 'ppt169', date: '2026-03-01' },
  { folder: 'notes', name: 'notes', format: 'unknown', date: 'Unknown date' },
])('$folder is $name in $format', ({ folder, date, ...parts }) => {
  // Only the fields named in the table are compared, so the format's display name and the bare
  // digits are left open.
  expect(parseProjectName(folder)).toMatchObject({ ...parts, dateFormatted: date });
});
