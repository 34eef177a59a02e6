// Turns texts into vectors, through the cloud's gateway or the user's own OpenAI-compatible service.
import { isRecord } from '#common/loose';
import { normalizeApiBase } from '#common/modelProvider';
import type { EmbeddingSource, EmbeddingUnavailableCode } from '#common/records/knowledge';
import type { SettingKey } from '#common/records/settings';
import {
  getActiveCloudEmbeddingModelId,
  getAllowCustomEmbedding,
  requireAccount,
  resolveCloudModelId,
} from '#main/cloud/cloudAccount';
import {
  fetchWithCloudAuth,
  getCloudGatewayUrl,
  getCloudToken,
  hideLogin,
  isOfCurrentLogin,
} from '#main/cloud/cloudLogin';
import {
  bearerHeader,
  hideSecrets,
  pauseAskedFor,
  type RequestOptions,
  type Response,
  sendRequest,
} from '#main/core/http';
import { getSetting } from '#main/core/store/settings';
import { type Embedding, EmbeddingRefusal, embedFitting, type Outcome } from './fittingTexts';

/**
 * Holds for each request by itself, so a batch that is sent in several requests may take far
 * longer.
 */
const EMBEDDING_TIMEOUT_MS = 60_000;
const DEFAULT_MODEL = 'text-embedding-3-small';
const NO_MODEL_IN_PLAN = '您的套餐未包含向量模型，请前往套餐商城购买';

/**
 * These statuses concern the account and not the texts. They become an EmbeddingUnavailableError,
 * which embedFitting doesn't take for a complaint about size or content, so it sends nothing more.
 */
const CLOUD_REFUSALS: Record<number, [EmbeddingUnavailableCode, string]> = {
  401: ['UNAUTHORIZED', '云端账号登录已过期，请重新登录'],
  402: ['INSUFFICIENT_BALANCE', '云端余额不足，请充值或购买套餐'],
  403: ['NO_CLOUD_MODEL', '当前账号无权使用该向量模型，请购买套餐'],
};

/**
 * `apiKey` may be empty, for services that want none.
 */
type LocalConfig = { source: 'local'; model: string; apiBase: string; apiKey: string };
/** `token` stands for the login that pays: the configuration serves no later one. */
type CloudConfig = { source: 'cloud'; model: string; token: string };
export type EmbeddingConfig = CloudConfig | LocalConfig;

interface EmbeddingMeta {
  model: string;
  source: EmbeddingSource;
  /**
   * The length of the first vector found, or 0 when no text got one.
   */
  dim: number;
}

interface Cancellable {
  signal?: AbortSignal;
}

interface BatchOptions extends Cancellable {
  /** Sends each request, and may do so again. */
  patiently?<T>(request: () => Promise<T>): Promise<T>;
}

/** No request can succeed with the present login, plan or settings, so trying the next one is pointless. */
export class EmbeddingUnavailableError extends Error {
  override name = 'EmbeddingUnavailableError';
  /**
   * `code` is for callers that must tell the cases apart, `message` is for the user.
   */
  constructor(
    readonly code: EmbeddingUnavailableCode,
    message: string,
  ) {
    super(message);
  }
}

/**
 * Reads login and settings anew on each call. The cloud is used when someone is logged in and
 * either may not choose or has chosen it; otherwise the own service is, even if the setting says
 * `cloud`. Throws when the chosen source can't be used, and never falls back to the other.
 */
export function getEmbeddingConfig(): EmbeddingConfig {
  // A missing setting and one of mere spaces both become an empty string, so the checks below need
  // no other case.
  const setting = (key: SettingKey) => getSetting(key)?.trim() ?? '';
  const token = getCloudToken();
  if (token && (!getAllowCustomEmbedding() || setting('vector_source') === 'cloud')) {
    const model = getActiveCloudEmbeddingModelId();
    if (!model) {
      // Must come before the error about the plan: it throws when the account's data have not
      // come, and then a missing model says nothing about the plan.
      requireAccount();
      throw new EmbeddingUnavailableError('NO_CLOUD_MODEL', NO_MODEL_IN_PLAN);
    }
    return { source: 'cloud', model, token };
  }
  const apiBase = setting('vector_api_base');
  if (!apiBase) {
    throw new EmbeddingUnavailableError('NOT_CONFIGURED', '向量服务未配置：请在设置中配置向量服务的 API 地址');
  }
  const model = setting('vector_model') || DEFAULT_MODEL;
  return { source: 'local', model, apiBase, apiKey: setting('vector_api_key') };
}

/** For those who need not say why there is none. */
export function findEmbeddingConfig(): EmbeddingConfig | undefined {
  // Swallows all reasons alike, including account data that have not come.
  try {
    return getEmbeddingConfig();
  } catch {
    return undefined;
  }
}

export async function embedText(text: string, options?: Cancellable): Promise<Embedding & EmbeddingMeta> {
  // The undefined configuration makes embedEach read the present one. embedBatch throws when the
  // text gets no vector, so the first entry exists.
  const { embeddings, meta } = await embedBatch([text], undefined, options);
  return { ...(embeddings[0] as Embedding), ...meta };
}

/** One vector for each text in their order. Fails when a text gets none. */
export async function embedBatch(texts: string[], config?: EmbeddingConfig, options?: BatchOptions) {
  const { outcomes, meta } = await embedEach(texts, config, options);
  // The first failure in the order of the texts is thrown and the vectors of the others are lost
  // with it. Callers that want to keep those use embedEach.
  const failure = outcomes.find((outcome) => outcome instanceof Error);
  if (failure) throw failure;
  return { embeddings: outcomes as Embedding[], meta };
}

