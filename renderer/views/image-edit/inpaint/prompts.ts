/*
 * Turns the user's words into the prompt that goes to the model, and tells how long those words
 * may be. A chosen template wraps the trimmed text in English instructions; without one the text
 * goes out as it is. The length limit is measured with the same function that builds the prompt,
 * so a change to a template's wording moves the limit with it.
 */
import { IMAGE_PROMPT_MAX_LENGTH } from '#common/pictures/imagePrompt';

export interface PromptTemplate {
  id: string;
  label: string;
  placeholder: string;
  allowEmpty?: boolean;
  wrap(text: string): string;
}

/**
 * The tuple type promises at least one entry, which lets the form start from the first one's id
 * without a check.
 */
export const promptTemplates: [PromptTemplate, ...PromptTemplate[]] = [
  {
    id: 'replace',
    label: '替换',
    placeholder: '描述替换后的内容，例如：一只橘色的猫',
    wrap: (text) =>
      `Replace the masked region with: ${text}. ` +
      'Keep the lighting, perspective and style of the image, and leave the rest of it unchanged.',
  },
  {
    id: 'remove',
    label: '移除',
    placeholder: '可留空，或描述要填补的背景',
    allowEmpty: true,
    // Without text the sentence is 10 characters longer than the frame around a text.
    // promptMaxLength measures with an empty text, so here it leaves 10 characters unused.
    wrap: (text) =>
      text
        ? `Seamlessly remove the object in the masked region and fill it with: ${text}. ` +
          'Match the surrounding texture, lighting and style.'
        : 'Seamlessly remove the object in the masked region and fill it with the surrounding background. ' +
          'Keep lighting and style continuous.',
  },
  {
    id: 'fix',
    label: '修复',
    placeholder: '描述瑕疵，例如：去除划痕',
    wrap: (text) =>
      `Restore and repair the masked region: ${text}. Leave the rest untouched and match the style of the image.`,
  },
  {
    id: 'enhance',
    label: '增强',
    placeholder: '描述需要增强的细节',
    wrap: (text) =>
      `Enhance and refine the masked region: ${text}. Keep the style of the image and consistent lighting across it.`,
  },
];

export function buildFinalPrompt(text: string, template?: PromptTemplate) {
  return template ? template.wrap(text.trim()) : text.trim();
}

/** How much the user may write, beside what the template adds */
export const promptMaxLength = (template?: PromptTemplate) =>
  Math.max(1, IMAGE_PROMPT_MAX_LENGTH - buildFinalPrompt('', template).length);
