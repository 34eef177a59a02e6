// Choices that several pages share through the settings. Every change is stored at once.
import { reactive, ref, watch } from 'vue';
import type { RememberedModel, SettingKey, Settings } from '#common/records/settings';
import { type ChosenModel, loadModelChoices, storedModel, storeModel } from '#shell/models/chosenModel';
import { isEnOnly, LANG_OPTIONS, STYLE_OPTIONS } from '#shell/pictures/imageToPrompt';
import { storeSetting } from '#shell/storage';

/** What the choices are made from, and then what was chosen last time. */
export async function loadModelsAndSettings(): Promise<Settings> {
  await loadModelChoices();
  return api.settings.invoke('getAll').catch(() => ({}));
}

/** Only a whole choice is stored, so the two keys always name a model that can be called. */
export function useStoredModel(purpose: RememberedModel) {
  const chosen = reactive<ChosenModel>({ providerId: '', modelId: '' });
  watch(chosen, () => chosen.providerId && chosen.modelId && storeModel(purpose, chosen));

  function restore(settings: Settings) {
    Object.assign(chosen, storedModel(settings, purpose, chosen));
  }

  return { chosen, restore };
}

function useStoredOption(key: SettingKey, options: { value: string }[], initial: string) {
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
