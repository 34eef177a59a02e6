// Every HTTP request of the back end. Node's own `fetch` gives up on an answer's head after 300 s and would have paid
// work sent again; here the limits are ours.
import type { Dispatcher, RequestInit, Response } from 'undici';
import { causeOf } from './abort';
import { timeLimit } from './timeLimit';

export type { Response } from 'undici';

const CONNECT_LIMIT_MS = 30_000;
export const HEAD_LIMIT_MS = 15 * 60_000;
/** Above the silence that a chat model is allowed, which then ends with a message of its own. */
const SILENT_BODY_LIMIT_MS = 6 * 60_000;

/** Loaded with the first request: it takes longer than everything else that a start loads. */
async function loadClient() {
  const client = await import('undici');
  const limits = {
    connect: { timeout: CONNECT_LIMIT_MS },
    headersTimeout: HEAD_LIMIT_MS,
    bodyTimeout: SILENT_BODY_LIMIT_MS,
  };
  const dispatcher = new client.Agent(limits);
  const withoutKeptConnections = new client.Agent({ ...limits, pipelining: 0 });
  return { ...client, dispatcher, withoutKeptConnections };
}

let loaded: ReturnType<typeof loadClient> | undefined;

export interface RequestOptions extends Omit<RequestInit, 'signal' | 'dispatcher' | 'headers' | 'body'> {
  headers?: Record<string, string> | [string, string][];
  body?: RequestInit['body'] | FormData;
  signal?: AbortSignal;
  /** Ends the whole exchange, reading the body included, with a TimeoutError. */
  timeoutMs?: number;
  /** How long the answer's head may take; the body has its own time. */
  headTimeoutMs?: number;
  /**
   * Called when the request begins to go out: a failure before that has reached nobody. Such a request has a connection
   * of its own, since the far end may be closing a kept one.
   */
  onSending?(): void;
}

/** Like `fetch`: any status is an answer, and a failure's code lies in its `cause`. The body is a stream until it is read. */
export async function sendRequest(url: string | URL, options: RequestOptions = {}): Promise<Response> {
  const { signal, timeoutMs, headTimeoutMs, onSending, body, ...init } = options;
  loaded ??= loadClient();
  const head = new AbortController();
  const headTimer =
    headTimeoutMs === undefined
      ? undefined
      : setTimeout(() => head.abort(new DOMException('No answer in time', 'TimeoutError')), headTimeoutMs);
  const signals = [signal, timeoutMs === undefined ? undefined : timeLimit(timeoutMs), headTimer && head.signal];
  try {
    const { fetch, FormData: OwnForm, dispatcher, withoutKeptConnections } = await loaded;
    return await fetch(url, {
      ...init,
      body: body instanceof FormData ? copyForm(body, new OwnForm()) : body,
      dispatcher: onSending ? withoutKeptConnections.compose(tellSending(onSending)) : dispatcher,
      signal: AbortSignal.any(signals.filter((each) => each !== undefined)),
    });
  } finally {
    clearTimeout(headTimer);
  }
}

function tellSending(onSending: () => void): Dispatcher.DispatcherComposeInterceptor {
  return (dispatch) => (request, handler) => {
    const begin = handler.onRequestStart?.bind(handler);
    handler.onRequestStart = (...given) => {
      onSending();
      begin?.(...given);
    };
    return dispatch(request, handler);
  };
}

/** The global forms of Node.js belong to another copy of the client, which this one would send as text. */
function copyForm<Form extends { append(name: string, value: string | Blob): void }>(form: FormData, copy: Form): Form {
  for (const [name, value] of form) copy.append(name, value);
  return copy;
}

/** A key that somebody typed, fit for a header. The client's own error for a broken one would show the key in clear. */
export function sendableKey(key: string): string {
  const trimmed = key.trim();
  if (/[^\x21-\x7e]/.test(trimmed)) throw new Error('API 密钥含有无效字符，请重新填写');
  return trimmed;
}

export function bearerHeader(key: string): Record<string, string> {
  const sent = sendableKey(key);
  return sent ? { Authorization: `Bearer ${sent}` } : {};
}

export function codeOf(error: unknown): string {
  const { code, errno } = (error ?? {}) as NodeJS.ErrnoException;
  return String(code ?? errno ?? '');
}

/** Whether a request failed before any answer began */
export function isUnanswered(error: unknown): boolean {
  return error instanceof TypeError && error.message === 'fetch failed';
}

/** The milliseconds that a `Retry-After` header asks to wait, in seconds or until a date */
export function pauseAskedFor(retryAfter: string | null): number | undefined {
  if (!retryAfter) return undefined;
  return [Number(retryAfter) * 1000, Date.parse(retryAfter) - Date.now()].find((ms) => ms >= 0);
}

/** The client says only "fetch failed" or "terminated"; this adds the code and the reason that lie in the cause. */
export function describeFetchError(error: unknown): string {
  if (!(error instanceof Error)) return 'unknown fetch error';
  const cause = causeOf(error);
  const code = codeOf(cause);
  const reason = cause instanceof Error && cause.message !== error.message ? cause.message : '';
  return error.message + (code && ` [${code}]`) + (reason && `: ${reason}`);
}

interface Hiding {
  /** A shorter key is the placeholder for a service that needs none, and would be found in many a text. */
  shortest?: number;
  mask?(secret: string): string;
}

/** Some services quote the key that they refuse. Masks every secret that a text repeats, as it is or as JSON writes it. */
export function hideSecrets(text: string, secrets: string[], { shortest = 8, mask = () => '***' }: Hiding = {}) {
  let hidden = text;
  for (const secret of secrets.map((each) => each.trim()).filter(({ length }) => length >= shortest)) {
    const escaped = JSON.stringify(secret).slice(1, -1);
    for (const form of [secret, escaped, escaped.replaceAll('/', '\\/')]) {
      hidden = hidden.replaceAll(form, () => mask(secret));
    }
  }
  return hidden;
}
