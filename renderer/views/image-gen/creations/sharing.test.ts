/*
 * Checks how a prompt's language is guessed and how its default title is cut.
 */
import { expect, test } from 'vitest';
import { defaultTitleOf, guessLang } from './sharing';

test('a prompt is English when more than half of it is letters', () => {
  // The second prompt has three letters in six characters, exactly half, which is not enough for
  // English.
  expect(['', 'cat小橘猫', '橘猫 ginger'].map(guessLang)).toEqual(['cn', 'cn', 'en']);
});

test('a title is cut after 30 characters, but not within one', () => {
  const start = '猫'.repeat(29);
  // The emoji takes two UTF-16 units, the 30th and 31st, so it is dropped whole instead of being
  // split.
  const titles = [`${start}a`, `${start}ab`, `${start}🐱`].map(defaultTitleOf);
  expect(titles).toEqual([`${start}a`, `${start}a...`, `${start}...`]);
});
