/*
 * Checks the estimate with a token rule, a billing type it does not price, and no rule.
 */
import { expect, test } from 'vitest';
import type { BillingRule } from '#common/cloud/account';
import { estimateCost } from './cost';

const rule = { billing_type: 'token', input_price: 2, output_price: 8 } as BillingRule;

test('a message costs by its length, its attachments and an expected answer', () => {
  // (30 + 300) / 3 gives 110 tokens, so (110 × 2 + 800 × 8) / 1,000,000 = 0.00662.
  expect(estimateCost(rule, 'x'.repeat(30), 1).amount).toBeCloseTo(0.00662, 10);
  expect(estimateCost({ ...rule, billing_type: 'call' as never }, 'x', 1).amount).toBe(0);
  expect(estimateCost(undefined, 'x', 1)).toEqual({ type: 'token', amount: 0 });
});
