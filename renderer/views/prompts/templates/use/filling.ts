// A template as a form: its fields, and what stands between the values and a picture.

import { isRecord, listOf, textOf } from '#common/loose';
import { IMAGE_PROMPT_MAX_LENGTH } from '#common/pictures/imagePrompt';
import type { TemplateVariable } from '#common/records/creativeTemplate';
import {
  findMissingRequired,
  findPlaceholders,
  renderTemplatePrompt,
  type TemplateContent,
  type TemplateValues,
  toFieldType,
} from '#common/templateText';

/** The variables of a cloud template come as they were sent. Their keys stay, since its prompt is used as it stands. */
export function fieldsOf(variables: unknown[]): TemplateVariable[] {
  // Entries that are no records are dropped, the others keep their order.
  return variables.filter(isRecord).map((variable) => {
    const { options } = variable;
    // The options may come as one text or as a list. '水彩/ 油画，水彩\n' gives four pieces; they are
    // trimmed before the Set, so that spaces hide no repeat, and 水彩 and 油画 remain.
    const pieces = typeof options === 'string' ? options.split(/[/,，\n]/) : listOf(options);
    return {
      key: textOf(variable.key),
      label: textOf(variable.label || variable.key),
      type: toFieldType(variable.type),
      required: Boolean(variable.required),
      placeholder: textOf(variable.placeholder),
      default: textOf(variable.default),
      options: [...new Set(pieces.map((piece) => textOf(piece).trim()))].filter(Boolean),
    };
  });
}

/**
 * A multi_select starts with nothing chosen, whatever its default says. If two fields share a key,
 * the later one sets the value.
 */
export function startValues(fields: TemplateVariable[]): TemplateValues {
  return Object.fromEntries(fields.map((field) => [field.key, field.type === 'multi_select' ? [] : field.default]));
}

/**
 * The prompt is returned even when something is wrong with it, so callers have to look at problems
 * first; an empty list means that nothing stands in the way.
 */
export function fillIn(content: TemplateContent, values: TemplateValues): { prompt: string; problems: string[] } {
  const prompt = renderTemplatePrompt(content, values);
  const missingKeys = findMissingRequired(content, values);
  const missing = content.variables.filter(({ key }) => missingKeys.includes(key)).map(({ label }) => label);
  // Searches the finished text, so a placeholder typed in as a value is found as well: '{{x}}{{ x
  // }}' reports x once.
  const unresolved = [...new Set(findPlaceholders(prompt))];

  const problems: string[] = [];
  if (missing.length) problems.push(`还有必填项未填写：${missing.join(', ')}`);
  if (unresolved.length) problems.push(`提示词仍有未替换变量：${unresolved.join(', ')}`);
  if (prompt.length > IMAGE_PROMPT_MAX_LENGTH) {
    problems.push(`最终提示词不能超过 ${IMAGE_PROMPT_MAX_LENGTH} 字，当前 ${prompt.length} 字`);
  }
  return { prompt, problems };
}
