/*
 * Holds isNewerVersion to one strict order, and to no order at all where only the build differs.
 */
import { expect, test } from 'vitest';
import { isNewerVersion } from './versions';

test('of two versions only the later one is newer', () => {
  const rising = ['1.2.2', '1.2.3-beta', '1.2.3-beta.2', '1.2.3-beta.10', '1.2.3-rc.1', '1.2.3', '1.10.0-a', '10.0.0'];
  for (const [place, current] of rising.entries()) {
    // For 1.2.3-beta.2 the answer must include 1.2.3-beta.10, which a comparison letter by letter
    // would put before it.
    expect(rising.filter((offered) => isNewerVersion(offered, current))).toEqual(rising.slice(place + 1));
  }
});

test.each([
  ['1.2.3+7', '1.2.3'],
  ['1.2.3+build-2', '1.2.3+build-1'],
  ['1.2.3-beta+7', '1.2.3-beta'],
])('%s and %s are one version', (a, b) => {
  expect([isNewerVersion(a, b), isNewerVersion(b, a)]).toEqual([false, false]);
});
