// Creative templates and inspirations as the cloud publishes them.

export interface CloudTemplateCategory {
  id: number;
  name: string;
  description: string;
  sort_order: number;
}

export interface CloudTemplateVariable {
  key: string;
  label: string;
  type: 'text' | 'textarea' | 'select' | 'multi_select';
  required: boolean;
  placeholder: string;
  default: string | string[];
  options: string[];
}

export interface PublishedTemplate {
  id: number;
  category_id: number;
  category_name: string;
  title: string;
  description: string;
  cover_image: string;
  example_ref_images: string[];
  requires_ref_image: boolean;
  /** A ratio such as `3:4`. */
  default_size: string;
  /** Holds `{{key}}` for each variable. */
  prompt_template: string;
  variables: CloudTemplateVariable[];
  sort_order: number;
  updated_at: string;
}

export type SubmissionStatus = 'pending' | 'approved' | 'rejected' | 'withdrawn';

export interface CloudSubmissionStatusItem {
  local_template_id: string;
  cloud_template_id: number;
  submission_status: SubmissionStatus;
  reject_reason: string;
  reviewed_at?: string;
  published_at?: string;
}

export interface InspirationCategory {
  id: number;
  name: string;
  sort_order: number;
}

export const MAX_INSPIRATION_REFERENCES = 8;

export interface InspirationUploadRequest {
  /** The creation's file, as its record names it */
  resultPath: string;
  title: string;
  categoryId: number;
  /** Which of the inspiration's two prompts is filled */
  promptLang: 'cn' | 'en';
  promptText: string;
  refImages?: string[];
  generationSize?: string;
}

export interface PublishedInspiration {
  id: number;
  title: string;
  prompt_cn: string;
  prompt_en: string;
  category: { id: number; name: string };
  ref_images: string[];
  cover_image: string;
  /** Pixels (`1024x1536`) or a ratio (`3:4`). */
  generation_size: string;
  uploader_nickname: string;
}

/** How something ended that the back end did in the cloud for the user. `error` is ready to show. */
export interface CloudActionResult {
  ok: boolean;
  error?: string;
  /** The cloud's answer */
  data?: unknown;
  /** The states of submissions, where they were asked for */
  items?: unknown[];
  /** A picture had to be compressed in order to be sent. */
  compressed?: boolean;
}
