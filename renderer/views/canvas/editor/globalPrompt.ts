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
  let lastSave = Promise.resolve();

  async function save(): Promise<void> {
    const system_prompt = text.value.trim();
    if (text.value.length > IMAGE_PROMPT_MAX_LENGTH || system_prompt === open.project.system_prompt.trim()) return;
    await store.updateProject(open.project.id, { system_prompt });
  }

  /** Stores the text now, behind any save that is on its way. */
  function flush(): Promise<void> {
    timer.stop();
    lastSave = lastSave.catch(() => {}).then(save);
    return lastSave;
  }

  const flushAlone = () => void flush().catch(tellFailure('保存全局提示词失败'));
  const timer = useTimeoutFn(flushAlone, SAVE_DELAY_MS, { immediate: false });
  watch(text, () => timer.start());
  open.drafts.add(flush);
  onScopeDispose(() => {
    open.drafts.delete(flush);
    flushAlone();
  });

  return text;
}
