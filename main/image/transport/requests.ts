// Requests to image services: with a time limit, and again where a service is overloaded or cannot be reached.
import { randomInt } from 'node:crypto';
import { describeFetchError, type RequestOptions, type Response, sendRequest } from '#main/core/http';
import { isTimeLimit } from '#main/core/timeLimit';
import { readResponseError } from './errorTexts';
import type { ImageRequest } from './snapshot';
import type { Timing } from './timing';

const FIRST_PAUSE_MS = 1500;
/** Keeps the pictures of one run from coming back in step. */
const JITTER_MS = 500;
const PASSING_NETWORK_FAILURE =
  /^请求超时|ETIMEDOUT|ECONNRESET|EAI_AGAIN|UND_ERR_((CONNECT|HEADERS|BODY)_TIMEOUT|SOCKET)|socket hang up|fetch failed/i;

/** An answer whose status is no success. */
export class ServiceRefusal extends Error {
  readonly status: number;
  constructor(errorPrefix: string, status: number, text: string) {
    super(`${errorPrefix} ${status}: ${text}`);
    this.status = status;
  }
}

interface Attempts {
  /** For the head of each answer; the body may take longer. */
  timeoutMs: number;
  errorPrefix: string;
  timing: Timing;
  retries?: number;
  secrets?: string[];
}

/** Any status is an answer. A failure's message names the network's code, for which the pages look. */
export async function fetchWithTimeout(url: string, options: RequestOptions, timeoutMs: number): Promise<Response> {
  try {
    return await sendRequest(url, { ...options, headTimeoutMs: timeoutMs });
  } catch (error) {
    const message = isTimeLimit(error) ? `请求超时 (${timeoutMs}ms): ${url}` : describeFetchError(error);
    throw new Error(message, { cause: error });
  }
}

/** Answers only a success. */
export async function fetchWithRetry(url: string, options: RequestOptions, attempts: Attempts): Promise<Response> {
  const { timeoutMs, errorPrefix, timing, retries = 2, secrets = [] } = attempts;
  for (let attempt = 0; ; attempt++) {
    try {
      const response = await fetchWithTimeout(url, options, timeoutMs);
      if (response.ok) return response;
      throw new ServiceRefusal(errorPrefix, response.status, await readResponseError(response, secrets));
    } catch (error) {
      const failure = error as Error;
      if (attempt >= retries || !isRetriable(failure)) throw failure;
      console.warn(`[ImageGen] attempt ${attempt + 1}/${retries + 1} failed: ${failure.message}`);
    }
    await timing.pause(FIRST_PAUSE_MS * 2 ** attempt + randomInt(JITTER_MS));
  }
}

export function postRequest({ url, headers, body, secrets }: ImageRequest, attempts: Attempts): Promise<Response> {
  const sent = body instanceof FormData ? body : JSON.stringify(body);
  return fetchWithRetry(url, { method: 'POST', headers, body: sent }, { ...attempts, secrets });
}

function isRetriable(failure: Error): boolean {
  if (!(failure instanceof ServiceRefusal)) return PASSING_NETWORK_FAILURE.test(failure.message);
  return failure.status === 429 || (failure.status >= 500 && failure.status <= 599);
}
