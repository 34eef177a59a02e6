import { CLOUD_PROVIDER_ID } from '#common/cloud/modelKey';
import type { ModelChoice } from '#common/records/conversation';
import { hasCap } from '#shell/models/modelCapabilities';
import { useModelStore } from '#shell/stores/models';
import { useSiteConfigStore } from '#shell/stores/siteConfig';

/** The first model of the catalogue that can do it; an empty choice while there is none. */
function firstModelFor(capability: 'chat' | 'image'): ModelChoice {
  const catalogue = useModelStore();
  for (const { id, models } of catalogue.providers) {
    const model = models.find((key) => hasCap(key, capability, catalogue.cloudTypeOf(id, key)));
    if (model) return { provider_id: id, model_id: model };
  }
  return {};
}

/** The site's choice for new conversations goes before the catalogue's first model. */
export function resolveDefaultModel(): ModelChoice {
  const { provider_id, model_id } = useSiteConfigStore().chatDefaultModel;
  if (!provider_id || !model_id) return firstModelFor('chat');
  const isCloud = provider_id === CLOUD_PROVIDER_ID;
  return { provider_id, model_id: isCloud ? useModelStore().upgradeToCompositeKey(model_id) : model_id };
}

export const resolveDefaultImageModel = () => firstModelFor('image');
