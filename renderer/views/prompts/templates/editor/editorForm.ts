// The template editor's form: where it starts, what is wrong with it, and what is sent of it.
import {
  type CreativeTemplate,
  TEMPLATE_LIMITS,
  type TemplateInput,
  type TemplateVariable,
} from '#common/records/creativeTemplate';
import { findPlaceholders, isChoice, isValidKey, textVariable, toPlaceholder } from '#common/templateText';
import type { TemplateDraft } from '../wizard/draft';

/** The choice of no size; the empty text is no choice yet. */
export const NO_SIZE_VALUE = '__none__';

/**
 * The rows of a form that starts without a draft. A draft with an empty list keeps it empty, since
 * ?? replaces only null and undefined.
 */
const DEFAULT_VARIABLES = [
  textVariable('subject', '主体', '例如：白色运动鞋'),
  textVariable('style', '风格', '例如：极简风格'),
  textVariable('scene', '场景', '例如：纯白背景'),
];

export interface VariableRow extends TemplateVariable {
  /** Stays with the row while its key is typed and its place changes. */
  rowId: number;
  /**
   * The options as one line to edit, joined by ' / '. On saving it is compared with the joined
   * options to tell whether anyone changed it.
   */
  optionText: string;
}

interface EditorForm {
  category_id: string;
  title: string;
  description: string;
  size: string;
  /**
   * May be text while it is edited; recordOf turns it into a number.
   */
  sort_order: number | string;
  requires_ref_image: boolean;
  prompt_template: string;
  variables: VariableRow[];
  cover_image: string;
  example_ref_images: string[];
  is_visible: boolean;
  source_type: string;
  source_image: string;
  source_inspiration_id: string;
}

/**
 * Counts on across all forms, so rows of two templates do not share an id.
 */
let lastRowId = 0;
const joinOptions = (options: string[]) => options.join(' / ');

/**
 * The copy is shallow: typing into the row leaves the given variable alone, but both hold the same
 * options array.
 */
export function rowOf(variable: TemplateVariable): VariableRow {
  return { ...variable, rowId: ++lastRowId, optionText: joinOptions(variable.options) };
}

/**
 * A blank default_size becomes NO_SIZE_VALUE, because findMistakes would otherwise ask for a size
 * that the stored template does without. The spread also carries over fields that the form does
 * not declare, such as the id; they are not sent, since recordOf names each field it takes.
 */
export function formOfTemplate(template: CreativeTemplate): EditorForm {
  return {
    ...template,
    size: template.default_size.trim() || NO_SIZE_VALUE,
    requires_ref_image: Boolean(template.requires_ref_image),
    variables: template.variables.map(rowOf),
    is_visible: Boolean(template.is_visible),
  };
}

/**
 * The size starts empty even with a draft, so the user has to pick one, or NO_SIZE_VALUE, before
 * findMistakes is content.
 */
export function newForm(categoryId: string, draft?: TemplateDraft): EditorForm {
  return {
    category_id: categoryId,
    title: draft?.presetTitle.slice(0, TEMPLATE_LIMITS.title) ?? '',
    description: draft?.presetDescription ?? '',
    size: '',
    sort_order: 0,
    requires_ref_image: draft?.requiresRefImage ?? false,
    prompt_template: draft?.presetPrompt ?? '',
    variables: (draft?.presetVariables ?? DEFAULT_VARIABLES).map(rowOf),
    cover_image: '',
    example_ref_images: draft?.presetRefImages ?? [],
    is_visible: true,
    source_type: draft?.source_type ?? 'manual',
    source_image: draft?.source_image ?? '',
    source_inspiration_id: draft?.source_inspiration_id ?? '',
  };
}

/**
 * Appends at the end, with a space only where the text does not already end in a space or a
 * newline: '猫' and style give '猫 {{style}}', while an empty prompt gives '{{style}}'.
 */
