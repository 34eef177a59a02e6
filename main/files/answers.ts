// How the server answers with contents that are not its own: files of the user and pictures of other hosts.
import type { OutgoingHttpHeaders, ServerResponse } from 'node:http';
import type { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';

export interface Answer {
  status: number;
  headers: OutgoingHttpHeaders;
  /** Bytes that the body has or, for a request that wants the headers alone, would have. */
  length?: number;
  body?: Readable | Uint8Array;
}

/** Shown as an image or a video these change nothing; opened as a page, the content can neither run nor load a thing. */
const SANDBOX = {
  'Content-Security-Policy': "sandbox; default-src 'none'",
  'X-Content-Type-Options': 'nosniff',
};

export function textAnswer(status: number, text: string): Answer {
  const body = Buffer.from(text);
  const headers = { 'Content-Type': 'text/plain; charset=utf-8', 'Cache-Control': 'no-store' };
  return { status, headers, length: body.length, body };
}

export async function sendAnswer(response: ServerResponse, { status, headers, length, body }: Answer): Promise<void> {
  const size = length === undefined ? {} : { 'Content-Length': length };
  response.writeHead(status, { ...headers, ...size, ...SANDBOX });
  if (!body || body instanceof Uint8Array) {
    response.end(body);
    return;
  }
  try {
    await pipeline(body, (chunks) => wholeBody(chunks, length), response);
  } catch (error) {
    // Browsers end such requests all the time, for example whenever a video is sought.
    if ((error as NodeJS.ErrnoException).code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error;
  }
}

/** Fails when the source ends early, which cuts the connection: the page would wait for the promised rest. */
async function* wholeBody(chunks: AsyncIterable<Uint8Array>, length = 0): AsyncGenerator<Uint8Array> {
  let missing = length;
  for await (const chunk of chunks) {
    missing -= chunk.length;
    yield chunk;
  }
  if (missing > 0) throw new Error('The content ended before its announced length');
}
