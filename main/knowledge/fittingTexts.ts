// Services take different numbers of texts at once, and texts of different lengths. What one takes shows only when it
// refuses more, or doesn't finish in time, so requests are halved until they pass. This also finds the one text that is
// refused for its content.
import { messageOf } from '#common/errors';
import { isTimeLimit } from '#main/core/timeLimit';

export interface Embedding {
  embedding: Float32Array;
  /** The text's share of what the service counted; 0 when it counts nothing. */
  tokenCount: number;
}

/** A text's vector, or why it has none. What was paid for is kept, whatever becomes of the other texts. */
export type Outcome = Embedding | Error;

/** What follows in a text adds little to its vector. */
export const LONGEST_TEXT = 3000;
/** A piece as short as this is refused for another reason than its length. */
const SHORTEST_PIECE = 50;
const HARMLESS_TEXT = 'test';

const SPEAKS_OF_SIZE =
  /too (large|long|many)|(larger|longer|more|less) than|(batch|context|input|max|maximum)[ _](size|length)|\btokens\b|过[长大多]|最[大多]|长度/i;
/** A server's words for a text whose vector came out as no numbers */
const SPEAKS_OF_CONTENT = /unsupported value/;

/** The service has answered, with a failure. */
export class EmbeddingRefusal extends Error {
  constructor(
    readonly status: number,
    message: string,
    /** How long the service asks to wait; nothing where it doesn't say. */
    readonly pauseMs?: number,
  ) {
    super(message);
  }
}

/** The service takes other texts, but not this one. */
export class TextRefusal extends Error {}

type Send = (texts: string[]) => Promise<Embedding[]>;

/** What a service has taken since the application runs */
interface Sizes {
  texts: number;
  characters: number;
  /** The most texts that it has finished in time since it last failed to */
  inTime: number;
}

interface Call {
  send: Send;
  sizes: Sizes;
  /** Whether the service has taken what it was sent last: if it refuses the next, then for those texts */
  isServing: boolean;
  /** Why nothing more is sent */
  failure?: Error;
}

const known = new Map<string, Sizes>();

/** One outcome for each text. A text that has to go in pieces gets the average of their vectors. */
export function embedFitting(texts: string[], service: string, send: Send): Promise<Outcome[]> {
  const unlimited = Number.POSITIVE_INFINITY;
  const sizes = known.get(service) ?? { texts: unlimited, characters: LONGEST_TEXT, inTime: unlimited };
  known.set(service, sizes);
  return embedSized(
    texts.map((text) => text.slice(0, LONGEST_TEXT)),
    { send, sizes, isServing: false },
  );
}

async function embedSized(texts: string[], call: Call): Promise<Outcome[]> {
  const pieces = texts.map((text) => halveUntil(text, call.sizes.characters));
  const all = pieces.flat();
  const outcomes: Outcome[] = [];
  while (outcomes.length < all.length) {
    const next = all.slice(outcomes.length, outcomes.length + call.sizes.texts);
    outcomes.push(...(call.failure ? next.map(() => call.failure as Error) : await sendOrHalve(next, call)));
  }
  return pieces.map(({ length }) => average(outcomes.splice(0, length)));
}

async function sendOrHalve(texts: string[], call: Call): Promise<Outcome[]> {
  const { sizes } = call;
  try {
    const embeddings = await call.send(texts.map((text) => text.toWellFormed())); // services refuse half a character
    call.isServing = true;
    sizes.inTime = Math.max(sizes.inTime, texts.length);
    return embeddings;
  } catch (error) {
    const isList = texts.length > 1;
    const complaint = complaintOf(error, texts.length, sizes);
    const isCertain = call.isServing || complaint?.isCertain;
    call.isServing = false;
    if (!complaint || !(isCertain || (await takesAnything(call)))) {
      call.failure = error as Error;
      return texts.map(() => error as Error);
    }
    if (isTimeLimit(error)) sizes.inTime = 0;
    const [text = ''] = texts;
    if (isList) return halveList(texts, call, complaint.isAboutSize);
    if (complaint.isAboutSize && text.length > SHORTEST_PIECE) return [await halveText(text, call)];
    return [new TextRefusal(messageOf(error))];
  }
}

/** What a failure says of the texts that were sent; nothing where it is about something else. */
function complaintOf(error: unknown, count: number, { inTime }: Sizes) {
  const isList = count > 1;
  // A slow service may finish a part in time, and one that hangs no text at all. Any is late now and then: the number is
  // too large only where no request of that size has passed since the last time.
  if (isTimeLimit(error)) return isList ? { isAboutSize: count > inTime, isCertain: false } : undefined;
  if (!(error instanceof EmbeddingRefusal)) return undefined;
  const { status, message } = error;
  const isAboutSize = status === 413 || SPEAKS_OF_SIZE.test(message);
  const isOfServer = status === 500 && (isAboutSize || SPEAKS_OF_CONTENT.test(message));
  if (!isOfServer && ![400, 413, 422].includes(status)) return undefined;
  return { isAboutSize, isCertain: isList && isAboutSize };
}

/** Some services refuse a wrong key or an unpaid bill as they do a bad text. */
async function takesAnything(call: Call): Promise<boolean> {
  call.isServing = Boolean(await call.send([HARMLESS_TEXT]).catch(() => undefined));
  return call.isServing;
}

/** Remembers the number that passed, unless it was not the number that mattered but the length of one text. */
async function halveList(texts: string[], call: Call, isAboutSize: boolean): Promise<Outcome[]> {
  const { sizes } = call;
  const longest = sizes.characters;
  const half = Math.ceil(texts.length / 2);
  const outcomes = [...(await embedSized(texts.slice(0, half), call)), ...(await embedSized(texts.slice(half), call))];
  const hadLongText = sizes.characters < longest; // it was halved on the way, which lowers the limit
  const hasPassed = !outcomes.some((outcome) => outcome instanceof Error);
  if (isAboutSize && hasPassed && !hadLongText) sizes.texts = Math.min(sizes.texts, half);
  return outcomes;
}

/** Remembers the length that passed. */
async function halveText(text: string, call: Call): Promise<Outcome> {
  const { sizes } = call;
  const half = Math.ceil(text.length / 2);
  const pieces = await embedSized([text.slice(0, half)], call);
  if (pieces[0] instanceof Error) return pieces[0]; // without this piece the text gets no vector
  pieces.push(...(await embedSized([text.slice(half)], call)));
  const outcome = average(pieces);
  if (!(outcome instanceof Error)) sizes.characters = Math.min(sizes.characters, half);
  return outcome;
}

function halveUntil(text: string, limit: number): string[] {
  if (text.length <= limit) return [text];
  const half = Math.ceil(text.length / 2);
  return [text.slice(0, half), text.slice(half)].flatMap((piece) => halveUntil(piece, limit));
}

function average(pieces: Outcome[]): Outcome {
  const failure = pieces.find((piece) => piece instanceof Error);
  if (failure) return failure;
  const embeddings = pieces as Embedding[];
  const [first] = embeddings as [Embedding];
  if (embeddings.length === 1) return first;
  return {
    embedding: first.embedding.map(
      (_, index) => embeddings.reduce((sum, { embedding }) => sum + (embedding[index] ?? 0), 0) / embeddings.length,
    ),
    tokenCount: embeddings.reduce((sum, { tokenCount }) => sum + tokenCount, 0),
  };
}
