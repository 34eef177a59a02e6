/*
 * Holds what the user has entered for a picture generation and turns it into the options of a job.
 * The fields live in one Pinia store beside the refs from `newModelChoices`; `fill` writes some of
 * them from outside and `toJob` reads them at the moment of the call. `toJob` checks nothing
 * itself, so `canGenerate` has to be asked first.
 */
import { defineStore } from 'pinia';
import { computed, ref, shallowRef } from 'vue';
import { IMAGE_PROMPT_MAX_LENGTH } from '#common/pictures/imagePrompt';
import { DEFAULT_QUALITY_ID, DEFAULT_TIER_ID } from '#common/pictures/imageSize';
import type { GenerateImagesOptions } from '#common/records/imageGeneration';
import { newModelChoices } from './modelChoices';

export const MAX_REFERENCES = 10;

/** The form of "AI 生图", which the user finds as it was left. */
export const useImageGenFormStore = defineStore('imageGenForm', () => {
  const models = newModelChoices();
  const prompt = ref('');
  const refImages = shallowRef<string[]>([]);
  const selectedSize = ref('1:1');
  const selectedTier = ref(DEFAULT_TIER_ID);
  const selectedQuality = ref(DEFAULT_QUALITY_ID);
  const batchCount = ref(1);
  const viewMode = ref<'grid' | 'list'>('grid');

  // Spaces alone count as no prompt, yet the length is measured untrimmed, as `toJob` sends it
  // that way.
  const canGenerate = computed(
    () =>
      Boolean(prompt.value.trim() && models.selectedProviderId.value && models.selectedModelId.value) &&
      prompt.value.length <= IMAGE_PROMPT_MAX_LENGTH,
  );

  function toJob(): GenerateImagesOptions {
    // With reference pictures the job carries the default quality, while `selectedQuality` keeps
    // the user's choice.
    const hasRefImages = refImages.value.length > 0;
    return {
      prompt: prompt.value,
      ...(hasRefImages && { refImages: refImages.value }),
      modelProviderId: models.selectedProviderId.value,
      modelId: models.selectedModelId.value,
      size: selectedSize.value,
      tierId: selectedTier.value,
      quality: hasRefImages ? DEFAULT_QUALITY_ID : selectedQuality.value,
      batchCount: batchCount.value,
    };
  }

  /** Takes what a record or another page brings; what is left out stays as it is. */
  function fill(given: { prompt?: string; size?: string; refImages?: string[] }) {
    if (given.prompt) prompt.value = given.prompt;
    if (given.size) selectedSize.value = given.size;
    // An empty array is truthy and so clears the references, whereas an empty prompt or size
    // changes nothing.
    if (given.refImages) refImages.value = given.refImages.slice(0, MAX_REFERENCES);
  }

  return {
    ...models,
    prompt,
    refImages,
    selectedSize,
    selectedTier,
    selectedQuality,
    batchCount,
    viewMode,
    canGenerate,
    toJob,
    fill,
  };
});
