// One question of a page to a model, outside any conversation.
import type { LlmCallOptions, ModelMessage } from '#common/chat';
import type { AskingWindow } from '#common/protocol/operations';
import { askOnce } from './askOnce';
import { SilentStreamError } from './llmErrors';
import { LLM_LIMITS } from './llmRequest';

/** People wait for these answers in front of a button, so a silent service is given up sooner, and for good. */
const SILENCE_MS = 180_000;

const running = new Map<string, AbortController>();

/** Answers the reply's text. A newer call with the same request id ends the older one. */
export async function callLLMFromPage(
  window: AskingWindow,
  providerId: string,
  modelId: string,
  messages: ModelMessage[],
  options?: LlmCallOptions | null,
  silenceMs = SILENCE_MS,
): Promise<string> {
  const { requestId, timeoutMs = 0, ...rest } = options ?? {};
  const handle = new AbortController();
  if (requestId) {
    running.get(requestId)?.abort();
    running.set(requestId, handle);
  }
  const timer = timeoutMs > 0 ? setTimeout(() => handle.abort(), timeoutMs) : undefined;
  try {
    return await askOnce(
      providerId,
      {
        modelId,
        messages,
        isAboutPictures: true,
        max_tokens: rest.max_tokens,
        response_format: rest.response_format,
        temperature: rest.temperature,
        notifyStream: rest.notifyStream,
        signal: handle.signal,
      },
      window,
      { ...LLM_LIMITS, headMs: silenceMs, silenceMs, repeatsAfterSilence: false },
    );
  } catch (error) {
    throw error instanceof SilentStreamError ? new Error('请求超时，请检查网络后重试', { cause: error }) : error;
  } finally {
    clearTimeout(timer);
    if (requestId && running.get(requestId) === handle) running.delete(requestId);
  }
}

export function cancelLLMFromPage(requestId: string): void {
  running.get(requestId)?.abort();
  running.delete(requestId);
}
