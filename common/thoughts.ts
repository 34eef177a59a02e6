/**
 * A reply without what its model thought aloud before it. Some services send that between <think> and </think>, some leave
 * out the first of the two. Anywhere else a reply speaks of these tags.
 */
export function withoutThoughts(reply: string): string {
  const end = reply.search(/<\/think>/i);
  const before = end < 0 ? reply : reply.slice(0, end);
  if (!/^\s*<think>/i.test(before) && (end < 0 || isQuoting(before))) return reply;
  if (end < 0) return '';
  const rest = reply.slice(end + '</think>'.length).trimStart();
  return /^<think>/i.test(rest) ? withoutThoughts(rest) : rest;
}

/** Whether the tag behind a text is an example in it: its first one came before, or it stands in code or quotation marks. */
function isQuoting(text: string): boolean {
  const isInCode = text.split('`').length % 2 === 0;
  return isInCode || /<think>/i.test(text) || /["'“‘「 ]$/.test(text);
}
