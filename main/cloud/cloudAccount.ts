// What the pages push about the signed-in account: its rights, its models and its embedding models.
import { type CloudModel, type CloudPermissions, DEFAULT_PERMISSIONS } from '#common/cloud/account';
import { splitCloudModelKey } from '#common/cloud/modelKey';
import { getCloudToken, isOfCurrentLogin } from './cloudLogin';

type CloudEmbeddingModel = Pick<CloudModel, 'id' | 'model_id' | 'name'>;

interface CloudEmbeddingState {
  /** Missing until the cloud has told them */
  models?: CloudEmbeddingModel[];
  preferred: string;
  /** The model that embeddings use; empty when the account has none. */
  active: string;
  allowCustomEmbedding: boolean;
}

let rights = DEFAULT_PERMISSIONS;
/** The login for which they came */
let rightsToken: string | null = null;
let models: CloudModel[] = [];
let embeddingModels: CloudEmbeddingModel[] = [];
let preferredEmbeddingModel = '';

export function setCloudPermissions(given: Partial<CloudPermissions>): void {
  rights = { ...rights, ...given };
  rightsToken = getCloudToken();
}

/** Not while the cloud has yet to answer since the sign-in: what the account may do and use is nobody's guess. */
function isAccountKnown(): boolean {
  return !getCloudToken() || (rightsToken !== null && isOfCurrentLogin(rightsToken));
}

export function requireAccount(): void {
  if (!isAccountKnown()) throw new Error('无法连接云端，账号权限尚未取得，请检查网络后重试');
}

function requireRight(right: boolean, refusal: string): void {
  if (right) return;
  requireAccount();
  throw new Error(refusal);
}

export function requireCustomProvider(): void {
  requireRight(rights.allow_custom_provider, 'Custom provider is disabled by admin');
}

export function requireCustomMattingProvider(): void {
  requireRight(rights.allow_custom_matting_provider, '管理员已禁用自定义服务商');
}

export function getAllowCustomEmbedding(): boolean {
  return Boolean(rights.allow_custom_embedding);
}

export function getAllowCustomMattingProvider(): boolean {
  return Boolean(rights.allow_custom_matting_provider);
}

export function setCloudModels(list: CloudModel[]): void {
  models = Array.isArray(list) ? list : [];
}

export function setCloudEmbeddingModels(list: CloudEmbeddingModel[]): void {
  embeddingModels = Array.isArray(list) ? list : [];
}

export function setPreferredCloudEmbeddingModel(modelId?: string | null): void {
  preferredEmbeddingModel = modelId || '';
}

export function getActiveCloudEmbeddingModelId(): string {
  const isOffered = embeddingModels.some((model) => model.model_id === preferredEmbeddingModel);
  return isOffered ? preferredEmbeddingModel : (embeddingModels[0]?.model_id ?? '');
}

export function getCloudEmbeddingState(): CloudEmbeddingState {
  return {
    models: isAccountKnown() ? embeddingModels : undefined,
    preferred: preferredEmbeddingModel,
    active: getActiveCloudEmbeddingModelId(),
    allowCustomEmbedding: getAllowCustomEmbedding(),
  };
}

interface ResolvedCloudModel {
  pureModelId: string;
  /** The exact cloud record to use and to charge; absent where the key names none, or several. */
  cloudModelId?: number;
}

/** Looks among the models of the first type, and of each further one only when none has matched before. */
export function resolveCloudModelId(key: string, ...types: CloudModel['type'][]): ResolvedCloudModel {
  const { modelId, providerName } = splitCloudModelKey(key);
  const named = models.filter(
    (model) => model.model_id === modelId && (!providerName || model.provider_name === providerName),
  );
  const type = types.find((each) => named.some((model) => model.type === each));
  const matches = named.filter((model) => !types.length || model.type === type);
  return { pureModelId: modelId, cloudModelId: providerName || matches.length === 1 ? matches[0]?.id : undefined };
}
