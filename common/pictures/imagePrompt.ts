/** The longest prompt that image generation takes, in UTF-16 code units. */
export const IMAGE_PROMPT_MAX_LENGTH = 3900;

/** Refuses a longer prompt with a message for the user, which begins with what the prompt is called. */
export function assertImagePromptLength(prompt: string | undefined, label = '提示词'): void {
  const length = prompt?.length ?? 0;
  if (length > IMAGE_PROMPT_MAX_LENGTH) {
    throw new Error(`${label}不能超过 ${IMAGE_PROMPT_MAX_LENGTH} 字，当前 ${length} 字`);
  }
}
