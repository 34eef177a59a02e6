import type { PromptPreset } from '#common/records/promptPreset';

interface PromptGroup {
  id: string;
  name: string;
  items: PromptPreset[];
}

/** The prompts of one category, or of all, that hold the searched text; each names its category. */
export function findQuickPrompts(groups: PromptGroup[], categoryId: string, search: string) {
  const text = search.toLowerCase();
  return groups
    .filter(({ id }) => !categoryId || id === categoryId)
    .flatMap(({ name, items }) => items.map((prompt) => ({ ...prompt, category: name })))
    .filter(({ label, content }) => `${label}\n${content}`.toLowerCase().includes(text));
}
