// One question to a chat model, from the first byte sent to the last one read.
import { setTimeout as wait } from 'node:timers/promises';
import { AbortedError, isAbortedError, throwIfAborted } from '#main/core/abort';
import { describeFetchError, HEAD_LIMIT_MS, pauseAskedFor, type RequestOptions, sendRequest } from '#main/core/http';
import { type ModelAnswer, StreamedAnswer } from './llmAnswer';
import {
  isBrokenConnection,
  isLateHead,
  isTransient,
  LLMAnswerError,
  LLMHttpError,
  SilentStreamError,
} from './llmErrors';

export interface LlmLimits {
  /** The pause before the second attempt; it doubles before the third. */
  retryMs: number;
  /** The pause after a 429 that asks for none. */
  busyMs: number;
  /** How long the service may take to begin its answer. Without it the HTTP client's own limit holds. */
  headMs?: number;
  /** How long it may say nothing after that. */
  silenceMs: number;
  /** Asked again after such a silence. */
  repeatsAfterSilence: boolean;
}

/** Some services write a long file for minutes before they say a word of it. */
export const LLM_LIMITS: LlmLimits = {
  retryMs: 500,
  busyMs: 2000,
  silenceMs: 5 * 60_000,
  repeatsAfterSilence: true,
};

/** Further attempts after the first; those after a 429 are counted apart. */
const MAX_RETRIES = 2;
const LONGEST_BUSY_MS = 30_000;
const OVERLOADED = [502, 503, 504, 524];

/** Asks again only while nothing of the answer has arrived: the rest would be paid and shown twice. */
export async function askService(
  url: string,
  options: RequestOptions,
  onContent: (text: string) => void,
  limits: LlmLimits,
): Promise<ModelAnswer> {
  const { signal } = options;
  let failures = 0;
  let refusals = 0;
  for (;;) {
    throwIfAborted(signal);
    const answer = new StreamedAnswer(onContent);
    let pauseMs: number;
    try {
      return await exchange(url, options, answer, limits);
    } catch (error) {
      if (signal?.aborted || isAbortedError(error)) throw new AbortedError();
      if (error instanceof LLMHttpError && error.status === 429) {
        pauseMs = error.pauseMs ?? limits.busyMs;
        if (refusals++ === MAX_RETRIES || pauseMs > LONGEST_BUSY_MS) throw error;
      } else {
        const isInterrupted = isBrokenConnection(error) || isTransient(error);
        if (answer.hasOutput || failures === MAX_RETRIES || !(isInterrupted || isWorthRepeating(error, limits))) {
          throw isInterrupted ? new Error('与模型服务的连接被中断，请稍后重试（terminated）', { cause: error }) : error;
        }
        pauseMs = limits.retryMs * 2 ** failures++;
      }
      // Not the answer's text: it may quote the key.
      const reason = error instanceof LLMHttpError ? `status ${error.status}` : describeFetchError(error);
      console.warn(`[llm] asked again in ${pauseMs} ms: ${reason}`);
    }
    await wait(pauseMs, undefined, { signal }).catch(() => {});
  }
}

function isWorthRepeating(error: unknown, { repeatsAfterSilence }: LlmLimits): boolean {
  if (error instanceof SilentStreamError) return error.hasBegun && repeatsAfterSilence;
  return error instanceof LLMHttpError && OVERLOADED.includes(error.status);
}

async function exchange(
  url: string,
  options: RequestOptions,
  answer: StreamedAnswer,
  { headMs, silenceMs }: LlmLimits,
): Promise<ModelAnswer> {
  const silence = new AbortController();
  const signal = options.signal ? AbortSignal.any([options.signal, silence.signal]) : silence.signal;
  let timer: NodeJS.Timeout | undefined;
  try {
    const response = await sendRequest(url, { ...options, signal, headTimeoutMs: headMs });
    timer = setTimeout(() => silence.abort(new SilentStreamError(silenceMs, true)), silenceMs);
    if (!response.ok) {
      const pauseMs = pauseAskedFor(response.headers.get('retry-after'));
      throw new LLMHttpError(response.status, await response.text(), pauseMs);
    }
    if (!response.body) throw new Error('No response body');
    for await (const chunk of response.body) {
      timer.refresh();
      answer.add(chunk);
    }
    return answer.finish();
  } catch (error) {
    if (answer.isComplete && !options.signal?.aborted) return answer.finish(); // only the connection ended badly
    if (error instanceof LLMAnswerError) error.isRefusal = !answer.hasBegun;
    throw isLateHead(error) ? new SilentStreamError(headMs ?? HEAD_LIMIT_MS, false) : error;
  } finally {
    clearTimeout(timer);
  }
}
