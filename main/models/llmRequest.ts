import { setTimeout as wait } from 'node:timers/promises';
import { AbortedError, isAbortedError, throwIfAborted } from '#main/core/abort';
import { describeFetchError, type RequestOptions, type Response, sendRequest } from '#main/core/http';
import { isTransient } from './llmErrors';

export interface LlmLimits {
  /** The pause before the second attempt; it doubles before the third. */
  retryMs: number;
  /** How long a stream may say nothing. */
  silenceMs: number;
}

export const LLM_LIMITS: LlmLimits = { retryMs: 500, silenceMs: 60_000 };

/** Further attempts after the first, of one request as of a whole streamed call. */
export const MAX_RETRIES = 2;

const OVERLOADED = [502, 503, 504, 524];

export async function pauseBeforeRetry(attempt: number, reason: string, limits: LlmLimits, signal?: AbortSignal) {
  console.warn(`[llm] attempt ${attempt + 1} failed: ${reason}`);
  await wait(limits.retryMs * 2 ** attempt, undefined, { signal }).catch(() => {});
  throwIfAborted(signal);
}

/** Sends one request, again where the service is overloaded or does not answer at all. */
export async function fetchWithRetry(url: string, options: RequestOptions, limits: LlmLimits): Promise<Response> {
  for (let attempt = 0; ; attempt++) {
    const isLast = attempt === MAX_RETRIES;
    let reason: string;
    try {
      const response = await sendRequest(url, options);
      if (isLast || !OVERLOADED.includes(response.status)) return response;
      reason = `status ${response.status}`;
      await response.body?.cancel();
    } catch (error) {
      if (options.signal?.aborted || isAbortedError(error)) throw new AbortedError();
      reason = describeFetchError(error);
      if (isLast || !isTransient(error)) throw new Error(reason, { cause: error });
    }
    await pauseBeforeRetry(attempt, reason, limits, options.signal);
  }
}