export function withPlaceholder(prompt: string, key: string): string {
  if (!key) return prompt;
  return prompt + (/^$|[ \n]$/.test(prompt) ? '' : ' ') + toPlaceholder(key);
}

/** Every mistake, in the order of the form. */
export function findMistakes(form: EditorForm): string[] {
  const mistakes: string[] = [];
  if (!form.title.trim()) mistakes.push('请填写标题');
  if (!form.category_id) mistakes.push('请选择分类');
  if (!form.size) mistakes.push('请选择默认生成尺寸或不指定尺寸');
  if (!form.prompt_template.trim()) mistakes.push('请填写提示词模板');

  // Holds each valid key once, trimmed. Invalid keys stay out, so a variable Big with the
  // placeholder {{Big}} is reported three times: as a bad key, as a bad placeholder and as a
  // placeholder without a variable.
  const keys = new Set<string>();
  for (const key of form.variables.map((variable) => variable.key.trim())) {
    if (!key) mistakes.push('变量 key 不能为空');
    else if (!isValidKey(key)) mistakes.push(`变量 key 只能使用小写英文、数字、下划线，且必须以英文字母开头：${key}`);
    else if (keys.has(key)) mistakes.push(`变量 key 重复：${key}`);
    else keys.add(key);
  }

  const names = findPlaceholders(form.prompt_template);
  for (const name of names) {
    if (!isValidKey(name)) mistakes.push(`提示词模板中的占位符不合法：${toPlaceholder(name)}`);
    if (!keys.has(name)) mistakes.push(`提示词模板中的占位符没有对应变量：${toPlaceholder(name)}`);
  }
  for (const key of keys) if (!names.includes(key)) mistakes.push(`变量未在提示词模板中使用：${key}`);
  return mistakes;
}

/**
 * Types without a choice lose their options on saving, even if the row still has text for them.
 */
function optionsOf({ type, options, optionText }: VariableRow): string[] {
  if (!isChoice(type)) return [];
  if (optionText === joinOptions(options)) return options; // untouched: an option such as "f/1.8" stays whole
  // ' 广角 // 长焦' gives three pieces, of which the empty middle one is dropped. Blanks go before the
  // cut, so they take up no place within the limit.
  const pieces = optionText.split('/').map((piece) => piece.trim());
  return pieces.filter(Boolean).slice(0, TEMPLATE_LIMITS.options);
}

/**
 * Names the fields one by one, so that rowId and optionText stay in the editor. The key is trimmed
 * just as in findMistakes, so the key that was checked is the key that is sent.
 */
function variableOf(row: VariableRow): TemplateVariable {
  const { type, required, placeholder } = row;
  const key = row.key.trim();
  return {
    key,
    label: row.label.trim() || key,
    type,
    required,
    placeholder,
    default: row.default,
    options: optionsOf(row),
  };
}

/** Pictures are sent only where they differ from those of the stored template. */
export function recordOf(form: EditorForm, stored?: CreativeTemplate): TemplateInput {
  // A missing picture field means unchanged, while '' or [] is sent when the pictures were
  // removed, so stored has to be passed whenever an existing template is saved. The lists are
  // compared as joined text, which makes a new order a change as well. source_image goes along
  // only with a new template.
  const { cover_image, example_ref_images, source_image } = form;
  return {
    category_id: form.category_id,
    title: form.title.trim(),
    description: form.description.trim(),
    default_size: form.size === NO_SIZE_VALUE ? '' : form.size.trim(),
    requires_ref_image: form.requires_ref_image,
    prompt_template: form.prompt_template,
    variables: form.variables.map(variableOf),
    is_visible: form.is_visible,
    sort_order: Number(form.sort_order),
    source_type: form.source_type,
    source_inspiration_id: form.source_inspiration_id,
    ...(cover_image !== (stored?.cover_image ?? '') && { cover_image }),
    ...(example_ref_images.join('\n') !== (stored?.example_ref_images.join('\n') ?? '') && { example_ref_images }),
    ...(!stored && source_image && { source_image }),
  };
}
