// The form in which a project is made, and later set up.
import { CLOUD_PROVIDER_ID } from '#common/cloud/modelKey';
import { clamp } from '#common/numbers';
import type { CanvasModels, CanvasProject } from '#common/records/canvas';
import { useModelStore } from '#shell/stores/models';

export const TITLE_MAX_LENGTH = 30;
export const MAX_CONCURRENCY = 20;

export interface ProjectForm extends CanvasModels {
  title: string;
  /** An emptied field holds a text. */
  concurrency: number | string;
}

export function formOf(project: Partial<CanvasProject> = {}): ProjectForm {
  const modelOf = (kind: 'text' | 'image' | 'vision') => {
    const model = project[`${kind}_model_id`] ?? '';
    // A cloud model that is known by its id alone would match no entry of the list.
    return project[`${kind}_provider_id`] === CLOUD_PROVIDER_ID ? useModelStore().upgradeToCompositeKey(model) : model;
  };
  return {
    title: project.title ?? '',
    text_provider_id: project.text_provider_id ?? '',
    text_model_id: modelOf('text'),
    image_provider_id: project.image_provider_id ?? '',
    image_model_id: modelOf('image'),
    vision_provider_id: project.vision_provider_id ?? '',
    vision_model_id: modelOf('vision'),
    concurrency: project.concurrency || 1,
  };
}

export function fieldsOf(form: ProjectForm) {
  const concurrency = clamp(Math.round(Number(form.concurrency)) || 1, 1, MAX_CONCURRENCY);
  return { ...form, title: form.title.trim(), concurrency };
}
