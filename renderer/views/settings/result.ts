// The line beside a button that tells how its action went, and goes by itself.

import { onScopeDispose, shallowRef } from 'vue';
import { messageOf } from '#common/errors';
import type { SettingKey, Settings } from '#common/records/settings';

export interface Result {
  kind: 'success' | 'error' | 'neutral';
  text: string;
}

const SAVED_MARK_MS = 2000;

export function useResult() {
  const result = shallowRef<Result>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  function clear() {
    clearTimeout(timer);
    result.value = undefined;
  }

  /** Without a time it stays until the next one. */
  function show(kind: Result['kind'], text: string, forMs?: number) {
    clear();
    result.value = { kind, text };
    if (forMs) timer = setTimeout(clear, forMs);
  }

  onScopeDispose(clear);
  return { result, show, clear };
}

/** Writes settings in their order, and marks them as saved when all are. */
export function useSettingsSaving() {
  const { result: savedMark, show } = useResult();

  async function save(values: Settings) {
    try {
      for (const [key, value] of Object.entries(values)) await api.settings.invoke('set', key as SettingKey, value);
      show('success', '已保存', SAVED_MARK_MS);
    } catch (error) {
      show('error', `保存设置失败: ${messageOf(error)}`);
    }
  }

  return { savedMark, save };
}
