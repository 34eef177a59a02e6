/*
 * Changes the editor's filters by replacing the whole value and then recording a history step.
 */
import type { Editor } from '../editor/editor';
import { type FilterKey, type FilterPreset, type Filters, NO_FILTERS } from '../editor/filters';

export function useFilter({ filters, endTyping, saveHistory, saveHistoryDebounced }: Editor) {
  function change(next: Filters, record = saveHistory) {
    endTyping();
    filters.value = next;
    record();
  }

  return {
    filters,
    // One setting may change many times in a row, so its recording is debounced. Presets and
    // resets are recorded at once.
    setFilter: (key: FilterKey, value: number) => change({ ...filters.value, [key]: value }, saveHistoryDebounced),
    // Presets add up: applying the same one twice lists it twice.
    applyPresetFilter: (preset: FilterPreset) =>
      change({ ...filters.value, presets: [...filters.value.presets, preset] }),
    resetFilters: () => change(NO_FILTERS),
  };
}
