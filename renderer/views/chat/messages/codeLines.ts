// Code is drawn in pieces of some lines, so that a long block never takes a whole frame.
const LINES = 50;

/** Pieces of code with their line ends, or of its coloured HTML, where each piece closes and reopens what runs on. */
export function splitLines(text: string, isHtml = false): string[] {
  const pieces: string[] = [];
  const open: string[] = [];
  let reopened = '';
  let start = 0;
  let lines = 0;
  for (const { 0: found, index } of text.matchAll(isHtml ? /<span[^>]*>|<\/span>|\n/g : /\n/g)) {
    if (found === '</span>') open.pop();
    else if (found !== '\n') open.push(found);
    else if (++lines % LINES === 0) {
      pieces.push(reopened + text.slice(start, index + 1) + '</span>'.repeat(open.length));
      reopened = open.join('');
      start = index + 1;
    }
  }
  if (start < text.length || pieces.length === 0) pieces.push(reopened + text.slice(start));
  return pieces;
}
