/*
 * Runs `referenceUrl` over one example of each form a reference can take, with the real helpers
 * behind it, so a change to their rules shows here too.
 */
import { expect, test } from 'vitest';
import { referenceUrl } from './shownReference';

/**
 * Its leading slash would pass for a path if base64 were not tested first.
 */
const jpeg = `/9j/4AAQ${'A'.repeat(300)}`;

test.each([
  { why: 'a data URL', text: 'data:image/png;base64,AAAA', url: 'data:image/png;base64,AAAA' },
  { why: 'a web address', text: 'HTTPS://example.com/a.png', url: 'HTTPS://example.com/a.png' },
  { why: 'a local-file address', text: 'local-file://img?rel=a.png', url: '/file?rel=a.png' },
  { why: 'a stored path', text: 'images/a b.png', url: '/file?rel=images%2Fa%20b.png' },
  { why: 'an absolute path', text: 'C:\\a.png', url: '/file?p=C%3A%5Ca.png' },
  { why: 'a bare JPEG, which begins like a path', text: jpeg, url: `data:image/jpeg;base64,${jpeg}` },
  { why: 'nothing', text: '', url: '' },
])('shows $why', ({ text, url }) => {
  expect(referenceUrl(text)).toBe(url);
});
