import { until } from '@vueuse/core';
import { onBeforeUnmount, onMounted, type Ref, ref, watch, watchEffect } from 'vue';
import { isCloudProvider } from '#common/cloud/modelKey';
import type { Settings } from '#common/records/settings';
import { loadModelChoices, storedModel, storeModel } from '#shell/models/chosenModel';
import { storeSetting } from '#shell/storage';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { usePromptPresetStore } from '#shell/stores/promptPresets';
import { useImageGenStore } from '../stores/imageGen';
import type { ModelChoices } from '../stores/modelChoices';

const TIER_SETTING = 'imagegen_tier_id';
const MODEL_SETTINGS = [
  { prefix: 'imagegen', provider: 'selectedProviderId', model: 'selectedModelId' },
  { prefix: 'imagegen_optimize', provider: 'optimizeProviderId', model: 'optimizeModelId' },
] as const;

/** The choices that both forms start with. A service is stored only together with a model of its own. */
function useStoredChoices(form: ModelChoices, tier: Ref<string>) {
  watch(tier, (id) => id && storeSetting(TIER_SETTING, id));
  for (const { prefix, provider, model } of MODEL_SETTINGS) {
    watch(
      () => form[model],
      (modelId) => modelId && storeModel(prefix, { providerId: form[provider], modelId }),
    );
  }

  const opened = { ...form, tier: tier.value };
  // In one step: a tier that came before its model would be corrected by the picker, and the correction stored.
  return (settings: Settings) => {
    if (tier.value === opened.tier) tier.value = settings[TIER_SETTING] || opened.tier;
    for (const { prefix, provider, model } of MODEL_SETTINGS) {
      if (form[provider] !== opened[provider] || form[model] !== opened[model]) continue; // chosen while the page loaded
      const stored = storedModel(settings, prefix, { providerId: form[provider], modelId: form[model] });
      form[provider] = stored.providerId;
      form[model] = stored.modelId;
    }
  };
}

/** An own service that another account chose leaves the form, but stays stored for that account's return. */
function dropForbiddenServices(form: ModelChoices) {
  const account = useCloudAuthStore();
  watchEffect(() => {
    // The rights come with the models; until then they are only the defaults.
    if (!account.models.length || account.permissions.allow_custom_provider) return;
    for (const { provider, model } of MODEL_SETTINGS) {
      if (form[provider] && !isCloudProvider(form[provider])) Object.assign(form, { [provider]: '', [model]: '' });
    }
  });
}

interface FormPage {
  form: ModelChoices;
  tier: Ref<string>;
  /** While it is true, what is under way is ordered by the form, which then takes nothing from elsewhere. */
  isRunning?: Ref<boolean>;
  /** What the page loads for itself, beside models and presets */
  load?: () => Promise<unknown>;
  /** Takes what another page has left. After a failed load that stays there for the next opening. */
  takeOver: () => void;
}

/** How "AI 生图" and "批量生图" open and close. */
export function useFormPage({ form, tier, isRunning = ref(false), load, takeOver }: FormPage) {
  const generations = useImageGenStore();
  const presets = usePromptPresetStore();
  const applyStored = useStoredChoices(form, tier);
  dropForbiddenServices(form);
  let isShown = true;

  async function open() {
    generations.listenProgress();
    await Promise.all([load?.(), loadModelChoices(), presets.fetchAll('image_gen')]);
    const settings = await api.settings.invoke('getAll');
    if (!isShown) return;
    if (isRunning.value) await until(isRunning).toBe(false);
    else applyStored(settings);
    if (isShown) takeOver();
  }

  // Not in setup: that runs before the other form page has ended the subscription which both use.
  onMounted(() => open().catch((error) => console.error('Failed to open the image form:', error)));
  onBeforeUnmount(() => {
    isShown = false;
    generations.stopListenProgress();
  });
}
