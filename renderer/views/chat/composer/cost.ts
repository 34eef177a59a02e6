// What the next message will cost about, for the account's cloud models.
import type { BalanceType, BillingRule, CloudModel } from '#common/cloud/account';
import { splitCloudModelKey } from '#common/cloud/modelKey';
import { CLOUD_PROVIDER_ID } from '#shell/stores/models';

const EXPECTED_OUTPUT_TOKENS = 800;
const CHARACTERS_OF_AN_ATTACHMENT = 300;
const MILLION = 1_000_000;

interface Account {
  models: CloudModel[];
  billingRules: BillingRule[];
}

/** The rule that prices a chat model; none for the user's own services. */
export function effectiveBillingRule(account: Account, providerId: string, modelKey: string): BillingRule | undefined {
  if (providerId !== CLOUD_PROVIDER_ID || !modelKey) return undefined;
  const { modelId, providerName } = splitCloudModelKey(modelKey);
  const model = account.models.find(
    (each) => each.model_id === modelId && (!providerName || each.provider_name === providerName),
  );
  const { billingRules } = account;
  return (
    billingRules.find(({ cloud_model_id }) => model && Number(cloud_model_id) === Number(model.id)) ??
    billingRules.find(({ model_id }) => model_id === modelId)
  );
}

export function estimateCost(
  rule: BillingRule | undefined,
  text: string,
  attachments: number,
): { type: BalanceType; amount: number } {
  if (rule?.billing_type !== 'token' && rule?.billing_type !== 'credit') return { type: 'token', amount: 0 };
  const inputTokens = Math.ceil((text.length + CHARACTERS_OF_AN_ATTACHMENT * attachments) / 3);
  const input = (inputTokens / MILLION) * (rule.input_price ?? 0);
  const output = (EXPECTED_OUTPUT_TOKENS / MILLION) * (rule.output_price ?? 0);
  return { type: rule.billing_type, amount: input + output };
}
