export const FIELD_TYPES = ['text', 'textarea', 'select', 'multi_select'] as const;
export type FieldType = (typeof FIELD_TYPES)[number];

/** How many there may be, and how long texts are in UTF-16 code units */
export const TEMPLATE_LIMITS = {
  variables: 10,
  options: 20,
  pictures: 8,
  label: 30,
  placeholder: 120,
  default: 500,
  title: 100,
  description: 500,
  size: 50,
  inspirationId: 100,
  categoryName: 50,
} as const;

export interface TemplateVariable {
  /** Stands in the prompt as `{{key}}`. */
  key: string;
  label: string;
  type: FieldType;
  required: boolean;
  placeholder: string;
  default: string;
  options: string[];
}

export interface CreativeTemplateCategory {
  id: string;
  name: string;
  description: string;
  sort_order: number;
  is_visible: number;
  created_at: string;
  updated_at: string;
}

/** Pictures are absolute paths or web addresses; the empty text is none. */
export interface CreativeTemplate {
  id: string;
  category_id: string;
  title: string;
  description: string;
  cover_image: string;
  example_ref_images: string[];
  /** 1 when the user has to bring a picture of their own */
  requires_ref_image: number;
  default_size: string;
  prompt_template: string;
  variables: TemplateVariable[];
  /** `manual`, `image` or `inspiration` */
  source_type: string;
  source_image: string;
  source_inspiration_id: string;
  cloud_template_id: number;
  /** What the cloud last reported; empty before a submission and after every change of the content */
  submission_status: string;
  submission_reject_reason: string;
  submission_reviewed_at: string;
  submission_published_at: string;
  submission_synced_at: string;
  sort_order: number;
  is_visible: number;
  created_at: string;
  updated_at: string;
}

type Flag = boolean | number;

export interface TemplateCategoryInput {
  name?: string;
  description?: string;
  sort_order?: number;
  is_visible?: Flag;
}

/** What a template is apart from where it stands. Pictures may be data URLs, which become files. */
export interface TemplateImportSource {
  title?: string;
  description?: string;
  cover_image?: string;
  example_ref_images?: string[];
  requires_ref_image?: Flag;
  default_size?: string;
  prompt_template?: string;
  variables?: unknown[];
}

export interface TemplateInput extends TemplateImportSource {
  category_id: string;
  source_type?: string;
  source_image?: string;
  source_inspiration_id?: string;
  sort_order?: number;
  is_visible?: Flag;
}

export interface TemplateListOptions {
  categoryId?: string;
  visibleOnly?: boolean;
  search?: string;
}

/** Pictures are web addresses or data URLs, never paths. */
export interface CloudCreativeTemplate extends Required<TemplateImportSource> {
  id: number;
  category_id: number;
  category_name: string;
  requires_ref_image: number;
  /** As the cloud sent them: they are normalised only when the template is imported. */
  variables: unknown[];
  sort_order: number;
  updated_at?: string;
}

export interface CloudTemplateQuery {
  page?: number;
  pageSize?: number;
  categoryId?: number;
  search?: string;
}

export interface CloudTemplatePage {
  items: CloudCreativeTemplate[];
  total: number;
  page: number;
  pageSize: number;
}

export interface TemplateSubmitRequest {
  templateId: string;
  cloudCategoryId: number;
}
