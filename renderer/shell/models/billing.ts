/*
 * Finds the price rule in two steps: the key picks a model from the account, and that model's id,
 * or failing that the bare model id, picks the rule.
 */
import type { BillingRule, CloudModel } from '#common/cloud/account';
import { CLOUD_PROVIDER_ID, splitCloudModelKey } from '#common/cloud/modelKey';

interface Account {
  models: CloudModel[];
  billingRules: BillingRule[];
}

/** The rule that prices a cloud model; none for the user's own services. */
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
