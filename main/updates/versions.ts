/** What follows a "+" names a build and doesn't count. */
function partsOf(version: string) {
  const [, numbers = '', preRelease = ''] = /^v?([^-+]*)(?:-([^+]*))?/.exec(version) ?? [];
  return { numbers, preRelease };
}

const compare = (a: string, b: string) => a.localeCompare(b, 'en', { numeric: true });

/** A pre-release ("1.2.3-beta") comes before its release. */
export function isNewerVersion(offered: string, current: string): boolean {
  const [a, b] = [partsOf(offered), partsOf(current)];
  const byNumbers = compare(a.numbers, b.numbers);
  if (byNumbers !== 0) return byNumbers > 0;
  if (!a.preRelease || !b.preRelease) return Boolean(b.preRelease);
  return compare(a.preRelease, b.preRelease) > 0;
}
