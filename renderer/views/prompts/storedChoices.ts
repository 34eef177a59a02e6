// Choices that several pages share through the settings. Every change is stored at once.
import { reactive, ref, watch } from 'vue';
import { warmHintsCache } from '#shell/models/modelUsageHints';
import { isEnOnly, LANG_OPTIONS, STYLE_OPTIONS } from '#shell/pictures/imageToPrompt';
import { useModelStore } from '#shell/stores/models';

type Settings = Record<string, string | undefined>;

export interface ChosenModel {
  provider: string;
  model: string;
}

/** What the choices are made from, and then what was chosen last time. */
export async function loadModelsAndSettings(): Promise<Settings> {
  await Promise.all([useModelStore().fetchProviders(), warmHintsCache()]);
  return api.settings.invoke('getAll').catch(() => ({}));
}

export function storeSetting(key: string, value: string): void {
  api.settings.invoke('set', key, value).catch(() => {}); // the choice holds for now all the same
}

/** Only a whole choice is stored, so the two keys always name a model that can be called. */
export function useStoredModel(keyPrefix: string) {
  const providerKey = `${keyPrefix}_provider_id`;
  const modelKey = `${keyPrefix}_model_id`;
  const chosen = reactive<ChosenModel>({ provider: '', model: '' });

  watch(chosen, ({ provider, model }) => {
    if (!provider || !model) return;
    storeSetting(providerKey, provider);
    storeSetting(modelKey, model);
  });

  function restore(settings: Settings) {
    chosen.provider = settings[providerKey] || chosen.provider;
    chosen.model = settings[modelKey] || chosen.model;
  }

  return { chosen, restore };
}

function useStoredOption(key: string, options: { value: string }[], initial: string) {
  const chosen = ref(initial);
  watch(chosen, (value) => storeSetting(key, value));

  function restore(settings: Settings) {
    chosen.value = options.find(({ value }) => value === settings[key])?.value ?? chosen.value;
  }

  return { chosen, restore };
}

/** How a picture is turned into a prompt: by which model, in which style and language. */
export function useReversalChoices() {
  const vision = useStoredModel('i2p_vision');
  const language = useStoredOption('i2p_output_lang', LANG_OPTIONS, 'cn');
  const style = useStoredOption('i2p_style_preset', STYLE_OPTIONS, 'general');

  function keepEnglishOnly() {
    if (isEnOnly(style.chosen.value)) language.chosen.value = 'en';
  }
  watch(style.chosen, keepEnglishOnly, { flush: 'sync' });

  function restore(settings: Settings) {
    for (const choice of [vision, language, style]) choice.restore(settings);
    keepEnglishOnly();
  }

  return { vision: vision.chosen, outputLang: language.chosen, stylePreset: style.chosen, restore };
}
