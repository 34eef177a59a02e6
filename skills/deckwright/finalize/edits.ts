/** New text for a stretch of a page. */
export interface Edit {
  start: number;
  end: number;
  text: string;
  /** What the user should know about it. */
  notice?: string;
}

/** A page with its edits, which come in page order. */
export function applyEdits(page: string, edits: Edit[]): string {
  let edited = '';
  let position = 0;
  for (const { start, end, text } of edits) {
    edited += page.slice(position, start) + text;
    position = end;
  }
  return edited + page.slice(position);
}
