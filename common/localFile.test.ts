/*
 * Checks that stored paths and `local-file:` addresses become `/file` addresses of the server,
 * with the path's special signs encoded.
 */
import { expect, test } from 'vitest';
import { localFileUrl, storedFileUrl, toServerUrl } from './localFile';

test.each([
  { path: 'images/2026 春.png', query: 'rel=images%2F2026%20%E6%98%A5.png' },
  { path: '/home/a&b/#1?.png', query: 'p=%2Fhome%2Fa%26b%2F%231%3F.png' },
  { path: 'C:\\Bilder\\a+b.png', query: 'p=C%3A%5CBilder%5Ca%2Bb.png' },
  { path: '\\\\server\\share\\a.png', query: 'p=%5C%5Cserver%5Cshare%5Ca.png' },
])('the stored path $path is fetched from our server', ({ path, query }) => {
  expect(storedFileUrl(path)).toBe(`/file?${query}`);
  // Decoding must give back the very same path: an unencoded `&` or `#` would cut it short, and a
  // bare `+` would come back as a blank.
  expect(new URLSearchParams(query).values().next().value).toBe(path);
});

test('an address keeps its wishes on the way to the server, and other addresses stay as they are', () => {
  expect(toServerUrl(localFileUrl({ p: '/a.png', thumb: true, v: 3 }))).toBe('/file?p=%2Fa.png&thumb=1&v=3');
  expect(toServerUrl('local-file://?p=/a.png')).toBe('/file?p=/a.png');
  expect(toServerUrl('https://example.com/a.png?p=1')).toBe('https://example.com/a.png?p=1');
});
