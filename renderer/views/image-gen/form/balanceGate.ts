import { reactive } from 'vue';
import { isSufficient } from '#shell/amounts';
import { effectiveBillingRule } from '#shell/models/billing';
import { useCloudAuthStore } from '#shell/stores/cloudAuth';

/** In credits; 0 for the user's own services. Size, quality and references make no difference. */
export function estimateImageCost(providerId: string, modelKey: string, count: number) {
  const rule = effectiveBillingRule(useCloudAuthStore(), providerId, modelKey);
  return (Number(rule?.credit_per_call) || 0) * count;
}

/** Holds back what the account cannot pay for. `lowBalance` is the state of the dialog that then says so. */
export function useBalanceGate() {
  const account = useCloudAuthStore();
  const lowBalance = reactive({ visible: false, required: 0, available: 0 });

  function ensureEnoughBalance(providerId: string, modelKey: string, count = 1) {
    const required = estimateImageCost(providerId, modelKey, count);
    const available = account.availableBalance('credit');
    if (isSufficient(available, required)) return true;
    Object.assign(lowBalance, { visible: true, required, available });
    return false;
  }

  return { lowBalance, ensureEnoughBalance };
}
