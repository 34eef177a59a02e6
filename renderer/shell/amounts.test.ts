/*
 * Pins down how the same figure reads in each format, then the fallback for missing quotas and the
 * tolerance when amounts are compared.
 */
import { expect, test } from 'vitest';
import { formatAmount, formatBalance, formatMoney, formatRate, isSufficient, listBalances } from './amounts';

// Grouped figures are computed with `toLocaleString`, because the separator depends on the
// machine's locale.
test.each([
  // value, amount, small amount, balance, money, rate
  [3, '3', '3', '3', '3.00', '300.00%'],
  [0.5, '0.50', '0.5000', '0.50', '0.50', '50.00%'],
  [0.125, '0.13', '0.1250', '0.13', '0.13', '12.50%'],
  [-12.346, '-12.35', '-12.35', '-12.35', '-12.35', '-1234.60%'],
  [999.5, '999.50', '999.50', '999.50', '999.50', '99950.00%'],
  [-1500.6, '-1500.60', '-1500.60', (-1501).toLocaleString(), '-1500.60', '-150060.00%'],
  ['2000.00', '2000', '2000', (2000).toLocaleString(), '2000.00', '200000.00%'],
  [Number.NaN, '0', '0', '0', '0.00', '0.00%'],
  [undefined, '0', '0', '0', '0.00', '0.00%'],
])('the ways to write %s', (value, ...texts) => {
  // In the order of the table's columns; the second differs from the first only in its four
  // decimals below one.
  const ways = [formatAmount, (small: unknown) => formatAmount(small, 4), formatBalance, formatMoney, formatRate];
  expect(ways.map((write) => write(value))).toEqual(texts);
});

test('without quotas a balance lies in the wallet', () => {
  const balances = listBalances({ quotas: null, balances: [{ type: 'credit', amount: 8 }] });
  expect(balances).toEqual([{ type: 'credit', wallet: 8, plan: 0, total: 8 }]);
});

// 9.9999995 plus 0.000001 exceeds 10, whereas 9.99 stays short of it. A requirement of 0 passes
// even with -1 available.
test('an amount is sufficient within a millionth, and nothing always is', () => {
  expect([isSufficient(9.9999995, 10), isSufficient(9.99, 10), isSufficient(-1, 0)]).toEqual([true, false, true]);
});
