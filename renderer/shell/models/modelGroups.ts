import { useModelStore } from '../stores/models';
import { groupAndSort, type ModelCapability } from './modelCapabilities';
import { getHintsSync } from './modelUsageHints';

/** A service's models, split into those that suit a capability (the last used first) and the others. */
export function groupModelsOf(providerId: string, capability: ModelCapability) {
  const store = useModelStore();
  const models = store.providers.find(({ id }) => id === providerId)?.models ?? [];
  return groupAndSort(models, capability, {
    cloudTypeOf: (model) => store.cloudTypeOf(providerId, model),
    usageHints: getHintsSync(capability, providerId),
  });
}
