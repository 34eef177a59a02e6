// Fetches pictures and videos of other hosts for the pages: a canvas may read only what comes from our own origin.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { sendRequest } from '#main/core/http';
import { type Answer, sendAnswer, textAnswer } from './answers';

/** All that the other host learns of the page's request: neither cookies nor where it came from. */
const PASSED_ON = ['accept', 'range', 'if-range', 'user-agent'];
const PASSED_BACK = ['content-type', 'content-range', 'accept-ranges', 'cache-control', 'etag', 'last-modified'];
const HEAD_LIMIT_MS = 30_000;

/** Answers `/relay?url=…`. */
export async function serveRelay(
  request: IncomingMessage,
  response: ServerResponse,
  query: URLSearchParams,
): Promise<void> {
  const left = new AbortController();
  response.once('close', () => left.abort());
  try {
    await sendAnswer(response, await fetchMedia(request, query.get('url') ?? '', left.signal));
  } catch (error) {
    if (left.signal.aborted) return;
    console.error('[relay] failed:', error);
    if (response.headersSent) response.destroy();
    else await sendAnswer(response, textAnswer(502, 'The address could not be reached'));
  }
}

async function fetchMedia(request: IncomingMessage, address: string, signal: AbortSignal): Promise<Answer> {
  if (request.method !== 'GET') return textAnswer(405, 'Only GET');
  const isWebAddress = URL.canParse(address) && /^https?:$/.test(new URL(address).protocol);
  if (!isWebAddress) return textAnswer(400, 'Not a web address');

  const answer = await sendRequest(address, {
    headers: {
      ...pick(PASSED_ON, (name) => request.headers[name]),
      'accept-encoding': 'identity', // a range of compressed bytes would be of no use
    },
    headTimeoutMs: HEAD_LIMIT_MS,
    signal,
  });
  const refusal = refusalOf(answer);
  if (refusal) {
    await answer.body?.cancel();
    return refusal;
  }
  const isCompressed = answer.headers.has('content-encoding'); // the client has undone it: the length is another now
  const length = isCompressed ? null : answer.headers.get('content-length');
  return {
    status: answer.status,
    headers: pick(PASSED_BACK, (name) => answer.headers.get(name)),
    length: length === null ? undefined : Number(length),
    body: answer.body ? Readable.fromWeb(answer.body) : undefined,
  };
}

/** The named headers that have a value. */
function pick(names: string[], read: (name: string) => unknown): Record<string, string> {
  return Object.fromEntries(names.flatMap((name) => (read(name) ? [[name, String(read(name))]] : [])));
}

function refusalOf({ ok, status, headers }: { ok: boolean; status: number; headers: Headers }): Answer | undefined {
  if (!ok) return textAnswer(status, 'The other host refused');
  if (!/^(image|video)\//i.test(headers.get('content-type') ?? '')) return textAnswer(415, 'Not a picture or video');
  return undefined;
}
