import { computed, ref } from 'vue';
import { promptTemplates } from './prompts';

export type InpaintForm = ReturnType<typeof useInpaintForm>;

/** What the user asks of a run, and of applying its result */
export function useInpaintForm() {
  const usePromptTemplate = ref(true);
  const activeTemplate = ref(promptTemplates[0].id);
  return {
    inpaintPrompt: ref(''),
    usePromptTemplate,
    activeTemplate,
    /** None while templates are off */
    template: computed(() =>
      usePromptTemplate.value ? promptTemplates.find(({ id }) => id === activeTemplate.value) : undefined,
    ),
    batchCount: ref(1),
    compositeBlend: ref(true),
    keepEditLayers: ref(false),
  };
}
