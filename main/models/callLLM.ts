// The back end's one way to ask a chat model: through the cloud's gateway, or the user's own model service.

import type { CallThoughts, ChatStreamEvent, ModelMessage } from '#common/chat';
import { isCloudProvider } from '#common/cloud/modelKey';
import { normalizeApiBase } from '#common/modelProvider';
import type { AskingWindow } from '#common/protocol/operations';
import type { FunctionDef } from '#common/records/skill';
import { requireCustomProvider, resolveCloudModelId } from '#main/cloud/cloudAccount';
import { getCloudGatewayUrl, renewCloudToken, requireCloudToken } from '#main/cloud/cloudLogin';
import { AbortedError, isAbortedError, throwIfAborted, unlessAborted } from '#main/core/abort';
import { bearerHeader, hideSecrets } from '#main/core/http';
import { recordUsage } from '#main/records/usage';
import { type ChatRequest, toSentMessages } from './chatRequest';
import type { ModelAnswer } from './llmAnswer';
import { isUnauthorized, LLMAnswerError } from './llmErrors';
import { askService, LLM_LIMITS, type LlmLimits } from './llmRequest';
import { getModelProvider } from './modelProviders';
import { sendAsWanted } from './refusals';

export interface ToolDefinition {
  type: 'function';
  function: FunctionDef;
}

export interface ChatCallOptions {
  /** For the cloud a model key, else the service's own id. */
  modelId: string;
  messages: ModelMessage[];
  /** Without its pictures the question makes no sense, so a model that sees none fails it. */
  isAboutPictures?: boolean;
  tools?: ToolDefinition[];
  temperature?: number;
  max_tokens?: number;
  response_format?: Record<string, unknown>;
  /** False: the answer is not shown while it arrives. */
  notifyStream?: boolean;
  signal?: AbortSignal;
  /** Named in every pushed event. */
  streamContext?: { conversationId: string; requestId: string };
}

interface ChatCallResult extends ModelAnswer {
  thoughts?: CallThoughts;
}

/** Many services need no key. After a restore on another computer the others have none either. */
const NO_KEY = '该模型服务没有 API 密钥，请在「模型服务」中填写';

interface Route {
  url: string;
  key: string;
  model: string;
  /**
   * Set only on the cloud's route, and there only if the key was matched to a known model;
   * otherwise the field is missing from the request.
   */
  cloudModelId?: number;
}

function getProviderConfig(providerId: string): { api_base: string; api_key: string } {
  const provider = getModelProvider(providerId);
  if (!provider) throw new Error(`Model provider not found: ${providerId}`);
  return provider;
}

/**
 * Makes every check that needs no network, so a refused call sends nothing. The login comes first
 * and counts for own services as well, which then also need the admin's permission.
 */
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

/**
 * Undefined fields vanish when the body becomes JSON, so a service never sees options that were
 * not set. `??` also turns null into undefined but keeps a temperature of 0; an empty tool list is
 * left out as well.
 */
function toRequest(providerId: string, route: Route, options: ChatCallOptions): ChatRequest {
  const { modelId, messages, tools, temperature, max_tokens, response_format } = options;
  return {
    model: route.model,
    messages: toSentMessages(messages, providerId, modelId),
    stream: true,
    cloud_model_id: route.cloudModelId,
    tools: tools?.length ? tools : undefined,
    temperature: temperature ?? undefined,
    max_tokens: max_tokens ?? undefined,
    response_format: response_format ?? undefined,
    stream_options: { include_usage: true },
  };
}

/**
 * Finds the route, then sends through three layers: sendAsWanted shapes the request and may use
 * askWithLogin, which renews an expired cloud login, and ask makes the HTTP call and cleans its
 * errors. Text is pushed as it arrives, 'done' only after success. Without a window the answer is
 * just returned.
 */
export async function callLLM(
  providerId: string,
  options: ChatCallOptions,
  window?: Pick<AskingWindow, 'push'> | null,
  limits: LlmLimits = LLM_LIMITS,
): Promise<ChatCallResult> {
  const { modelId, signal, isAboutPictures } = options;
  const route = findRoute(providerId, modelId);
  const push = (event: ChatStreamEvent) => {
    // After a cancel nothing more is pushed, even if text still comes in.
    if (options.notifyStream === false || signal?.aborted) return;
    window?.push('chat:stream', { ...event, ...options.streamContext });
  };
  // Changed by a renewal. ask reads it anew each time, so later requests of this call use the new
  // token at once.
  let { key } = route;
  const ask = (body: string) => {
    const headers = { 'Content-Type': 'application/json', ...bearerHeader(key) };
    const onContent = (content: string) => push({ type: 'content', content });
    return askService(route.url, { method: 'POST', headers, body, signal }, onContent, limits).catch((error) => {
      // Only an answer of the service can quote the key. The error is altered in place and keeps
      // its class, so the layers above can still tell a 401 from other failures.
      if (!(error instanceof LLMAnswerError)) throw error;
      if (!key.trim() && isUnauthorized(error)) throw new Error(NO_KEY, { cause: error });
      error.message = hideSecrets(error.message, [key]);
      error.stack = hideSecrets(error.stack ?? '', [key]); // which a log shows
      throw error;
    });
  };
  // The repeat goes to ask and not to itself, so each request gets one renewal at most and a
  // second 401 reaches the caller. The message handed to the renewal has already lost its key.
  const askWithLogin = (body: string) =>
    ask(body).catch(async (error) => {
      const isExpired = isCloudProvider(providerId) && isUnauthorized(error);
      const renewed = isExpired && (await unlessAborted(renewCloudToken(key, error.message), signal));
      if (!renewed) throw error;
      key = renewed;
      return ask(body);
    });

  try {
    const service = { address: `${route.url} ${modelId}`, isAboutPictures };
    const answer = await sendAsWanted(service, toRequest(providerId, route, options), askWithLogin);
    throwIfAborted(signal); // the answer may have ended just when it was cancelled
    push({ type: 'done' });
    noteUsage(providerId, modelId, answer);
    const { thoughts } = answer;
    // `thoughts` stays undefined if the answer has none; otherwise it also names the service and
    // the model key that produced it.
    return { ...answer, thoughts: thoughts && { provider_id: providerId, model_id: modelId, ...thoughts } };
  } catch (error) {
    // Whatever failed after a cancel, the caller gets the same AbortedError; the signal's own
    // reason is dropped.
    if (signal?.aborted || isAbortedError(error)) throw new AbortedError();
    throw error;
  }
}

/**
 * An answer without usage leaves no record; a count the service left out is recorded as 0.
 */
function noteUsage(providerId: string, modelId: string, { usage }: ModelAnswer): void {
  if (!usage) return;
  const { prompt_tokens, completion_tokens, total_tokens } = usage;
  try {
    recordUsage(providerId, modelId, prompt_tokens || 0, completion_tokens || 0, total_tokens || 0);
  } catch (error) {
    console.warn('[llm] usage not recorded:', error); // statistics never cost the answer
  }
}
