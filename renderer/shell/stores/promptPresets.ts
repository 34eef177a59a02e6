import { defineStore } from 'pinia';
import { shallowRef } from 'vue';
import type {
  PromptCategory,
  PromptCategoryInput,
  PromptCategoryUpdate,
  PromptPreset,
  PromptPresetInput,
  PromptPresetType,
  PromptPresetUpdate,
} from '#common/records/promptPreset';
import { withUpdated } from './recordList';

/** The prompt presets of every type that a page has loaded. */
export const usePromptPresetStore = defineStore('prompt-presets', () => {
  const categories = shallowRef<PromptCategory[]>([]);
  const presets = shallowRef<PromptPreset[]>([]);

  /** Loads one type and leaves the others, or loads everything. */
  async function fetchAll(type?: PromptPresetType) {
    const [freshCategories, freshPresets] = await Promise.all([
      api.promptPreset.invoke('listCategories', type),
      api.promptPreset.invoke('listPresets', type),
    ]);
    const isKept = (record: { type: string }) => type !== undefined && record.type !== type;
    categories.value = [...categories.value.filter(isKept), ...freshCategories];
    presets.value = [...presets.value.filter(isKept), ...freshPresets];
  }

  /** What a picker shows: no hidden presets, and no category without a preset. */
  function visibleGrouped(type: PromptPresetType | 'text') {
    const visible = presets.value.filter(({ hidden }) => !hidden);
    return categories.value
      .filter((category) => category.type === type)
      .map((category) => ({ ...category, items: visible.filter((preset) => preset.category_id === category.id) }))
      .filter(({ items }) => items.length > 0);
  }

  async function createCategory(data: PromptCategoryInput) {
    const category = await api.promptPreset.invoke('createCategory', data);
    categories.value = [...categories.value, category];
    return category;
  }

  async function updateCategory(id: string, data: PromptCategoryUpdate) {
    const category = await api.promptPreset.invoke('updateCategory', id, data);
    categories.value = withUpdated(categories.value, id, category);
    return category;
  }

  async function deleteCategory(id: string) {
    await api.promptPreset.invoke('deleteCategory', id);
    categories.value = categories.value.filter((category) => category.id !== id);
    presets.value = presets.value.filter((preset) => preset.category_id !== id);
  }

  async function createPreset(data: PromptPresetInput) {
    const preset = await api.promptPreset.invoke('createPreset', data);
    presets.value = [...presets.value, preset];
    return preset;
  }

  async function updatePreset(id: string, data: PromptPresetUpdate) {
    const preset = await api.promptPreset.invoke('updatePreset', id, data);
    presets.value = withUpdated(presets.value, id, preset);
    return preset;
  }

  async function deletePreset(id: string) {
    await api.promptPreset.invoke('deletePreset', id);
    presets.value = presets.value.filter((preset) => preset.id !== id);
  }

  return {
    categories,
    presets,
    fetchAll,
    visibleGrouped,
    createCategory,
    updateCategory,
    deleteCategory,
    createPreset,
    updatePreset,
    deletePreset,
  };
});
