/*
 * Streams one question to a chat model and puts the chunks together into a finished answer. The
 * outer function owns the attempts and judges each failure; the inner one makes a single exchange.
 * Both hold the same StreamedAnswer, so the outer one can still see after a failure how far the
 * answer got.
 */
import { AbortedError, isAbortedError, throwIfAborted } from '#main/core/abort';
import type { RequestOptions } from '#main/core/http';
import { describeFetchError } from '#main/core/http';
import { type ChatCallResult, StreamedAnswer } from './llmAnswer';
import { isBrokenConnection, isTransient, LLMHttpError, SilentStreamError } from './llmErrors';
import { fetchWithRetry, type LlmLimits, MAX_RETRIES, pauseBeforeRetry } from './llmRequest';

/** A streamed call. It is asked again only while nothing of the answer has arrived: the rest would be paid and shown twice. */
export async function streamLLM(
  url: string,
  options: RequestOptions,
  onContent: (text: string) => void,
  limits: LlmLimits,
): Promise<ChatCallResult> {
  const { signal } = options;
  for (let attempt = 0; ; attempt++) {
    throwIfAborted(signal);
    // New for each attempt, so that half a line left by a failed one can't run into the next.
    const answer = new StreamedAnswer(onContent);
    try {
      return await streamLLMOnce(url, options, answer, limits);
    } catch (error) {
      // Comes first, since a cancelled request may also look like a broken connection and would
      // then be asked again.
      if (signal?.aborted || isAbortedError(error)) throw new AbortedError();
      const isInterrupted = isBrokenConnection(error) || isTransient(error);
      const isWorthRepeating = isInterrupted || error instanceof SilentStreamError;
      // An LLMHttpError is neither kind, so it is thrown at once. With MAX_RETRIES at 2, attempts
      // 0, 1 and 2 run, and a failure of the last is thrown.
      if (!isWorthRepeating || answer.hasOutput || attempt === MAX_RETRIES) {
        throw isInterrupted ? new Error('与模型服务的连接被中断，请稍后重试（terminated）', { cause: error }) : error;
      }
      await pauseBeforeRetry(attempt, describeFetchError(error), limits, signal);
    }
  }
}

async function streamLLMOnce(
  url: string,
  options: RequestOptions,
  answer: StreamedAnswer,
  limits: LlmLimits,
): Promise<ChatCallResult> {
  const silence = new AbortController();
  // Either signal ends the request. The reason given to silence.abort is what the reading loop
  // throws, which is how the caller gets to see a SilentStreamError.
  const signal = options.signal ? AbortSignal.any([options.signal, silence.signal]) : silence.signal;
  const response = await fetchWithRetry(url, { ...options, signal }, limits);
  if (!response.ok) throw new LLMHttpError(response.status, await response.text());
  if (!response.body) throw new Error('No response body');
  const onSilence = () => silence.abort(new SilentStreamError(limits.silenceMs));
  // Starts once the head is there, and each chunk sets it back to the full limit: it measures the
  // gap between chunks, not the length of the answer.
  const timer = setTimeout(onSilence, limits.silenceMs);
  try {
    for await (const chunk of response.body) {
      timer.refresh();
      answer.add(chunk);
    }
    return answer.finish();
  } catch (error) {
    if (answer.isComplete && !options.signal?.aborted) return answer.finish(); // only the connection ended badly
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
