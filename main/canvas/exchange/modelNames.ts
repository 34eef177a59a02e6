// From the ids of a service and its model to their names, and back.
import type { ModelProvider } from '#common/modelProvider';
import { listModelProviders } from '#main/models/modelProviders';

/** Older stores list records where newer ones list ids. */
function modelsOf(provider: ModelProvider) {
  const entries: (string | { id?: string; name?: string } | null)[] = provider.models;
  return entries.map((entry) =>
    typeof entry === 'string' ? { id: entry, name: entry } : { id: entry?.id ?? '', name: entry?.name || entry?.id },
  );
}

/** The cloud is no stored service, so its models have no names here. */
export function resolveProviderModelNames(providerId: string, modelId: string) {
  const provider = listModelProviders().find(({ id }) => id === providerId);
  if (!provider) return { providerName: '', modelName: '' };
  const model = modelsOf(provider).find(({ id }) => id === modelId);
  return { providerName: provider.name, modelName: model?.name || modelId };
}

export function resolveProviderModelIds(providerName: string, modelName: string) {
  const provider = providerName && listModelProviders().findLast(({ name }) => name === providerName); // the oldest
  if (!provider) return { providerId: '', modelId: '' };
  const model = modelsOf(provider).find(({ id, name }) => modelName && (name === modelName || id === modelName));
  return { providerId: provider.id, modelId: model?.id ?? '' };
}
