/**
 * A persona as the preset lists hold it, without a category.
 */
export interface Preset {
  name: string;
  prompt: string;
}
