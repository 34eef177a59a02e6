interface DiffLine {
  /** In both texts, only in the old one, only in the new one */
  sigil: ' ' | '-' | '+';
  text: string;
}

/** Lines of each side that are compared one with the other; longer stretches are split first. */
const MAX_LINES = 1200;
/** Unchanged lines that stay beside a change */
const CONTEXT = 3;

export const toLines = (sigil: DiffLine['sigil'], lines: string[]): DiffLine[] =>
  lines.map((text) => ({ sigil, text }));

/** How the old text becomes the new one. */
export function lineDiff(before: string, after: string): DiffLine[] {
  return compare(before.split('\n'), after.split('\n'));
}

/** The changes with the lines around them; each longer run of unchanged lines becomes one that counts them. */
export function foldUnchanged(lines: DiffLine[]): DiffLine[] {
  const isNearChange = (index: number) =>
    lines.slice(Math.max(0, index - CONTEXT), index + CONTEXT + 1).some(({ sigil }) => sigil !== ' ');
  const shown: DiffLine[] = [];
  let folded = 0;
  for (const [index, line] of lines.entries()) {
    if (isNearChange(index)) {
      shown.push(line);
      folded = 0;
    } else {
      if (folded) shown.pop();
      shown.push({ sigil: ' ', text: `… ${++folded} 行未改动` });
    }
  }
  return shown;
}

function compare(a: string[], b: string[]): DiffLine[] {
  const shorter = Math.min(a.length, b.length);
  let [start, end] = [0, 0];
  while (start < shorter && a[start] === b[start]) start++;
  while (start + end < shorter && a.at(-1 - end) === b.at(-1 - end)) end++;
  const [left, right] = [a.slice(start, a.length - end), b.slice(start, b.length - end)];
  const between =
    Math.max(left.length, right.length) > MAX_LINES ? compareLong(left, right) : compareShort(left, right);
  return [...toLines(' ', a.slice(0, start)), ...between, ...toLines(' ', a.slice(a.length - end))];
}

/** Splits both sides at the middle one of the lines that each has exactly once. */
function compareLong(a: string[], b: string[]): DiffLine[] {
  const [inA, inB] = [placesOfUnique(a), placesOfUnique(b)];
  const anchors = a.filter((line) => inA.get(line) !== undefined && inB.get(line) !== undefined);
  const text = anchors[anchors.length >> 1];
  if (text === undefined) return [...toLines('-', a), ...toLines('+', b)];
  const [i, j] = [inA.get(text) as number, inB.get(text) as number];
  return [...compare(a.slice(0, i), b.slice(0, j)), { sigil: ' ', text }, ...compare(a.slice(i + 1), b.slice(j + 1))];
}

function placesOfUnique(lines: string[]): Map<string, number | undefined> {
  const places = new Map<string, number | undefined>();
  for (const [index, line] of lines.entries()) places.set(line, places.has(line) ? undefined : index);
  return places;
}

/** By the longest sequence of lines that both share. */
function compareShort(a: string[], b: string[]): DiffLine[] {
  // shared[i * width + j] counts the lines that the rests from i and from j have in common.
  const width = b.length + 1;
  const shared = new Uint16Array((a.length + 1) * width);
  for (let i = a.length - 1; i >= 0; i--) {
    for (let j = b.length - 1; j >= 0; j--) {
      const here = i * width + j;
      const below = shared[here + width] as number;
      const right = shared[here + 1] as number;
      shared[here] = a[i] === b[j] ? (shared[here + width + 1] as number) + 1 : Math.max(below, right);
    }
  }
  const lines: DiffLine[] = [];
  let i = 0;
  let j = 0;
  while (i < a.length && j < b.length) {
    const here = i * width + j;
    if (a[i] === b[j]) {
      lines.push({ sigil: ' ', text: a[i++] as string });
      j++;
    } else if ((shared[here + width] as number) >= (shared[here + 1] as number)) {
      lines.push({ sigil: '-', text: a[i++] as string });
    } else {
      lines.push({ sigil: '+', text: b[j++] as string });
    }
  }
  return [...lines, ...toLines('-', a.slice(i)), ...toLines('+', b.slice(j))];
}
