// Cuts a text into overlapping chunks, at the coarsest boundaries that will do. Lengths count UTF-16 units.
import { LONGEST_TEXT } from '../fittingTexts';

const CHARACTERS_PER_TOKEN = 1.5;
const CHUNK_LIMIT = 512 * CHARACTERS_PER_TOKEN;
const OVERLAP = 100 * CHARACTERS_PER_TOKEN;
/** With the overlap before it and a blank between them, it makes the longest chunk. */
const UNCUT_RUN = new RegExp(`.{1,${LONGEST_TEXT - OVERLAP - 1}}`, 'gsu');
/** A picture within a note, a page or JSON, which writes "/" as "\/" */
const EMBEDDED_DATA = /data:[^\s,"'()]{0,200};base64,[\w+/=%-]*(?:\\\/[\w+/=%-]*)*/gi;
const DEFAULT_SEPARATORS = ['\n\n', '\n', '。', '？', '！', '.', '?', '!', ' '];

export interface TextChunk {
  index: number;
  content: string;
  /** An estimate */
  tokenCount: number;
}

/** A chunk may pass the limit by the overlap, and a run without any separator is only cut where it gets far too long. */
export function chunkText(text: string): TextChunk[] {
  const buffers: string[] = [];
  let buffer = '';
  const written = text.replace(EMBEDDED_DATA, '');
  for (const untrimmed of splitByRecursiveSeparators(written, DEFAULT_SEPARATORS, CHUNK_LIMIT)) {
    const piece = untrimmed.trim();
    if (!piece) continue;
    if (buffer && buffer.length + 1 + piece.length > CHUNK_LIMIT) {
      buffers.push(buffer);
      buffer = buffer.slice(-OVERLAP);
    }
    buffer = buffer ? `${buffer} ${piece}` : piece;
  }
  if (buffer) buffers.push(buffer);
  return buffers.map((each, index) => {
    const content = each.trim().toWellFormed(); // the overlap may begin in the middle of a character
    return { index, content, tokenCount: Math.ceil(content.length / CHARACTERS_PER_TOKEN) };
  });
}

function splitByRecursiveSeparators(text: string, [separator, ...finer]: string[], limit: number): string[] {
  if (text.length <= limit) return [text];
  if (separator === undefined) return text.match(UNCUT_RUN) ?? [];
  const pieces: string[] = [];
  let piece = '';
  for (const part of text.split(separator)) {
    if (piece && piece.length + separator.length + part.length > limit) {
      pieces.push(piece);
      piece = '';
    }
    piece = piece ? piece + separator + part : part;
  }
  if (piece) pieces.push(piece);
  return pieces.flatMap((each) => splitByRecursiveSeparators(each, finer, limit));
}
