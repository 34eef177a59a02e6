import { reactive } from 'vue';
import type { BalanceType } from '#common/cloud/account';
import { isSufficient } from '../amounts';

/** Holds back what the account cannot pay for. `lowBalance` is the state of the `LowBalanceModal` that then says so. */
export function useLowBalance() {
  const lowBalance = reactive({ visible: false, balanceType: 'credit' as BalanceType, required: 0, available: 0 });

  function ensureBalance(available: number, required: number, balanceType: BalanceType = 'credit'): boolean {
    if (isSufficient(available, required)) return true;
    Object.assign(lowBalance, { visible: true, balanceType, required, available });
    return false;
  }

  return { lowBalance, ensureBalance };
}
