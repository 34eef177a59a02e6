import { ref } from 'vue';

/** The model that draws and the one that rewrites prompts, as both forms hold them */
export interface ModelChoices {
  selectedProviderId: string;
  selectedModelId: string;
  optimizeProviderId: string;
  optimizeModelId: string;
}

export const newModelChoices = () => ({
  selectedProviderId: ref(''),
  selectedModelId: ref(''),
  optimizeProviderId: ref(''),
  optimizeModelId: ref(''),
});
