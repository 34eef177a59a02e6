import { computed, reactive, ref } from 'vue';

/** Cards that are chosen for one action. The selection may hold cards of other pages than the shown one. */
export function useSelection(shown: () => { id: string }[]) {
  const isOn = ref(false);
  const ids = ref(new Set<string>());
  const hasAllShown = computed(() => shown().length > 0 && shown().every(({ id }) => ids.value.has(id)));

  function toggleMode() {
    isOn.value = !isOn.value;
    ids.value.clear();
  }

  function end() {
    if (isOn.value) toggleMode();
  }

  function toggle(id: string) {
    if (!ids.value.delete(id)) ids.value.add(id);
  }

  function toggleShown() {
    const change = hasAllShown.value ? 'delete' : 'add';
    for (const { id } of shown()) ids.value[change](id);
  }

  /** After a deletion. The mode ends when nothing is left to select. */
  function drop(deleted: string[]) {
    for (const id of deleted) ids.value.delete(id);
    if (shown().length === 0 && ids.value.size === 0) isOn.value = false;
  }

  return reactive({ isOn, ids, hasAllShown, toggleMode, end, toggle, toggleShown, drop });
}

export type Selection = ReturnType<typeof useSelection>;
