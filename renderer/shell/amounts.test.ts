import { expect, test } from 'vitest';
import { formatAmount, isSufficient } from './amounts';

test.each([
  [3, '3', '3'],
  [0.5, '0.50', '0.5000'],
  [0.125, '0.13', '0.1250'],
  [-12.346, '-12.35', '-12.35'],
  [Number.NaN, '0', '0'],
  [undefined, '0', '0'],
])('shows %s as %s, or %s', (amount, short, long) => {
  expect([formatAmount(amount), formatAmount(amount, 4)]).toEqual([short, long]);
});

test('an amount is sufficient within a millionth, and nothing always is', () => {
  expect([isSufficient(9.9999995, 10), isSufficient(9.99, 10), isSufficient(-1, 0)]).toEqual([true, false, true]);
});
