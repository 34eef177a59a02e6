export interface DiffLine {
  /** In both texts, only in the old one, only in the new one */
  sigil: ' ' | '-' | '+';
  text: string;
}

/** Lines of each side that are compared */
const MAX_LINES = 1200;

export const toLines = (sigil: DiffLine['sigil'], lines: string[]): DiffLine[] =>
  lines.map((text) => ({ sigil, text }));

/** How the old text becomes the new one, by the longest sequence of lines that both share. */
export function lineDiff(before: string, after: string): DiffLine[] {
  const a = before.split('\n', MAX_LINES);
  const b = after.split('\n', MAX_LINES);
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
