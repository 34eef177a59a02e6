// A long text reaches a model in pieces, each of which says where the next one begins.

/** A model gets no more of one result. */
export const MAX_TOOL_RESULT_CHARS = 12_000;

/** Without half a character at its end, which services refuse. */
export function startOf(text: string, length: number): string {
  return text.slice(0, length).replace(/[\ud800-\udbff]$/, '');
}

/** What `file_ops` has read, from `offset` on and as far as one result goes. A failure stays as it is. */
export function pieceOf(result: Record<string, unknown>, offset: unknown): Record<string, unknown> {
  if (typeof result.content !== 'string') return result;
  const start = Math.max(0, Math.trunc(Number(offset)) || 0);
  const rest = result.content.slice(start);
  const piece = (length: number) => {
    const content = startOf(rest, length);
    const remaining_chars = rest.length - content.length;
    return { ...result, content, ...(remaining_chars && { next_offset: start + content.length, remaining_chars }) };
  };
  let length = MAX_TOOL_RESULT_CHARS;
  // Quotation marks and line breaks take more room in JSON.
  while (length > 1 && JSON.stringify(piece(length)).length > MAX_TOOL_RESULT_CHARS) length = Math.floor(length * 0.95);
  return piece(length);
}

/** The instructions of a skill, from the file `path`, behind their `heading`. */
export function limitInstructions(heading: string, instructions: string, path: string): string {
  const text = instructions.replace(/^\ufeff/, ''); // which `file_ops` doesn't count
  const room = MAX_TOOL_RESULT_CHARS - heading.length;
  if (text.length <= room) return heading + text;
  const ending = (missing: number, offset: number) => {
    const call = JSON.stringify({ action: 'read', path, offset });
    return `\n...[${missing} more chars in ${path}. Read them before you begin, with file_ops: ${call}]`;
  };
  const shown = startOf(text, room - ending(text.length, text.length).length);
  return heading + shown + ending(text.length - shown.length, shown.length);
}
