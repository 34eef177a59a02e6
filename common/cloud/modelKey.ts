// A cloud model is named by its id and its provider's name, since several providers may offer the same id.

const CLOUD_KEY_SEP = '#@';

export function toCloudModelKey(modelId: string, providerName?: string): string {
  return modelId && providerName ? modelId + CLOUD_KEY_SEP + providerName : modelId;
}

export function splitCloudModelKey(key: string): { modelId: string; providerName: string } {
  const end = key.indexOf(CLOUD_KEY_SEP);
  return end < 0
    ? { modelId: key, providerName: '' }
    : { modelId: key.slice(0, end), providerName: key.slice(end + CLOUD_KEY_SEP.length) };
}

export function stripModelId(key: string): string {
  return splitCloudModelKey(key).modelId;
}

/** The cloud, where it stands among the user's own services */
export const CLOUD_PROVIDER_ID = 'cloud:default';

export const isCloudProvider = (providerId: string) => providerId.startsWith('cloud:');