/** What became of each text, in as many requests as the service needs */
export async function embedEach(
  texts: string[],
  config = getEmbeddingConfig(),
  { signal, patiently = (request) => request() }: BatchOptions = {},
): Promise<{ outcomes: Outcome[]; meta: EmbeddingMeta }> {
  // All requests of one call use the same configuration, even if the settings change meanwhile.
  const send = (input: string[]) =>
    config.source === 'cloud' ? cloudEmbedBatch(input, config, signal) : localEmbedBatch(input, config, signal);
  // The key under which embedFitting remembers what a service takes, such as `cloud bge`. It names
  // the model because limits may differ between models at one address.
  const service = `${config.source === 'cloud' ? 'cloud' : config.apiBase} ${config.model}`;
  // `patiently` wraps the single request and not the whole list, so a repetition sends only that
  // part again. embedFitting sees just the final result or error.
  const outcomes = await embedFitting(texts, service, (input) => patiently(() => send(input)));
  const dim = outcomes.find((outcome) => 'embedding' in outcome)?.embedding.length ?? 0;
  return { outcomes, meta: { model: config.model, source: config.source, dim } };
}

async function localEmbedBatch(input: string[], { model, apiBase, apiKey }: LocalConfig, signal?: AbortSignal) {
  // A caller may pass a configuration that didn't come from getEmbeddingConfig, hence the second
  // check.
  if (!apiBase) throw new EmbeddingUnavailableError('NOT_CONFIGURED', '本地向量服务未配置 API 地址');
  const url = `${normalizeApiBase(apiBase)}/embeddings`;
  const response = await sendRequest(url, post({ model, input }, signal, bearerHeader(apiKey)));
  if (response.ok) return readReply(response, input.length, 'Embedding API 返回格式异常');
  const answer = await response.text();
  if (response.status === 401 && !apiKey) throw refusalOf(response, '向量服务没有 API 密钥，请在设置中填写');
  // Some services repeat the key that they refuse, and this text reaches logs and models.
  const shown = hideSecrets(answer, [apiKey]);
  // The service's words have to stay in the message, since embedFitting looks in them for signs
  // that size or content is the trouble.
  throw refusalOf(response, `Embedding API 请求失败 (${response.status}): ${shown}`);
}

async function cloudEmbedBatch(input: string[], { model, token }: CloudConfig, signal?: AbortSignal) {
  // Checked before each request, because the login can change between two requests of one list.
  if (!isOfCurrentLogin(token)) {
    throw new EmbeddingUnavailableError('UNAUTHORIZED', '需要登录云端账号才能使用云端向量服务');
  }
  if (!model) throw new EmbeddingUnavailableError('NO_CLOUD_MODEL', NO_MODEL_IN_PLAN);
  // The gateway gets the model's name and also its numeric id, such as `bge` and 7.
  const body = { model, input, cloud_model_id: resolveCloudModelId(model, 'embedding').cloudModelId };
  const response = await fetchWithCloudAuth(`${getCloudGatewayUrl()}/embeddings`, post(body, signal), '云端向量 401');
  if (response.ok) return readReply(response, input.length, '云端向量返回格式异常');
  const refusal = CLOUD_REFUSALS[response.status];
  if (!refusal) {
    const shown = hideLogin(await response.text());
    throw refusalOf(response, `云端向量请求失败 (${response.status}): ${shown}`);
  }
  // This body isn't needed, but one that is neither read nor cancelled can hold on to its
  // connection.
  await response.body?.cancel();
  throw new EmbeddingUnavailableError(...refusal);
}

/**
 * The status decides whether embedFitting halves or gives up. It doesn't wait for the pause
 * itself, which only travels with the error.
 */
function refusalOf({ status, headers }: Response, message: string): EmbeddingRefusal {
  return new EmbeddingRefusal(status, message, pauseAskedFor(headers.get('retry-after')));
}

function post(body: object, signal?: AbortSignal, headers: Record<string, string> = {}): RequestOptions {
  return {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', ...headers },
    body: JSON.stringify(body),
    headTimeoutMs: EMBEDDING_TIMEOUT_MS,
    signal,
  };
}

/**
 * Gives exactly `count` vectors in the order of the input, or throws. A plain Error isn't an
 * EmbeddingRefusal, so a malformed reply ends the call without halving.
 */
async function readReply(response: Response, count: number, complaint: string): Promise<Embedding[]> {
  const reply = await response.json();
  if (!isRecord(reply) || !Array.isArray(reply.data)) throw new Error(complaint);
  // Without an `index` the difference is NaN, which sorting treats as equal, so the order of the
  // reply stays.
  const items = reply.data.filter(isRecord).sort((a, b) => Number(a.index) - Number(b.index));
  // With too few items it would be unclear which text lacks its vector. Surplus ones are dropped
  // below.
  if (items.length < count) throw new Error(`${complaint}：${count} 段文本只得到 ${items.length} 个向量`);
  // A missing or unreadable count becomes 0.
  const promptTokens = (isRecord(reply.usage) && Number(reply.usage.prompt_tokens)) || 0;
  return items.slice(0, count).map(({ embedding }) => {
    // Refuses empty vectors, null and numbers written as strings, since Float32Array would convert
    // such values without complaint.
    const isVector = Array.isArray(embedding) && embedding.length && embedding.every(Number.isFinite);
    if (!isVector) throw new Error(complaint);
    return { embedding: new Float32Array(embedding), tokenCount: Math.ceil(promptTokens / count) };
  });
}
