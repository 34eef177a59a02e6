/** What speaks of the tags: code, also while it is still being written, and examples with both of them */
const QUOTED = /```.*?(?:```|$)|`[^`\n]*`?|<think>.*?(?:<\/think>|$)/gis;
/** The tag behind a line, a sentence or a quotation. Dots for any text end no sentence, nor does a pattern like ".*?". */
const END_ALONE = /(?<=^|\n|[^\s.*+][.!?。！？])<\/think>|(?<=["”」])<\/think>(?!["”」]|$)/i;

/**
 * A reply without what its model thought aloud before it. Some services send that between <think> and </think>, some leave
 * out the first of the two. Anywhere else a reply speaks of these tags.
 */
export function withoutThoughts(reply: string): string {
  const hasBeginning = /^\s*<think>/i.test(reply);
  const end = hasBeginning
    ? reply.search(/<\/think>/i)
    : reply.replace(QUOTED, (text) => '-'.repeat(text.length)).search(END_ALONE);
  if (end < 0) return hasBeginning ? '' : reply;
  const rest = reply.slice(end + '</think>'.length).trimStart();
  return /^<think>/i.test(rest) ? withoutThoughts(rest) : rest;
}

/** The same of a reply that is not whole: the tag before its thoughts may have arrived in part. */
export function saidSoFar(reply: string): string {
  return '<think>'.startsWith(reply.trim()) ? '' : withoutThoughts(reply);
}
