import type { Editor } from '../editor/editor';
import { type FilterKey, type FilterPreset, NO_FILTERS } from '../editor/filters';

export function useFilter({ filters, saveHistory, saveHistoryDebounced }: Editor) {
  function setFilter(key: FilterKey, value: number) {
    filters.value = { ...filters.value, [key]: value };
    saveHistoryDebounced();
  }

  function applyPresetFilter(preset: FilterPreset) {
    filters.value = { ...filters.value, presets: [...filters.value.presets, preset] };
    saveHistory();
  }

  function resetFilters() {
    filters.value = NO_FILTERS;
    saveHistory();
  }

  return { filters, setFilter, applyPresetFilter, resetFilters };
}
