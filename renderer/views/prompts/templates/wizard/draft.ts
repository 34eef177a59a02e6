// From what a model answered to what the editor opens with. Size and the need of a reference picture are fields of a
// template, so they neither become variables nor stay in its text.
import { listOf, membersOf, textOf } from '#common/loose';
import { TEMPLATE_LIMITS, type TemplateVariable } from '#common/records/creativeTemplate';
import { type EntryRules, normalizeTemplateContent } from '#common/templateText';

/**
 * What newForm fills the editor with. normalizeDraft sets the source to 'manual'; the wizard lays
 * pictures and another source over it where there are any.
 */
export interface TemplateDraft {
  presetTitle: string;
  presetDescription: string;
  presetPrompt: string;
  presetVariables: TemplateVariable[];
  presetRefImages?: string[];
  requiresRefImage: boolean;
  source_type: 'manual' | 'image' | 'inspiration';
  source_image?: string;
  source_inspiration_id?: string;
}

const OPTION_LENGTH = 50;
const GUESSED_TITLE_LENGTH = 30;

/**
 * Tested both on the texts of a variable and on the pieces of the prompt, so a word added here
 * removes either.
 */
const OPTION_WORDS = /尺寸|比例|宽高比|长宽比|分辨率|参考图|上传.{0,8}(图片|参考图)/;
/**
 * A word has to fill a whole part between underscores: font_size matches, sizes does not.
 */
const OPTION_KEYS = [
  /(^|_)(size|ratio|aspect|resolution|dimension|width|height)(_|$)/i,
  /(^|_)(ref|reference)(_?image)?(_?required)?(_?upload)?(_|$)/i,
  /(requires?|upload)_ref_image/i,
];
/**
 * One match removes the whole piece, not just the words that matched.
 */
const OPTION_SEGMENTS = [
  OPTION_WORDS,
  /\b(aspect\s*ratio|(image|output)\s*size|resolution|dimensions?)\b/i,
  /\b\d+\s*[:：]\s*\d+\b/,
  /\b\d{3,5}\s*[x×]\s*\d{3,5}\b/i,
  /ref(erence)?\s+image|image\s+reference/i,
];
const ASKS_FOR_PICTURE =
  /(需要|必须|请|上传|提供|使用|基于|参考).{0,12}(参考图|图片参考|reference image|ref image|image reference)/i;

/**
 * Falsy values become empty text, so null or 0 does not turn up as a label or an option. Trimming
 * comes first, so leading spaces use up none of the limit.
 */
const limitText = (value: unknown, limit: number) =>
  textOf(value || '')
    .trim()
    .slice(0, limit);

function isBuiltInTemplateOptionVariable(entry: Record<string, unknown>): boolean {
  const texts = [entry.label, entry.placeholder, entry.default, ...listOf(entry.options)].map(textOf);
  return OPTION_KEYS.some((pattern) => pattern.test(textOf(entry.key))) || OPTION_WORDS.test(texts.join(' '));
}

const DRAFT_RULES: EntryRules = {
  isSkipped: isBuiltInTemplateOptionVariable,
  // A missing value counts as required too.
  isRequired: (value) => value !== false,
  readText: limitText,
  readOptions: (values) =>
    values
      .map((value) => limitText(value, OPTION_LENGTH))
      .filter(Boolean)
      .slice(0, TEMPLATE_LIMITS.options),
};

/**
 * Pieces that speak of size or reference pictures are dropped, and the rest is joined with '，'
 * whatever separated it before: '猫，比例16:9，1920 × 1080' leaves '猫'. If nothing is left the result
 * is empty, and normalizeDraft falls back to the source prompt.
 */
function stripBuiltInTemplateOptionText(text: string): string {
  return text
    .split(/[,，;；。\n]+/)
    .map((piece) => piece.trim())
    .filter((piece) => piece && !OPTION_SEGMENTS.some((pattern) => pattern.test(piece)))
    .join('，');
}

/**
 * Runs of white space shrink to one space before the cut, so line breaks neither show in the title
 * nor waste its length.
 */
function guessTitle(prompt: string): string {
  return limitText(prompt.replace(/\s+/g, ' '), GUESSED_TITLE_LENGTH) || '创意模板';
}

/** Whatever the answer lacks is taken from the prompt that it was given. */
export function normalizeDraft(parsed: unknown, sourcePrompt: string): TemplateDraft {
  const answer = membersOf(parsed);
  // Stripped before it is normalized, so that the variables are worked out against the text that
  // will stay.
  const text = stripBuiltInTemplateOptionText(textOf(answer.prompt_template) || sourcePrompt);
  const { prompt_template, variables } = normalizeTemplateContent(text, answer.variables, DRAFT_RULES);
  // The default applies only to undefined, so null or false from the model stands. It looks at
  // sourcePrompt because text has already lost its requests for a picture.
  const { requires_ref_image = ASKS_FOR_PICTURE.test(sourcePrompt) } = answer;
  return {
    presetTitle: limitText(answer.title || guessTitle(sourcePrompt), TEMPLATE_LIMITS.title),
    presetDescription: limitText(answer.description || '由提示词拆解生成的创意模板', TEMPLATE_LIMITS.description),
    presetPrompt: prompt_template || sourcePrompt.trim(),
    presetVariables: variables,
    requiresRefImage: Boolean(requires_ref_image),
    source_type: 'manual',
  };
}
