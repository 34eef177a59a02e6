/**
 * A reply without what its model thought aloud before it. Some services send that between <think> and </think>, some leave
 * out the first of the two. Anywhere else a reply speaks of these tags.
 */
export function withoutThoughts(reply: string): string {
  const end = reply.search(/<\/think>/i);
  const [before, after] = end < 0 ? [reply, ''] : [reply.slice(0, end), reply.slice(end + '</think>'.length)];
  if (!/^\s*<think>/i.test(before) && (end < 0 || isQuoting(before, after))) return reply;
  if (end < 0) return '';
  const rest = after.trimStart();
  return /^<think>/i.test(rest) ? withoutThoughts(rest) : rest;
}

/** The same of a reply that is not whole: the tag before its thoughts may have arrived in part. */
export function saidSoFar(reply: string): string {
  return '<think>'.startsWith(reply.trim()) ? '' : withoutThoughts(reply);
}

/** Whether the tag between two texts is an example: its first one came before, or it stands in code or quotation marks. */
function isQuoting(before: string, after: string): boolean {
  const isInCode = before.split('`').length % 2 === 0;
  const isInMarks = /["'“‘「 ]$/.test(before) && /^(["'”’」 ]|$)/.test(after);
  return isInCode || isInMarks || /<think>/i.test(before);
}
