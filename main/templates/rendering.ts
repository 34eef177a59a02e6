import { findMissingRequired, renderTemplatePrompt, type TemplateValues } from '#common/templateText';
import { getTemplate } from './templates';

/** The prompt that the values make of a stored template, with what a caller needs to generate from it. */
export function renderTemplateById(id: string, values?: TemplateValues | null) {
  const template = getTemplate(id);
  if (!template) return { ok: false, error: 'not_found' } as const;
  const { default_size, example_ref_images, requires_ref_image } = template;
  const prompt = renderTemplatePrompt(template, values ?? {});
  const missing = findMissingRequired(template, values ?? {});
  return { ok: true, prompt, missing, default_size, example_ref_images, requires_ref_image } as const;
}
