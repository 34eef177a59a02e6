// Requests to image services: with a time limit, and again where that costs nothing.
import { randomInt } from 'node:crypto';
import { parseRecord } from '#common/loose';
import { describeFetchError, type RequestOptions, type Response, sendRequest } from '#main/core/http';
import { isTimeLimit } from '#main/core/timeLimit';
import { describeRefusal, readResponseError } from './errorTexts';
import type { ImageRequest } from './snapshot';
import type { Timing } from './timing';

const FIRST_PAUSE_MS = 1500;
/** Keeps the pictures of one run from coming back in step. */
const JITTER_MS = 500;
const PASSING_NETWORK_FAILURE =
  /^请求超时|ETIMEDOUT|ECONNRESET|EAI_AGAIN|UND_ERR_((CONNECT|HEADERS|BODY)_TIMEOUT|SOCKET)|socket hang up|fetch failed/i;

/** Names no code of the network: the pages would advise to try again. */
export const LOST_ANSWER = '未收到回应，图片可能已生成并计费，请先查看服务商的记录';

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

/** The whole body at an address, which is asked for once more where it cannot be had, also where it breaks off. */
export function download(url: string, { timeoutMs, errorPrefix, timing }: Attempts): Promise<Uint8Array> {
  async function attempt() {
    const response = await fetchWithTimeout(url, {}, timeoutMs);
    if (!response.ok) throw new ServiceRefusal(errorPrefix, response.status, await readResponseError(response, []));
    return response.bytes().catch((error) => {
      throw new Error(describeFetchError(error), { cause: error });
    });
  }
  return repeat(attempt, { times: 2, timing, mayPass: (status) => status === 429 || (status >= 500 && status <= 599) });
}

/**
 * Orders what is paid for, and answers only a success. Whatever may have reached the service is not sent again, unless
 * it was turned down for the moment.
 */
export function postRequest(request: ImageRequest, { timeoutMs, errorPrefix, timing }: Attempts): Promise<Response> {
  const { url, headers, secrets } = request;
  const body = request.body instanceof FormData ? request.body : JSON.stringify(request.body);
  async function attempt() {
    let hasBegun = false;
    const onSending = () => {
      hasBegun = true;
    };
    const sent = fetchWithTimeout(url, { method: 'POST', headers, body, onSending }, timeoutMs);
    const response = await sent.catch((error) => {
      throw hasBegun ? new Error(LOST_ANSWER, { cause: error }) : error;
    });
    if (response.ok) return response;
    const { status } = response;
    const said = await response.text().catch(() => '');
    if (isFromGateway(status, said)) throw new Error(LOST_ANSWER);
    throw new ServiceRefusal(errorPrefix, status, describeRefusal(status, said, secrets));
  }
  return repeat(attempt, { times: 3, timing, mayPass: (status) => status === 429 || status === 503 });
}

/** Whether something on the way has given up waiting while the service may go on. */
function isFromGateway(status: number, said: string): boolean {
  return status === 504 || status === 524 || (status === 502 && !parseRecord(said));
}

interface Repeats {
  times: number;
  timing: Timing;
  mayPass(status: number): boolean;
}

async function repeat<T>(attempt: () => Promise<T>, { times, timing, mayPass }: Repeats): Promise<T> {
  for (let number = 1; ; number++) {
    try {
      return await attempt();
    } catch (error) {
      const failure = error as Error;
      const passes =
        failure instanceof ServiceRefusal ? mayPass(failure.status) : PASSING_NETWORK_FAILURE.test(failure.message);
      if (number >= times || !passes) throw failure;
      console.warn(`[ImageGen] attempt ${number}/${times} failed: ${failure.message}`);
    }
    await timing.pause(FIRST_PAUSE_MS * 2 ** (number - 1) + randomInt(JITTER_MS));
  }
}
