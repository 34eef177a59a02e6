/** The kinds that the pages use; the store accepts any text. */
export type PromptPresetType = 'image_gen' | 'chat' | 'persona';

export interface PromptCategory {
  id: string;
  type: string;
  name: string;
  sort_order: number;
  created_at: string;
}

export interface PromptPreset {
  id: string;
  category_id: string;
  type: string;
  label: string;
  content: string;
  /** 1 for a preset that came with the application: it can be edited and hidden, but not deleted. */
  is_builtin: number;
  /** 1 keeps the preset out of the pickers. */
  hidden: number;
  sort_order: number;
  created_at: string;
}

export type PromptCategoryInput = Pick<PromptCategory, 'type' | 'name'>;
export type PromptCategoryUpdate = Partial<Pick<PromptCategory, 'name' | 'sort_order'>>;
export type PromptPresetInput = Pick<PromptPreset, 'category_id' | 'type' | 'label' | 'content'>;
export type PromptPresetUpdate = Partial<
  Pick<PromptPreset, 'label' | 'content' | 'category_id' | 'hidden' | 'sort_order'>
>;
