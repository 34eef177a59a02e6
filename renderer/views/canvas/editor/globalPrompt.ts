import { useTimeoutFn } from '@vueuse/core';
import { onScopeDispose, ref, watch } from 'vue';
import { IMAGE_PROMPT_MAX_LENGTH } from '#common/pictures/imagePrompt';
import { tellFailure } from '#shell/tellFailure';
import { useCanvasStore } from '../project/canvasStore';
import type { OpenProject } from '../project/openProject';

const SAVE_DELAY_MS = 300;

/** The project's global prompt as it is typed. It is stored a moment later, unless it is too long. */
export function useGlobalPrompt(open: OpenProject) {
  const store = useCanvasStore();
  const text = ref(open.project.system_prompt);
  let lastSave = Promise.resolve(true);

  async function save(): Promise<boolean> {
    const system_prompt = text.value.trim();
    if (text.value.length > IMAGE_PROMPT_MAX_LENGTH || system_prompt === open.project.system_prompt.trim()) return true;
    try {
      await store.updateProject(open.project.id, { system_prompt });
      return true;
    } catch (error) {
      tellFailure('保存全局提示词失败')(error);
      return false;
    }
  }

  /** Stores the text now, behind any save that is on its way. Answers false when that failed. */
  function flush(): Promise<boolean> {
    timer.stop();
    lastSave = lastSave.then(save);
    return lastSave;
  }

  const timer = useTimeoutFn(flush, SAVE_DELAY_MS, { immediate: false });
  watch(text, () => timer.start());
  onScopeDispose(flush);

  return { text, flush };
}
