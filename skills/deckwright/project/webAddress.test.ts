/*
 * Checks which texts count as web addresses and what file names are derived from them.
 */
import { expect, test } from 'vitest';
import { deriveUrlBasename, isUrl } from './webAddress';

// The long path is cut to 120 characters by itself, before the host is put in front; a path of
// dots and underscores alone falls back to "source".
test.each([
  { address: 'HTTPS://Example.com', name: 'example.com' },
  { address: 'https://h/a/b/?page=2#top', name: 'h_a_b' },
  { address: 'http://127.0.0.1:8080/新闻/1.html', name: '127.0.0.1_8080_E6_96_B0_E9_97_BB_1.html' },
  { address: `https://h/${'x'.repeat(300)}`, name: `h_${'x'.repeat(120)}` },
  { address: 'https://h/..._', name: 'h_source' },
])('$address is stored as $name', ({ address, name }) => {
  expect(isUrl(address)).toBe(true);
  expect(deriveUrlBasename(address)).toBe(name);
});

// The drive letter parses as a scheme of its own, so that path is refused for its scheme and not
// for its form.
test.each(['C:\\deck\\notes.md', 'notes.md', 'file:///notes.md', 'https://'])('%s is no web address', (text) => {
  expect(isUrl(text)).toBe(false);
});
