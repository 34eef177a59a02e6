// Services take different numbers of texts at once, and texts of different lengths. What one takes shows only when it
// refuses more, so requests are halved until they pass.

export interface Embedding {
  embedding: Float32Array;
  /** The text's share of what the service counted; 0 when it counts nothing. */
  tokenCount: number;
}

/** What follows in a text adds little to its vector. */
export const LONGEST_TEXT = 3000;
/** A piece as short as this is refused for another reason than its length. */
const SHORTEST_PIECE = 200;

const SIZE_STATUSES = [400, 413, 422];
const SPEAKS_OF_SIZE = /too (large|long|many)|batch size|context (length|size)|\btokens\b/i;

/** The service has answered, with a failure. */
export class EmbeddingRefusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

type Send = (texts: string[]) => Promise<Embedding[]>;

/** What a service has taken since the application runs */
interface Sizes {
  texts: number;
  characters: number;
}

const known = new Map<string, Sizes>();

/** One vector for each text. A text that has to go in pieces gets the average of their vectors. */
export function embedFitting(texts: string[], service: string, send: Send): Promise<Embedding[]> {
  const sizes = known.get(service) ?? { texts: Number.POSITIVE_INFINITY, characters: LONGEST_TEXT };
  known.set(service, sizes);
  return embedSized(
    texts.map((text) => text.slice(0, LONGEST_TEXT)),
    sizes,
    send,
  );
}

async function embedSized(texts: string[], sizes: Sizes, send: Send): Promise<Embedding[]> {
  const pieces = texts.map((text) => halveUntil(text, sizes.characters));
  const all = pieces.flat();
  const embeddings: Embedding[] = [];
  while (embeddings.length < all.length) {
    const next = all.slice(embeddings.length, embeddings.length + sizes.texts);
    embeddings.push(...(await sendOrHalve(next, sizes, send)));
  }
  return pieces.map(({ length }) => average(embeddings.splice(0, length)));
}

async function sendOrHalve(texts: string[], sizes: Sizes, send: Send): Promise<Embedding[]> {
  try {
    return await send(texts.map((text) => text.toWellFormed())); // services refuse half a character
  } catch (error) {
    const [text = ''] = texts;
    const isOne = texts.length === 1;
    if (!isAboutSize(error) || (isOne && text.length <= SHORTEST_PIECE)) throw error;
    const { characters } = sizes;
    const half = Math.ceil((isOne ? text : texts).length / 2);
    const parts = isOne ? [[text.slice(0, half)], [text.slice(half)]] : [texts.slice(0, half), texts.slice(half)];
    const embeddings: Embedding[] = [];
    for (const part of parts) embeddings.push(...(await embedSized(part, sizes, send)));
    if (isOne) sizes.characters = Math.min(sizes.characters, half);
    else if (sizes.characters === characters) sizes.texts = Math.min(sizes.texts, half); // else one was too long
    return isOne ? [average(embeddings)] : embeddings;
  }
}

function isAboutSize(error: unknown): boolean {
  if (!(error instanceof EmbeddingRefusal)) return false;
  return SIZE_STATUSES.includes(error.status) || (error.status === 500 && SPEAKS_OF_SIZE.test(error.message));
}

function halveUntil(text: string, limit: number): string[] {
  if (text.length <= limit) return [text];
  const half = Math.ceil(text.length / 2);
  return [text.slice(0, half), text.slice(half)].flatMap((piece) => halveUntil(piece, limit));
}

function average(embeddings: Embedding[]): Embedding {
  const [first] = embeddings as [Embedding];
  if (embeddings.length === 1) return first;
  return {
    embedding: first.embedding.map(
      (_, index) => embeddings.reduce((sum, { embedding }) => sum + (embedding[index] ?? 0), 0) / embeddings.length,
    ),
    tokenCount: embeddings.reduce((sum, { tokenCount }) => sum + tokenCount, 0),
  };
}
