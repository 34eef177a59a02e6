import { defineStore } from 'pinia';
import { computed } from 'vue';
import type { CloudModel } from '#common/cloud/account';
import { CLOUD_PROVIDER_ID, splitCloudModelKey, stripModelId, toCloudModelKey } from '#common/cloud/modelKey';
import type { ModelProvider, ModelProviderInput } from '#common/modelProvider';
import { useCloudAuthStore } from './cloudAuth';
import { useRecordList } from './recordList';

/** The account's cloud models, as one service among the user's own; `models` holds their keys. */
interface CloudModelsProvider extends Omit<ModelProvider, 'type'> {
  type: 'cloud';
  isCloud: true;
}

export type PickableProvider = (ModelProvider & { isCloud?: undefined }) | CloudModelsProvider;

const collator = new Intl.Collator();

function labelOf(name: string, providerName: string): string {
  return providerName ? `${name} · ${providerName}` : name;
}

/** The models that the user can pick: those of the cloud account and those of the user's own services. */
export const useModelStore = defineStore('models', () => {
  const account = useCloudAuthStore();
  const own = useRecordList({
    list: () => api.model.invoke('list'),
    create: (data: ModelProviderInput) => api.model.invoke('create', data),
    update: (id, data: Partial<ModelProviderInput>) => api.model.invoke('update', id, data),
    delete: (id) => api.model.invoke('delete', id),
  });

  const catalogue = computed(() => {
    const byKey = new Map<string, CloudModel>();
    const byId = new Map<string, CloudModel[]>();
    for (const model of account.models) {
      if (!model.model_id) continue;
      const key = toCloudModelKey(model.model_id, model.provider_name);
      if (!byKey.has(key)) byKey.set(key, model);
      const sameId = byId.get(model.model_id);
      if (sameId) sameId.push(model);
      else byId.set(model.model_id, [model]);
    }
    return { byKey, byId };
  });

  const cloudProvider = computed<CloudModelsProvider>(() => ({
    id: CLOUD_PROVIDER_ID,
    name: 'Cloud Models',
    type: 'cloud',
    api_base: '',
    api_key: '',
    models: [...catalogue.value.byKey.keys()],
    custom_params: [],
    request_override_patch: {},
    created_at: '',
    updated_at: '',
    isCloud: true,
  }));

  const providers = computed<PickableProvider[]>(() => {
    if (!account.isLoggedIn) return [];
    const usable = account.permissions.allow_custom_provider ? own.records.value : [];
    return account.models.length ? [cloudProvider.value, ...usable] : usable;
  });

  /** What the catalogue calls a model; none for the user's own services and for models it does not list. */
  function cloudTypeOf(providerId: string, model: string): string | undefined {
    if (providerId !== CLOUD_PROVIDER_ID) return undefined;
    return catalogue.value.byId.get(stripModelId(model))?.at(-1)?.type;
  }

  /** The key of a model that is known by its id alone, such as the site's default chat model. */
  function upgradeToCompositeKey(model: string): string {
    const { modelId, providerName } = splitCloudModelKey(model);
    if (!modelId || providerName) return modelId && model;
    return toCloudModelKey(modelId, catalogue.value.byId.get(modelId)?.[0]?.provider_name);
  }

  function cloudLabel(key: string): string {
    const { modelId, providerName } = splitCloudModelKey(key);
    if (providerName) return labelOf(catalogue.value.byKey.get(key)?.name || modelId, providerName);
    const offered = catalogue.value.byId.get(modelId) ?? [];
    const labels = new Set(offered.map(({ name, provider_name }) => labelOf(name || modelId, provider_name)));
    return [...labels].sort(collator.compare).join(', ') || key;
  }

  /** What a picker shows for one of its models. */
  function optionLabel(providerId: string, model: string): string {
    return providerId === CLOUD_PROVIDER_ID ? cloudLabel(model) : model;
  }

  /** What stands for a chosen model where its service is not in view. */
  function formatModelLabel(providerId: string, model: string): string {
    if (!model || providerId === CLOUD_PROVIDER_ID) return optionLabel(providerId, model);
    const provider = providers.value.find(({ id }) => id === providerId);
    return provider ? `${provider.name} / ${model}` : model;
  }

  return {
    localProviders: own.records,
    providers,
    fetchProviders: own.load,
    createProvider: own.create,
    updateProvider: own.update,
    deleteProvider: own.remove,
    cloudTypeOf,
    upgradeToCompositeKey,
    optionLabel,
    formatModelLabel,
  };
});
