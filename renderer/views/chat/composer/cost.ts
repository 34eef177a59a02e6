// What the next message will cost about, for the account's cloud models.
import type { BalanceType, BillingRule } from '#common/cloud/account';

const EXPECTED_OUTPUT_TOKENS = 800;
const CHARACTERS_OF_AN_ATTACHMENT = 300;
const MILLION = 1_000_000;

export function estimateCost(
  rule: BillingRule | undefined,
  text: string,
  attachments: number,
): { type: BalanceType; amount: number } {
  // Without a rule, or with another billing type, the estimate is zero and not an error.
  if (rule?.billing_type !== 'token' && rule?.billing_type !== 'credit') return { type: 'token', amount: 0 };
  // Three characters count as one token, rounded up: 10 characters and one attachment give 310 /
  // 3, so 104.
  const inputTokens = Math.ceil((text.length + CHARACTERS_OF_AN_ATTACHMENT * attachments) / 3);
  // Prices are per million tokens; a missing one counts as zero.
  const input = (inputTokens / MILLION) * (rule.input_price ?? 0);
  const output = (EXPECTED_OUTPUT_TOKENS / MILLION) * (rule.output_price ?? 0);
  return { type: rule.billing_type, amount: input + output };
}
