import type { Ref } from 'vue';
import { messageOf } from '#common/errors';
import { showToast } from '#shell/controls/overlays/toast';

/** `.catch(toastFailure('保存失败: '))`. The reason stands as it came. */
export const toastFailure = (lead: string) => (error: unknown) => {
  console.error(`[ImageEdit] ${lead}`, error);
  showToast(lead + messageOf(error), { kind: 'error' });
};

/** Work that runs once at a time: the flag stands meanwhile, and a failure ends in a toast. */
export async function whileBusy(flag: Ref<boolean>, failureLead: string, work: () => Promise<void>) {
  if (flag.value) return;
  flag.value = true;
  await work().catch(toastFailure(failureLead));
  flag.value = false;
}
