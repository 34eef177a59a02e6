import { shallowRef, watch } from 'vue';
import type { EmbeddingMismatchReport } from '#common/records/knowledge';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useNewest } from '#shell/stores/newest';
import { type ConfigError, findConfigError } from './advice';

const orNothing = <T>(answer: Promise<T>) => answer.catch(() => undefined);

/** Whether embeddings can be made, and whether the stored ones still fit. Follows the login and the account's rights. */
export function useConfigurationCheck() {
  const auth = useCloudAuthStore();
  const mismatchInfo = shallowRef<EmbeddingMismatchReport>();
  const configError = shallowRef<ConfigError>();
  const { run } = useNewest();

  /** The old verdict stands until the new one is whole: the rights are replaced every minute, and nothing may flicker. */
  async function refreshState() {
    const asked = Promise.all([
      orNothing(api.vectorize.checkModelMismatch()),
      orNothing(api.cloud.getEmbeddingState()),
      orNothing(api.settings.invoke('getAll')),
    ]);
    await run(asked, ([report, cloud, settings]) => {
      const mustUseCloud = auth.isLoggedIn && !auth.permissions.allow_custom_embedding;
      mismatchInfo.value = report;
      configError.value = findConfigError({ settings, cloudModels: cloud?.models, mustUseCloud });
    });
  }

  watch([() => auth.isLoggedIn, () => auth.permissions], refreshState);

  return { mismatchInfo, configError, refreshState };
}
