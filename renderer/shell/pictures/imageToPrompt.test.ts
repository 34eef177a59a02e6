/*
 * Checks the lookup of instructions over the combinations of style and language, and the
 * recognition of unedited ones.
 */
import { expect, test } from 'vitest';
import { getSystemPrompt, isPresetText, LANG_OPTIONS, STYLE_OPTIONS } from './imageToPrompt';

test('every style has its own instruction in each language it allows', () => {
  const prompts = STYLE_OPTIONS.flatMap((style) =>
    LANG_OPTIONS.map((lang) => getSystemPrompt(style.value, lang.value)),
  );
  // Five styles in two languages make ten prompts, but the two English-only styles repeat theirs,
  // leaving eight.
  expect(new Set(prompts).size).toBe(8);
  expect(getSystemPrompt('danbooru', 'cn')).toBe(getSystemPrompt('danbooru', 'en'));
  expect(getSystemPrompt('unknown', 'en')).toBe(getSystemPrompt('general', 'cn'));
  expect(prompts.every(isPresetText)).toBe(true);
  expect(isPresetText(`${prompts[0]} `)).toBe(false);
});
