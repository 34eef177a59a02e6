/*
 * Pins the prompt limit at its edge: 3900 characters pass, while 3901 throw a message that begins
 * with the given or default label.
 */
import { expect, test } from 'vitest';
import { assertImagePromptLength } from './imagePrompt';

test('a prompt is refused from the first character too many', () => {
  expect(() => assertImagePromptLength(undefined)).not.toThrow();
  expect(() => assertImagePromptLength('字'.repeat(3900))).not.toThrow();
  expect(() => assertImagePromptLength('字'.repeat(3901))).toThrow('提示词不能超过 3900 字，当前 3901 字');
  expect(() => assertImagePromptLength('字'.repeat(4000), '重绘提示词')).toThrow('重绘提示词不能超过');
});
