// What a model gets of an attached document: all of a short one, the fitting parts of a long one.
import type { ChatAttachment } from '#common/chat';
import type { Message } from '#common/records/conversation';
import { throwIfAborted } from '#main/core/abort';
import { embedEach, embedText } from '#main/knowledge/embedding';
import { TextRefusal } from '#main/knowledge/fittingTexts';
import { cosineSimilarity } from '#main/knowledge/search/vectors';

const MAX_DOC_CHARS = 8_000;
const DOC_CHUNK_SIZE = 500;
const DOC_CHUNK_OVERLAP = 50;
const DOC_TOP_K = 8;
const DOC_MAX_RESULT_CHARS = 6_000;
const REMEMBERED_EXCERPTS = 200;

/** The document comes again in the next turns, with the same question beside it. */
const excerpts = new Map<string, string>();

export async function excerptDocument(
  { name, data }: ChatAttachment,
  message: Message,
  index: number,
  signal: AbortSignal,
): Promise<string> {
  if (data.length <= MAX_DOC_CHARS) return data;
  // The text and the question are no part of the key, so an excerpt stands for as long as it is
  // remembered, even if either changes under the same message id.
  const key = `${message.id}:${index}`;
  const remembered = excerpts.get(key);
  if (remembered !== undefined) return remembered;
  try {
    const excerpt = await retrieveRelevantChunks(data, message.content, name, signal);
    excerpts.set(key, excerpt);
    // A Map keeps the order of insertion, so the first key is the oldest entry. Reading one does
    // not move it back.
    if (excerpts.size > REMEMBERED_EXCERPTS) excerpts.delete(excerpts.keys().next().value ?? '');
    return excerpt;
  } catch {
    // A cancelled turn has to end here and not go on with a substitute. After other failures the
    // beginning of the document serves, and is not remembered, so the next turn tries the search
    // again.
    throwIfAborted(signal);
    return `${data.slice(0, MAX_DOC_CHARS)}\n...(truncated, ${data.length} chars total)`;
  }
}

function splitIntoChunks(text: string, size: number, overlap: number): string[] {
  const chunks: string[] = [];
  // Each chunk starts 450 characters after the last: 9,000 characters give 20 chunks, the last one
  // from 8,550. The overlap must stay below the size, or the loop would not end.
  for (let start = 0; start < text.length; start += size - overlap) chunks.push(text.slice(start, start + size));
  return chunks;
}

async function retrieveRelevantChunks(
  text: string,
  query: string,
  name: string,
  signal?: AbortSignal,
): Promise<string> {
  const chunks = splitIntoChunks(text, DOC_CHUNK_SIZE, DOC_CHUNK_OVERLAP);
  if (!chunks.length) return text;
  const question = await embedText(query, { signal });
  const { outcomes } = await embedEach(chunks, undefined, { signal });
  const ranked = outcomes
    .flatMap((outcome, index) => {
      if (outcome instanceof TextRefusal) return []; // the other chunks are paid for
      // Any other error gives up the whole search, and excerptDocument falls back to the beginning
      // of the text.
      if (outcome instanceof Error) throw outcome;
      return { chunk: chunks[index] ?? '', score: cosineSimilarity(question.embedding, outcome.embedding) };
    })
    .sort((a, b) => b.score - a.score);
  let taken = 0;
  let excerpt = '';
  for (const { chunk } of ranked) {
    // A full chunk takes 505 characters with its separator, so eight make 4,040. They stand in the
    // order of their scores, not of the document.
    if (taken === DOC_TOP_K || excerpt.length + chunk.length > DOC_MAX_RESULT_CHARS) break;
    excerpt += `${chunk}\n---\n`;
    taken++;
  }
  return `(${name}: ${chunks.length} chunks, showing top ${taken} relevant)\n\n${excerpt}`;
}
