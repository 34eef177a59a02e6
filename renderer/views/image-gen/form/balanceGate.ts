/*
 * Prices an image request in credits and holds that price against the account's credit balance.
 * The gate reads the balance anew at each call and leaves the comparison and the `lowBalance`
 * state to the shared widget.
 */
import { effectiveBillingRule } from '#shell/models/billing';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';
import { useLowBalance } from '#shell/widgets/lowBalance';

/** In credits; 0 for the user's own services. Size, quality and references make no difference. */
export function estimateImageCost(providerId: string, modelKey: string, count: number) {
  const rule = effectiveBillingRule(useCloudAuthStore(), providerId, modelKey);
  // A missing rule or a price that is no number gives 0; a price of 2 for 3 pictures gives 6.
  return (Number(rule?.credit_per_call) || 0) * count;
}

export function useBalanceGate() {
  const account = useCloudAuthStore();
  const { lowBalance, ensureBalance } = useLowBalance();

  function ensureEnoughBalance(providerId: string, modelKey: string, count = 1) {
    return ensureBalance(account.availableBalance('credit'), estimateImageCost(providerId, modelKey, count));
  }

  return { lowBalance, ensureEnoughBalance };
}
