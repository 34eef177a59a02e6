import { TEMPLATE_LIMITS } from './creativeTemplate';

/** A finished image prompt with its pictures, from the shipped list or from the cloud's square */
export interface Inspiration {
  id: string;
  title: string;
  prompt_cn: string;
  prompt_en: string;
  category: string;
  tags: string[];
  cover_image?: string;
  /** The first of `ref_images`; the shipped list knows only this one. */
  ref_image?: string;
  ref_images?: string[];
  generation_size?: string;
  uploader_nickname?: string;
}

export interface InspirationQuery {
  page?: number;
  pageSize?: number;
  /** By its name */
  category?: string;
  search?: string;
}

export interface InspirationPage {
  items: Inspiration[];
  total: number;
  categories: string[];
}

export function referencesOf({ ref_images, ref_image = '' }: Inspiration): string[] {
  return (ref_images?.length ? ref_images : [ref_image]).filter(Boolean).slice(0, TEMPLATE_LIMITS.pictures);
}

/** Each name once, in the order of the items. */
export function categoriesOf(items: Inspiration[]): string[] {
  return [...new Set(items.map(({ category }) => category))].filter(Boolean);
}
