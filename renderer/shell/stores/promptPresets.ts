/*
 * Keeps the categories and presets of the loaded types in two flat lists and derives a grouped
 * view for pickers. Loading replaces the records of one type or of all, while creating, updating
 * and deleting go through recordChanges, which waits for the back end before it touches a list.
 * The lists are shallow refs, so a change has to assign a new array to be noticed.
 */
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
import { recordChanges } from './recordList';

/** The prompt presets of every type that a page has loaded. */
export const usePromptPresetStore = defineStore('prompt-presets', () => {
  const categories = shallowRef<PromptCategory[]>([]);
  const presets = shallowRef<PromptPreset[]>([]);

  /** Loads one type and leaves the others, or loads everything. */
  async function fetchAll(type?: PromptPresetType) {
    // Both answers are awaited before either list is replaced, so one failed request leaves the
    // two as they were.
    const [freshCategories, freshPresets] = await Promise.all([
      api.promptPreset.invoke('listCategories', type),
      api.promptPreset.invoke('listPresets', type),
    ]);
    // With a type given, records of other types stay in front of the fresh ones; without one
    // nothing is kept and the answer becomes the whole list.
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

  const categoryChanges = recordChanges(
    categories,
    {
      create: (data: PromptCategoryInput) => api.promptPreset.invoke('createCategory', data),
      update: (id, data: PromptCategoryUpdate) => api.promptPreset.invoke('updateCategory', id, data),
      delete: (id) => api.promptPreset.invoke('deleteCategory', id),
    },
    { atEnd: true },
  );
  const presetChanges = recordChanges(
    presets,
    {
      create: (data: PromptPresetInput) => api.promptPreset.invoke('createPreset', data),
      update: (id, data: PromptPresetUpdate) => api.promptPreset.invoke('updatePreset', id, data),
      delete: (id) => api.promptPreset.invoke('deletePreset', id),
    },
    { atEnd: true },
  );

  async function deleteCategory(id: string) {
    // If the back end refuses, this throws and the presets stay. Afterwards the category's presets
    // leave the local list without calls of their own.
    await categoryChanges.remove(id);
    presets.value = presets.value.filter((preset) => preset.category_id !== id);
  }

  return {
    categories,
    presets,
    fetchAll,
    visibleGrouped,
    createCategory: categoryChanges.create,
    updateCategory: categoryChanges.update,
    deleteCategory,
    createPreset: presetChanges.create,
    updatePreset: presetChanges.update,
    deletePreset: presetChanges.remove,
  };
});
