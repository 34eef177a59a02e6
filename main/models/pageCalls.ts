// One question of a page to a model, outside any conversation.
import type { LlmCallOptions, ModelMessage } from '#common/chat';
import type { AskingWindow } from '#common/protocol/operations';
import { callLLM } from './callLLM';

const running = new Map<string, AbortController>();

/** Answers the reply's text. A newer call with the same request id ends the older one. */
export async function callLLMFromPage(
  window: AskingWindow,
  providerId: string,
  modelId: string,
  messages: ModelMessage[],
  options?: LlmCallOptions | null,
): Promise<string> {
  const { requestId, timeoutMs = 0, stream = true, ...rest } = options ?? {};
  const handle = new AbortController();
  if (requestId) {
    running.get(requestId)?.abort();
    running.set(requestId, handle);
  }
  const timer = timeoutMs > 0 ? setTimeout(() => handle.abort(), timeoutMs) : undefined;
  try {
    const { content } = await callLLM(
      providerId,
      {
        modelId,
        messages,
        stream,
        max_tokens: rest.max_tokens,
        response_format: rest.response_format,
        temperature: rest.temperature,
        notifyStream: rest.notifyStream,
        signal: handle.signal,
      },
      window,
    );
    return content;
  } finally {
    clearTimeout(timer);
    if (requestId && running.get(requestId) === handle) running.delete(requestId);
  }
}

export function cancelLLMFromPage(requestId: string): void {
  running.get(requestId)?.abort();
  running.delete(requestId);
}
