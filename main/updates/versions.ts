import { compareVersions } from '#common/numbers';

/** What follows a "+" names a build and doesn't count. */
function partsOf(version: string) {
  const [, numbers = '', preRelease = ''] = /^v?([^-+]*)(?:-([^+]*))?/.exec(version) ?? [];
  return { numbers, preRelease };
}

/** A pre-release ("1.2.3-beta") comes before its release. */
export function isNewerVersion(offered: string, current: string): boolean {
  const [a, b] = [partsOf(offered), partsOf(current)];
  const byNumbers = compareVersions(a.numbers, b.numbers);
  if (byNumbers !== 0) return byNumbers > 0;
  if (!a.preRelease || !b.preRelease) return Boolean(b.preRelease);
  return a.preRelease.localeCompare(b.preRelease, 'en', { numeric: true }) > 0;
}
