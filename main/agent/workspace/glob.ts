/**
 * Whether a name fits a pattern with `*` for any run of characters and `?` for one, in any letter case. Not a regular
 * expression: a model's pattern could keep that busy for ever.
 */
export function matchesGlob(pattern: string, name: string): boolean {
  const [wanted, given] = [[...pattern.toLowerCase()], [...name.toLowerCase()]];
  let at = 0;
  let star: { at: number; takenUntil: number } | undefined;
  for (let index = 0; index < given.length; ) {
    if (wanted[at] === '*') star = { at: ++at, takenUntil: index };
    else if (wanted[at] === '?' || wanted[at] === given[index]) [at, index] = [at + 1, index + 1];
    else if (star)
      [at, index] = [star.at, ++star.takenUntil]; // only the last star ever needs to take more
    else return false;
  }
  return wanted.slice(at).every((character) => character === '*');
}
