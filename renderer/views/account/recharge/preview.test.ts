/*
 * Checks previewAmount with amounts around the thresholds, and expects the total to be the sum of
 * base and bonus.
 */
import { expect, test } from 'vitest';
import { previewAmount } from './preview';

/**
 * One case reverses these: 600 reaches both thresholds, but the rule for 100 then stands last and
 * gives 10, not 80.
 */
const RISING = [
  { threshold: 100, bonus: 10 },
  { threshold: 500, bonus: 80 },
];

test.each([
  { why: 'below every threshold', yuan: 99, ratio: 10, bonus_rules: RISING, base: 990, bonus: 0 },
  { why: 'at a threshold', yuan: 100, ratio: 10, bonus_rules: RISING, base: 1000, bonus: 10 },
  { why: 'by the last rule reached', yuan: 600, ratio: 1, bonus_rules: RISING.toReversed(), base: 600, bonus: 10 },
  { why: 'cut, not rounded', yuan: 3, ratio: 0.7, base: 2.0999, bonus: 0 },
  { why: 'without rules', yuan: 10, base: 0, bonus: 0 },
])('an amount $why', ({ yuan, base, bonus, ...rules }) => {
  expect(previewAmount(yuan, rules)).toEqual({ base, bonus, total: base + bonus });
});
