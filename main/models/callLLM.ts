// The back end's one way to ask a chat model: through the cloud's gateway, or the user's own model service.

import type { ChatStreamEvent, ModelMessage } from '#common/chat';
import { isCloudProvider } from '#common/cloud/modelKey';
import { normalizeApiBase } from '#common/modelProvider';
import type { AskingWindow } from '#common/protocol/operations';
import type { FunctionDef } from '#common/records/skill';
import { requireCustomProvider, resolveCloudModelId } from '#main/cloud/cloudAccount';
import { getCloudGatewayUrl, renewCloudToken, requireCloudToken } from '#main/cloud/cloudLogin';
import { AbortedError, isAbortedError, throwIfAborted, unlessAborted } from '#main/core/abort';
import { bearerHeader, hideSecrets } from '#main/core/http';
import { recordUsage } from '#main/records/usage';
import { type ChatCallResult, readWholeAnswer } from './llmAnswer';
import { LLMAnswerError, LLMHttpError } from './llmErrors';
import { fetchWithRetry, LLM_LIMITS, type LlmLimits } from './llmRequest';
import { streamLLM } from './llmStream';
import { getModelProvider } from './modelProviders';

export interface ToolDefinition {
  type: 'function';
  function: FunctionDef;
}

export interface ChatCallOptions {
  /** For the cloud a model key, else the service's own id. */
  modelId: string;
  messages: ModelMessage[];
  tools?: ToolDefinition[];
  stream?: boolean;
  temperature?: number;
  max_tokens?: number;
  response_format?: Record<string, unknown>;
  /** False: a streamed answer is not shown while it arrives. */
  notifyStream?: boolean;
  signal?: AbortSignal;
  /** Named in every pushed event. */
  streamContext?: { conversationId: string; requestId: string };
}

interface Route {
  url: string;
  key: string;
  model: string;
  cloudModelId?: number;
}

function getProviderConfig(providerId: string): { api_base: string; api_key: string } {
  const provider = getModelProvider(providerId);
  if (!provider) throw new Error(`Model provider not found: ${providerId}`);
  return provider;
}

function findRoute(providerId: string, modelId: string): Route {
  const token = requireCloudToken();
  if (isCloudProvider(providerId)) {
    const { pureModelId, cloudModelId } = resolveCloudModelId(modelId, 'chat', 'vision');
    return { url: `${getCloudGatewayUrl()}/chat/completions`, key: token, model: pureModelId, cloudModelId };
  }
  requireCustomProvider();
  const { api_base, api_key } = getProviderConfig(providerId);
  return { url: `${normalizeApiBase(api_base)}/chat/completions`, key: api_key, model: modelId };
}

function toRequestBody(route: Route, options: ChatCallOptions): string {
  const { tools, temperature, max_tokens, response_format, stream = false } = options;
  // What is undefined here is not sent.
  return JSON.stringify({
    model: route.model,
    messages: options.messages,
    stream,
    cloud_model_id: route.cloudModelId,
    tools: tools?.length ? tools : undefined,
    temperature: temperature ?? undefined,
    max_tokens: max_tokens ?? undefined,
    response_format: response_format ?? undefined,
    stream_options: stream ? { include_usage: true } : undefined,
  });
}

export async function callLLM(
  providerId: string,
  options: ChatCallOptions,
  window?: AskingWindow | null,
  limits: LlmLimits = LLM_LIMITS,
): Promise<ChatCallResult> {
  const { signal, stream } = options;
  const route = findRoute(providerId, options.modelId);
  const body = toRequestBody(route, options);
  const push = (event: ChatStreamEvent) => {
    if (options.notifyStream === false || signal?.aborted) return;
    window?.push('chat:stream', { ...event, ...options.streamContext });
  };
  const send = async (key: string) => {
    const headers = { 'Content-Type': 'application/json', ...bearerHeader(key) };
    const request = { method: 'POST', headers, body, signal };
    if (stream) return streamLLM(route.url, request, (content) => push({ type: 'content', content }), limits);
    const response = await fetchWithRetry(route.url, request, limits);
    if (!response.ok) throw new LLMHttpError(response.status, await response.text());
    return readWholeAnswer(await response.text());
  };
  const ask = (key: string) =>
    send(key).catch((error) => {
      if (!(error instanceof LLMAnswerError)) throw error;
      error.message = hideSecrets(error.message, [key]);
      error.stack = hideSecrets(error.stack ?? '', [key]); // which a log shows
      throw error;
    });

  try {
    const result = await ask(route.key).catch(async (error) => {
      const isExpired = isCloudProvider(providerId) && error instanceof LLMHttpError && error.status === 401;
      const renewed = isExpired && (await unlessAborted(renewCloudToken(route.key, error.message), signal));
      if (!renewed) throw error;
      return ask(renewed);
    });
    throwIfAborted(signal); // the answer may have ended just when it was cancelled
    if (stream) push({ type: 'done' });
    noteUsage(providerId, options.modelId, result);
    return result;
  } catch (error) {
    if (signal?.aborted || isAbortedError(error)) throw new AbortedError();
    throw error;
  }
}

function noteUsage(providerId: string, modelId: string, { usage }: ChatCallResult): void {
  if (!usage) return;
  const { prompt_tokens, completion_tokens, total_tokens } = usage;
  try {
    recordUsage(providerId, modelId, prompt_tokens || 0, completion_tokens || 0, total_tokens || 0);
  } catch (error) {
    console.warn('[llm] usage not recorded:', error); // statistics never cost the answer
  }
}
